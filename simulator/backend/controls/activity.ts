/*
 * Reads and changes activity settings, which are kept on the company. The worker's id only serves
 * to find that company, so a change made through one worker is also what is read for a colleague.
 */
import type { ActivitySettings } from '../schema';
import type { Reader } from '../store';
import type { ControlParts } from './parts';
import { workerOf } from './workerOf';

function firmOf(db: Reader, workerId: string) {
  return db.get('companies', workerOf(db, workerId).companyId)!;
}

export function activityControls({ store }: ControlParts) {
  return {
    readActivitySettings: ({ workerId }: { workerId: string }): ActivitySettings =>
      store.read((db) => firmOf(db, workerId).activitySettings ?? {}).value,
    /** For the worker's whole firm. A phone learns of them with its next configuration. */
    setActivitySettings: ({ workerId, ...settings }: { workerId: string } & ActivitySettings) =>
      store.transact((db) => {
        const { _id, activitySettings } = firmOf(db, workerId);
        // Merges over what is stored: settings left out of the call keep their values.
        db.patch('companies', _id, { activitySettings: { ...activitySettings, ...settings } });
      }),
  };
}
