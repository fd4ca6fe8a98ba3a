/*
 * Shows the recovery copies of one worker's phones and lets the panel decide requests to restore
 * them onto a phone. Copies and requests are read separately for the same worker, and only the
 * requests can be acted on. A decision names the restore and its outcome, and goes to the backend
 * through act.
 */
import { dayOf, timeOf } from '../format';
import { backend } from '../links';
import { Card, Lines } from '../pieces';
import type { CardProps } from '../readings';
import { useReading } from '../useReading';

/**
 * Shared by both lists, so the time of a copy reads the same in each and can be matched by eye.
 */
const moment = (instant: number) => `${dayOf(instant)}, ${timeOf(instant)}`;

export function RecoveryCard({ workerId, act }: CardProps) {
  // A copy whose verifiedAt is null has not been verified; the null check comes before the time is
  // formatted.
  const copies = useReading(() => backend.listRecoveryCopies({ workerId })).value ?? [];
  const requests = useReading(() => backend.listRestoreRequests({ workerId })).value ?? [];
  // A new request can be approved or rejected, and an approved one can still be rejected. A
  // transferred one counts as good but offers no decision any more.
  const decision = (restoreId: string, outcome: 'approved' | 'rejected', label: string) => (
    <button type="button" onClick={() => act(() => backend.decideRestore({ restoreId, outcome }))}>
      {label}
    </button>
  );
  return (
    <Card title="Recovery copy">
      <Lines
        title="Copies"
        none="No phone of this worker has enrolled."
        lines={copies.map(({ phoneCode, isRetired, verifiedAt, projects }) => ({
          key: phoneCode,
          title: `Phone ${phoneCode}${isRetired ? ' (replaced)' : ''}`,
          detail: projects.map(({ name, packIds }) => `${name}: ${packIds.length} packs`).join(' · '),
          state: verifiedAt === null ? 'not verified yet' : `verified ${moment(verifiedAt)}`,
          isGood: verifiedAt !== null,
        }))}
      />
      <Lines
        title="Requests to restore"
        none="The worker has asked for no restore."
        lines={requests.map(({ restoreId, phoneCode, status, copyVerifiedAt }) => ({
          key: restoreId,
          title: `Onto phone ${phoneCode}`,
          detail: `The copy of ${moment(copyVerifiedAt)}`,
          state: status,
          isGood: status === 'approved' || status === 'transferred',
          buttons: (status === 'requested' || status === 'approved') && (
            <>
              {status === 'requested' && decision(restoreId, 'approved', 'Approve')}
              {decision(restoreId, 'rejected', 'Reject')}
            </>
          ),
        }))}
      />
    </Card>
  );
}
