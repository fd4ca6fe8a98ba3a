export interface ScreensPort {
  /** Registers the application's root component, and with it every screen. */
  register(): void;
}
