import { chainOf } from '../rules/recovery/packs';
import { pointsOf } from '../rules/recovery/points';
import { authorityGenerationOf, isOpen } from '../rules/recovery/restores';
import type { ControlParts } from './parts';

/** What the worker reads to the office from the screen. */
const phoneCodeOf = (installId: string) => installId.slice(-8);

/** The office's side of recovery copies and their restores. */
export function recoveryControls({ store }: ControlParts) {
  return {
    /** One for each of the worker's phones, the newest first, as of its last verified point. */
    listRecoveryCopies: ({ workerId }: { workerId: string }) =>
      store.read((db) =>
        db
          .all('recoveryInstalls', (install) => install.workerId === workerId)
          .reverse()
          .map(({ _id: installId, isRetired }) => {
            const point = pointsOf(db, installId).at(-1);
            const projects = (point?.items ?? []).map(({ projectId, nativeHead, offlineHead }) => ({
              name: db.get('projects', projectId)?.name ?? projectId,
              packIds: [nativeHead, offlineHead].flatMap((head) =>
                chainOf(db, head)
                  .reverse()
                  .map(({ packId }) => packId),
              ),
            }));
            return { phoneCode: phoneCodeOf(installId), isRetired, verifiedAt: point?.verifiedAt ?? null, projects };
          }),
      ).value,

    /** Newest first. */
    listRestoreRequests: ({ workerId }: { workerId: string }) =>
      store.read((db) =>
        db
          .all('recoveryRestores', (restore) => restore.workerId === workerId)
          .reverse()
          .map(({ _id, installId, status, transfer, sourcePointId }) => ({
            restoreId: _id,
            phoneCode: phoneCodeOf(installId),
            status: transfer ? ('transferred' as const) : status,
            copyVerifiedAt: db.get('recoveryPoints', sourcePointId)!.verifiedAt,
          })),
      ).value,

    /** What was approved can be rejected until attendance has moved: the phone that asked may be lost too. */
    decideRestore: ({ restoreId, outcome }: { restoreId: string; outcome: 'approved' | 'rejected' }) =>
      store.transact((db) => {
        const restore = db.get('recoveryRestores', restoreId);
        const isUndecided = restore && isOpen(restore) && restore.status !== outcome;
        if (!isUndecided) throw new Error('This request no longer waits for a decision');
        const decision = { outcome, authorityGeneration: authorityGenerationOf(db, restore.workerId) };
        db.patch('recoveryRestores', restoreId, { status: outcome, decision, revision: restore.revision + 1 });
      }),
  };
}
