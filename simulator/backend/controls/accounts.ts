/*
 * Gives out sign-in links and office passwords, changes sessions, and sets a worker's active flag
 * and a company's version gate. Each control does its work in one store transaction. The four
 * session controls differ only in the fields they hand to a shared helper, which needs the worker
 * to have a session already.
 */
import { createSignInLink, resetOfficePassword } from '../rules/accounts';
import type { VersionGate } from '../schema';
import type { Document } from '../store';
import type { ControlParts } from './parts';
import { workerOf } from './workerOf';

const LINK_LIFE = 24 * 3_600_000;

export function accountControls({ store, now }: ControlParts) {
  const changeSession = (workerId: string, changes: Partial<Document<'sessions'>>) =>
    store.transact((db) => {
      // Only the last matching row is changed, so a worker with three sessions keeps the first two
      // as they were. With no match `at(-1)` gives undefined and the control throws.
      const session = db.all('sessions', (one) => one.workerId === workerId).at(-1);
      if (!session) throw new Error(`${workerId} has no session`);
      db.patch('sessions', session._id, changes);
    });

  return {
    createSignInLink: ({ workerId, livesMs = LINK_LIFE }: { workerId: string; livesMs?: number }) =>
      store.transact((db) => {
        workerOf(db, workerId);
        // The rule takes a moment, not a duration: by default now plus 86,400,000 ms, one day.
        return createSignInLink(db, workerId, now() + livesMs);
      }),
    /** Answers the new password. */
    resetOfficePassword: ({ workerId, email }: { workerId: string; email: string }) =>
      store.transact((db) => resetOfficePassword(db, workerId, email.toLowerCase())),

    expireSession: ({ workerId }: { workerId: string }) => changeSession(workerId, { expiresAt: now() }),
    revokeSession: ({ workerId }: { workerId: string }) => changeSession(workerId, { state: 'revoked' }),
    supersedeSession: ({ workerId }: { workerId: string }) => changeSession(workerId, { state: 'superseded' }),
    /** The next refresh answers a new token. */
    rotateToken: ({ workerId }: { workerId: string }) => changeSession(workerId, { tokenIssuedAt: 0 }),
    setWorkerActive: ({ workerId, isActive }: { workerId: string; isActive: boolean }) =>
      store.transact((db) => {
        db.patch('workers', workerId, { isActive });
        // Goes through all the worker's sessions, not just the last, whether the worker is
        // switched on or off. Having none is no error here.
        for (const { _id } of db.all('sessions', (one) => one.workerId === workerId)) {
          db.patch('sessions', _id, { heardSinceDismissal: undefined });
        }
      }),
    setVersionGate: ({ companyId, gate }: { companyId: string; gate: VersionGate | null }) =>
      store.transact((db) => void db.patch('companies', companyId, { versionGate: gate })),
  };
}
