import type { FieldAction } from '@/database/mobileAgentV1';
import { lenientNumber, type PlainRecord } from '@/utils/plainData';

/** The revision that a new inspection is made on: those which the phone's copy of the machine does not show yet count. */
export function inspectionRevisionOf(
  machine: PlainRecord,
  actions: readonly Pick<FieldAction, 'actionType' | 'state' | 'payload'>[],
): number {
  const known = lenientNumber(machine.inspectionRevision) ?? 0;
  const made = actions
    .filter(({ actionType, state }) => actionType === 'equipment_inspection' && state !== 'dead_letter')
    .map(({ payload }) => (lenientNumber(payload.expectedRevision) ?? 0) + 1);
  return Math.max(known, ...made);
}
