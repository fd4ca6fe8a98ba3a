import { device } from '#platform/device';
import { attempt } from '../attempt';

export const DEFAULT_APP_NAME = 'Orvanta';

/** The name under which the application is installed, which a company's own build changes. */
export function getInstalledAppName(): string {
  return attempt(() => device.build().applicationName?.trim()) || DEFAULT_APP_NAME;
}
