import type { Document, Reader } from '../../store';
import { type Install, refuseUnless } from './grants';
import type { Point } from './points';

export type Restore = Document<'recoveryRestores'>;

/** A copy of the same worker, written by another phone. */
export const mayRestore = (install: Install, point: Point) =>
  point.workerId === install.workerId && point.companyId === install.companyId && point.installId !== install._id;

export const isOpen = ({ status, transfer }: Restore) => status === 'requested' || (status === 'approved' && !transfer);

/** How often the worker's attendance has moved to another phone. */
export function authorityGenerationOf(db: Reader, workerId: string): number {
  return db.all('recoveryRestores', (one) => one.workerId === workerId && one.transfer !== undefined).length;
}

export function requireOwnRestore(db: Reader, install: Install, restoreId: string): Restore {
  const restore = db.get('recoveryRestores', restoreId);
  refuseUnless(restore?.installId === install._id, 'recovery_restore_not_found');
  return restore;
}

export function receiptOf(db: Reader, restore: Restore) {
  const { _id, requestId, revision, status, decision, cancellation, transfer, installId, sourcePointId } = restore;
  const point = db.get('recoveryPoints', sourcePointId)!;
  return {
    ...{ restoreId: _id, requestId, revision, status, decision, cancellation, transfer },
    destinationInstallId: installId,
    destinationKeyId: db.get('recoveryInstalls', installId)!.keyId,
    sourcePointId,
    sourceRevision: point.revision,
    sourceHash: point.inventoryHash,
    projectCount: point.items.length,
    // Nothing of a copy is ever removed here, so the hold on its packs has no end.
    holdReleasedAt: null,
  };
}
