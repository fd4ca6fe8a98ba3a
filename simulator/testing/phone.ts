import { phoneLink, phoneOfThisProcess } from '@/platform/node/phoneLink';

/**
 * The phone under the application that runs in this test:
 * `phone.network.disconnect()`, `phone.permissions.set('notifications', 'granted')`,
 * `phone.application.setState('background')`, `phone.records.crashReports()` ...
 */
export const phone = phoneOfThisProcess().control;
phoneLink();
