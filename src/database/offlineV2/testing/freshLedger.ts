import { type SqliteConnection, sqlite } from '#platform/sqlite';
import { getBaseSchemaStatements, PRAGMA_STATEMENTS } from '../schema';
import { companyTriggerStatements } from '../schema/companyTriggers';

let opened = 0;

const TABLES_WITH_A_COMPANY = [
  'sessions',
  'time_entries_v2',
  'outbox_v2',
  'policy_violations_v2',
  'location_activity_samples_v2',
  'gps_archive_streams_v1',
  'gps_archive_chunks_v1',
  'gps_archive_live_pulse_v1',
  'gps_archive_close_requests_v1',
  'location_decision_evidence_v2',
  'native_checkout_claims_v2',
  'authority_convergence_runs_v1',
];

/** An encrypted ledger of its own for one test, as a new installation has it. */
export async function openFreshLedger(): Promise<SqliteConnection> {
  opened += 1;
  const ledger = await sqlite.open(`fresh_ledger_${opened}.db`);
  await ledger.applyKey('5a'.repeat(32));
  for (const statement of PRAGMA_STATEMENTS) await ledger.exec(statement);
  // It never outlives its test, so no write has to wait for the disk.
  await ledger.exec('PRAGMA synchronous = OFF');
  const statements = [...getBaseSchemaStatements(), ...TABLES_WITH_A_COMPANY.flatMap(companyTriggerStatements)];
  await ledger.exec(`BEGIN;${statements.join(';\n')};COMMIT`);
  return ledger;
}
