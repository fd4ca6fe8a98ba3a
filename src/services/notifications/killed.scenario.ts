import { phone } from '../../../simulator/testing/phone';
import type { StorageFault } from '../../platform/simulated/storageFault.types';
import { tellNews } from './engine';
import { notificationFeed } from './feed';
import { BOGDAN, idsInTray, QUIET_DAY, signInAs } from './testing';

/** A start of the application, on a phone whose process may die at a planned write. */
export async function hear(answer: 'pending' | 'approved', faults: StorageFault[] = []) {
  phone.permissions.set('notifications', 'granted');
  phone.application.setState('background');
  phone.storage.setFaults(faults);
  signInAs(BOGDAN);
  const disputes = [{ _id: 'd1', status: answer, type: 'missing_hours' }];
  await tellNews({ ...QUIET_DAY, disputes }, 'token-of-bogdan');
  return { feed: (await notificationFeed.listNotifications()).map(({ id }) => id), tray: idsInTray() };
}
