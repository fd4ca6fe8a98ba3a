/*
 * Seals copies of one confirmed candidate after changing their rows by SQL. The candidate is built
 * once from five visits in different states of sending and stays untouched, as each call of the
 * helper works on its own copy of the database. Single statements show which issue a broken ledger
 * reports first; pairs of statements show how a stored seal behaves when rows change after it.
 */
import { crypto } from '#platform/crypto';
import { createRestoreStaging } from '../staging';
import { withRestores } from '../testing';
import {
  buildCandidate,
  confirmCandidate,
  copyOfStaging,
  type RestoredCandidate,
  sealCandidate,
} from '../testing/candidate';
import type { FinalValidationProgress } from '../types';

const world = withRestores();
let candidate: RestoredCandidate;

beforeAll(async () => {
  await world.liveOnOldPhone([
    { by: 'application', hoursAgo: 60, hours: 8.1234567, next: 'retire' },
    { by: 'application', hoursAgo: 48, hours: 7.31, next: 'send' },
    { by: 'core', hoursAgo: 30, hours: 5.3, next: 'take' },
    { by: 'core', hoursAgo: 9, hours: 5.3 },
    { by: 'core', hoursAgo: 2 },
  ]);
  candidate = await buildCandidate(world, await world.approvedRestore());
  await confirmCandidate(candidate);
});

/** Seals a copy of the candidate after each of the statements, and answers the last progress. */
async function seal(...statements: string[]) {
  const database = await copyOfStaging(candidate.database);
  const staging = createRestoreStaging(database, {
    digest: (text) => crypto.sha256(text),
    isCurrent: () => true,
    availableBytes: () => 2 ** 40,
  });
  let progress: FinalValidationProgress | undefined;
  for (const statement of statements) {
    // The seal from an earlier statement is still stored when the next one runs, so a second
    // statement tests a fresh walk over a changed ledger.
    await database.exec(statement);
    progress = await sealCandidate({ ...candidate, staging });
  }
  await database.close();
  return progress!;
}

/**
 * The visit begun nine hours ago: the newer one has no check-out and is left out.
 */
const NEWEST_CLOSED = '(SELECT max(check_in_ts) FROM time_entries_v2 WHERE check_out_ts IS NOT NULL)';
const SENT = "event_type = 'checkout_update' AND state = 'done'";

test('whatever the old phone had sent, put away or never handed over stands in a sound ledger', async () => {
  // An empty statement changes nothing; the open visit is the one of two hours ago.
  expect(await seal('')).toMatchObject({ review: 0, firstIssue: null, openVisits: 1 });
});

test.each([
  ['different_visit_times', `UPDATE sessions SET check_out_ts = check_out_ts + 1 WHERE check_in_ts = ${NEWEST_CLOSED}`],
  ['different_session_state', "UPDATE sessions SET status = 'interrupted_local' WHERE check_out_ts IS NOT NULL"],
  ['different_checkout_time', `UPDATE time_entries_v2 SET hours_worked = hours_worked + 0.001`],
  ['different_server_entry', "UPDATE time_entries_v2 SET server_entry_id = 'other' WHERE server_entry_id IS NOT NULL"],
  ['changed_candidate_operation', `UPDATE outbox_v2 SET payload_hash = 'other' WHERE ${SENT}`],
  ['duration_without_departure', 'UPDATE time_entries_v2 SET hours_worked = 1 WHERE check_out_ts IS NULL'],
])('a candidate is not sealed with %s', async (issue, statement) => {
  const { review, firstIssue } = await seal(statement);
  // One statement may break a rule in several rows, so the number of issues is left open and the
  // first is named.
  expect([firstIssue, review > 0]).toEqual([issue, true]);
});

test.each([
  ['whose rows an update of the application has migrated', '', "UPDATE time_entries_v2 SET project_name = 'Other'"],
  [
    'that an update of the application judges otherwise',
    "UPDATE restore_candidate_receipts_v1 SET fingerprint = 'x' || fingerprint",
    'UPDATE restore_candidate_receipts_v1 SET fingerprint = substr(fingerprint, 2)',
  ],
])('a candidate %s is proven anew', async (_, before, after) => {
  // In the first case a complete seal is outdated by the changed name; in the second the
  // fingerprints are spoilt for the first seal and put right before the next.
  expect(await seal(before, after)).toMatchObject({ phase: 'checked', review: 0, firstIssue: null, openVisits: 1 });
});
