import type { FaultRule } from '../faults';
import type { ControlParts, Push } from './parts';

export function connectionControls({ store, faults, journal, sync, deliverPush }: ControlParts) {
  return {
    addFault: (rule: FaultRule) => faults.add(rule),
    /** Ends one fault, or all, and sends the answers it held. */
    liftFault: ({ id }: { id?: number } = {}) => faults.lift(id),
    listFaults: () => faults.list(),
    /** Breaks the connection of every client; they come back by themselves. */
    disconnect: () => sync.disconnect(),

    /** Answers how many phones it went to. */
    sendPush: ({ workerId, ...message }: { workerId: string } & Omit<Push, 'token'>) => {
      const phones = store.read((db) => db.all('pushTokens', (one) => one.workerId === workerId)).value;
      for (const { token } of phones) deliverPush({ ...message, token });
      return phones.length;
    },
    /** What was asked of the backend, oldest first, without secrets. */
    readJournal: () => journal.list(),
  };
}
