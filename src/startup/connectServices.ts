import * as domains from './connect/domains';

/**
 * Hands the application's services to one another. They need each other in circles, and so each only says what it needs
 * (its `partners.ts`) and is given it here, before anything else of the application runs. Each is given as a function:
 * whatever is named outside of one is loaded before the first screen.
 */
export function connectServices(): void {
  for (const connect of Object.values(domains)) connect();
}
