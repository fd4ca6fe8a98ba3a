/*
 * Checks one row of a candidate against the entry and session of its visit, and stops at the first
 * rule that fails by throwing a CandidateIssue with that rule's code. The check of the links hands
 * back the entry, by then known to be present, and the check of the operation compares such an
 * entry with the row's payload. The check for open or closed needs the entry alone. Nothing here
 * touches a database.
 */
import type { StoredRow } from '@/database/offlineV2/store/rows';
import { importObject, importText, parsedOrNothing } from '@/services/recovery/formats';
import type { PlainRecord } from '@/utils/plainData';
import { endsVisit, namesNoCheckOut } from '../links/operationLinks';
import { isTime, isTimeFrom } from '../links/verdict';

/** The first rule that a row of the candidate breaks. All other failures stop the stage. */
export class CandidateIssue extends Error {}

export function demandOfCandidate(condition: unknown, issue: string): asserts condition {
  if (!condition) throw new CandidateIssue(issue);
}

export function requireVisitOfRow(row: StoredRow, entry: StoredRow | null, session: StoredRow | null): StoredRow {
  const { company_id, worker_id, project_id } = row;
  // A missing entry or session fails this comparison as long as the row has ids of its own, so it
  // is reported under the same code as one of another company, worker or project.
  const isOfRow = (other: StoredRow | null): other is StoredRow =>
    other?.company_id === company_id && other?.worker_id === worker_id && other?.project_id === project_id;
  demandOfCandidate(isOfRow(entry) && isOfRow(session), 'different_visit_link');
  demandOfCandidate(entry.session_id === row.session_id, 'different_visit_link');
  // Equality alone would accept two check-ins that are both null, so the entry's must also pass
  // isTime. Check-outs may both be null: that is a visit still open.
  const isSameTime = isTime(entry.check_in_ts) && entry.check_in_ts === session.check_in_ts;
  demandOfCandidate(isSameTime && entry.check_out_ts === session.check_out_ts, 'different_visit_times');
  // A session in needs_review passes whatever the entry says. Any other status must be the one the
  // entry leads to: no check-out and the state 'interrupted' demand 'interrupted_local'.
  const isExpected = session.status === 'needs_review' || session.status === sessionStatusOf(entry);
  demandOfCandidate(isExpected, 'different_session_state');
  return entry;
}

function sessionStatusOf({ check_out_ts, operational_state }: StoredRow): string {
  if (check_out_ts !== null) return 'closed_local';
  return operational_state === 'interrupted' ? 'interrupted_local' : 'active_local';
}

export function payloadOf({ payload_json }: StoredRow): PlainRecord {
  const payload = parsedOrNothing(payload_json);
  demandOfCandidate(importObject(payload), 'invalid_candidate_payload');
  return payload;
}

/**
 * Each rule returns false for a mismatch, but a payload that is no object throws
 * invalid_candidate_payload from within payloadOf, ahead of the rule's own issue.
 */
const OPERATION_RULES = new Map<unknown, { issue: string; fits(row: StoredRow, entry: StoredRow): boolean }>([
  [
    'checkin_create',
    {
      issue: 'different_checkin_operation',
      fits: (row, entry) =>
        row.operation_id === entry.operation_id &&
        row.idempotency_key === entry.idempotency_key &&
        payloadOf(row).check_in === entry.check_in_ts,
    },
  ],
  [
    'checkout_update',
    {
      issue: 'different_checkout_time',
      fits: (row, entry) => endsVisit(payloadOf(row), entry),
    },
  ],
  [
    'session_interrupted',
    {
      issue: 'invalid_interruption',
      fits(row, entry) {
        const payload = payloadOf(row);
        return (
          payload.interruptionVersion === 1 &&
          payload.check_in === entry.check_in_ts &&
          isTimeFrom(entry.check_in_ts, payload.interruptedAt) &&
          importText(payload.interruptionReason) &&
          namesNoCheckOut(payload)
        );
      },
    },
  ],
]);

export function requireOperationOfVisit(row: StoredRow, entry: StoredRow): void {
  const rule = OPERATION_RULES.get(row.event_type);
  demandOfCandidate(rule, 'unsupported_candidate_operation');
  demandOfCandidate(rule.fits(row, entry), rule.issue);
}

export function requireOpenOrClosed(entry: StoredRow): 'open' | 'interrupted' | 'closed' {
  const { check_in_ts, check_out_ts, operational_state: state, hours_worked: hours } = entry;
  if (check_out_ts !== null) {
    // No state at all is as good as 'closed' here. Hours may be 0, but not null, NaN, infinite or
    // negative.
    const isSound =
      isTimeFrom(check_in_ts, check_out_ts) &&
      (state === null || state === 'closed') &&
      typeof hours === 'number' &&
      Number.isFinite(hours) &&
      hours >= 0;
    demandOfCandidate(isSound, 'invalid_closed_visit');
    return 'closed';
  }
  // Only null counts as no duration: an entry without a check-out is refused even with 0 hours.
  // This comes before the look at the state, so it binds interrupted visits too.
  demandOfCandidate(hours === null, 'duration_without_departure');
  if (state === 'interrupted') return 'interrupted';
  demandOfCandidate(state === null || state === 'active', 'invalid_open_visit');
  return 'open';
}
