/** What the router is to make of an address from outside; nothing where it is not to hear of it. */
export type RedirectSystemPath = (link: { path: string; initial: boolean }) => Promise<string>;

export interface ScreensPort {
  /** Registers the application's root component, and with it every screen. A phone's router finds the function itself. */
  register(redirectSystemPath: RedirectSystemPath): void;
}
