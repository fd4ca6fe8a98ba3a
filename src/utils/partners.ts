/**
 * The services that a domain has named and was given: it cannot import them, because they need it as well. They are
 * loaded when the first of them is asked for, and not all at the start of the application.
 */
export class PartnerRegistry<Services extends object> {
  private load: (() => Services) | null = null;
  private given: Partial<Services> = {};

  /** All of them, at the start of the application. */
  readonly register = (load: () => Services): void => {
    this.load = load;
    this.given = {};
  };

  /** Some of them alone, as tests need them. */
  readonly replace = (services: Partial<Services>): void => {
    Object.assign(this.given, services);
  };

  readonly find = <Name extends keyof Services>(name: Name): Services[Name] | undefined => {
    if (this.load && !(name in this.given)) {
      const loaded = this.load();
      this.load = null;
      this.given = { ...loaded, ...this.given };
    }
    return this.given[name];
  };

  /** Throws while the service is not there: to go on without it would answer for something that nobody asked. */
  readonly get = <Name extends keyof Services>(name: Name): NonNullable<Services[Name]> => {
    const partner = this.find(name);
    if (!partner) throw new Error(`partner_missing_${String(name)}`);
    return partner;
  };
}
