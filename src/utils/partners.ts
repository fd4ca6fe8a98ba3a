/** The services that a domain has named and was given: it cannot import them, because they need it as well. */
export class PartnerRegistry<Services extends object> {
  private readonly given: Partial<Services> = {};

  /** All of them, at the start of the application. */
  readonly register = (services: Services): void => this.replace(services);

  /** Some of them alone, as tests need them. */
  readonly replace = (services: Partial<Services>): void => {
    Object.assign(this.given, services);
  };

  readonly find = <Name extends keyof Services>(name: Name): Services[Name] | undefined => this.given[name];

  /** Throws while the service is not there: to go on without it would answer for something that nobody asked. */
  readonly get = <Name extends keyof Services>(name: Name): NonNullable<Services[Name]> => {
    const partner = this.given[name];
    if (!partner) throw new Error(`partner_missing_${String(name)}`);
    return partner;
  };
}
