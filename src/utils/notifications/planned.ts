import { clock } from '#platform/clock';
import type { NotificationRequest, NotificationService } from '#platform/notifications';
import { buildStableSnapshotSignature } from '../stableSnapshotSignature';

/** A notice that rings at its time, or at the same one of each week. */
export interface PlannedNotice extends NotificationRequest {
  identifier: string;
}

type Scheduled = Awaited<ReturnType<NotificationService['scheduled']>>[number];

const isAsPlanned = ({ identifier, content, trigger }: Scheduled, planned: PlannedNotice) =>
  identifier === planned.identifier &&
  buildStableSnapshotSignature(trigger) === buildStableSnapshotSignature(planned.trigger) &&
  content.title === planned.content.title &&
  content.body === planned.content.body &&
  Object.entries(planned.content.data ?? {}).every(([name, value]) => content.data?.[name] === value);

/** Tries all of them, then rejects when one failed. */
async function tryAll(changes: Promise<unknown>[]): Promise<void> {
  const failure = (await Promise.allSettled(changes)).find((change) => change.status === 'rejected');
  if (failure) throw failure.reason;
}

/**
 * Brings the scheduled notices of one kind in line with a plan. What is already right is left alone, also when its
 * time has just come: the phone may ring a little late.
 */
export async function applyNoticePlan(
  service: NotificationService,
  isOfKind: (scheduled: Scheduled) => boolean,
  plan: readonly PlannedNotice[],
): Promise<void> {
  const scheduled = (await service.scheduled()).filter(isOfKind);
  const isKept = (one: Scheduled) => plan.some((planned) => isAsPlanned(one, planned));
  await tryAll(scheduled.filter((one) => !isKept(one)).map(({ identifier }) => service.cancel(identifier)));
  const missing = plan.filter((planned) => !scheduled.some((one) => isAsPlanned(one, planned)));
  await tryAll(
    missing
      .filter(({ trigger }) => trigger.type !== 'date' || trigger.at > clock.now())
      .map(async (planned) => {
        await service.post(planned);
        // Set ahead since it was planned before, the phone's clock has rung it too early.
        await service.dismiss(planned.identifier);
      }),
  );
}
