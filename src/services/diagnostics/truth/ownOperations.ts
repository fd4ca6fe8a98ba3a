/*
 * Picks the recent operation timelines that belong to the phone's holder, judging each one by the
 * events recorded under its operation id.
 */
import type { OperationTimeline } from '@/services/foundation/reliability/criticalEvents';
import { criticalOperationTelemetryService } from '@/services/foundation/reliability/criticalTelemetry';
import { type PhoneHolder, recordsOfHolder } from './phoneHolder';

const MOST_OPERATIONS = 200;
const MOST_EVENTS = 2000;

/** A timeline does not say whose operation it was; its events do. */
export function ownOperationTimelines(
  holder: PhoneHolder,
  { operationLimit, perOperationLimit }: { operationLimit: number; perOperationLimit: number },
): OperationTimeline[] {
  const events = criticalOperationTelemetryService.getRecentEvents(MOST_EVENTS);
  const own = new Set(recordsOfHolder(events, holder, ({ timestamp }) => timestamp).map(({ id }) => id));
  // One event that is not the holder's is enough to rule out the whole operation.
  const foreignOperations = new Set(events.filter(({ id }) => !own.has(id)).map(({ operationId }) => operationId));
  // The caller's limit comes last: cutting before the filter would let foreign operations use up
  // the holder's places.
  return criticalOperationTelemetryService
    .getRecentOperationTimelines({ operationLimit: MOST_OPERATIONS, perOperationLimit })
    .filter(({ operationId }) => !foreignOperations.has(operationId))
    .slice(0, operationLimit);
}
