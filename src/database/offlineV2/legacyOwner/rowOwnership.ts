/*
 * Checks the inventoried rows against one owner and throws a LegacyTenantScopeHold at the first
 * row that fails. Sessions and time entries are indexed by key, then the tables are walked: each
 * row is compared with the owner, then with its session, and an outbox row also with its entry and
 * its JSON payload. Nothing is written here.
 */
import type { SqlValue } from '#platform/sqlite';
import { attempt } from '@/utils/attempt';
import { trimmedOrNull } from '@/utils/plainData';
import { LegacyTenantScopeHold } from './hold';
import type { LegacyScopeTableSnapshot } from './inventory';
import type { LegacyOwner } from './ownerRecord';
import { isBlank } from './texts';

type Row = Record<string, SqlValue>;

/** Every row, also one that names its company, has to belong to the proven owner before any is attributed. */
export function assertEveryRowBelongsTo(owner: LegacyOwner, inventory: readonly LegacyScopeTableSnapshot[]): void {
  const rowsByKey = (table: string) => {
    const found = inventory.find((snapshot) => snapshot.table === table);
    // A table absent from the inventory gives an empty map, so each row that has to be linked to
    // it fails its linkage check.
    return new Map(found?.rows.map((row) => [row[found.keyColumn], row]));
  };
  const sessions = rowsByKey('sessions');
  const entries = rowsByKey('time_entries_v2');

  for (const { table, rows } of inventory) {
    for (const row of rows) {
      const isOwned =
        row.worker_id === owner.workerId &&
        trimmedOrNull(row.project_id) !== null &&
        (isBlank(row.company_id) || row.company_id === owner.companyId);
      if (!isOwned) throw new LegacyTenantScopeHold('legacy_scope_row_owner_unverified');
      // A session is the root of the links, so there is no further row to compare it with.
      if (table === 'sessions') continue;
      if (!agree(sessions.get(row.session_id), row, 'worker_id', 'project_id')) {
        throw new LegacyTenantScopeHold('legacy_scope_row_linkage_unverified');
      }
      if (table !== 'outbox_v2') continue;
      if (!agree(entries.get(row.entry_id), row, 'session_id', 'worker_id', 'project_id')) {
        throw new LegacyTenantScopeHold('legacy_scope_row_linkage_unverified');
      }
      if (!payloadNames(row, owner)) throw new LegacyTenantScopeHold('legacy_scope_payload_unverified');
    }
  }
}

function agree(linked: Row | undefined, row: Row, ...columns: string[]): boolean {
  return linked !== undefined && columns.every((column) => linked[column] === row[column]);
}

function payloadNames(row: Row, owner: LegacyOwner): boolean {
  const payload = attempt(() => JSON.parse(String(row.payload_json))) as Record<string, unknown> | null | undefined;
  // To typeof, null and arrays are objects too, so both are ruled out separately. A NULL column
  // becomes the text 'null' and ends here as well.
  if (typeof payload !== 'object' || payload === null || Array.isArray(payload)) return false;
  const stated = (...names: string[]) => names.map((name) => payload[name]).filter((value) => !isBlank(value));
  const workers = stated('worker_id', 'workerId');
  const projects = stated('project_id', 'projectId');
  // Worker and project have to be stated at least once, while an unstated company passes because
  // every() holds on an empty list. For owner w1, worker_id 'w1' beside a blank workerId passes;
  // 'w1' beside 'w2' fails.
  return (
    workers.length > 0 &&
    workers.every((worker) => worker === owner.workerId) &&
    projects.length > 0 &&
    projects.every((project) => project === row.project_id) &&
    stated('company_id', 'companyId').every((company) => company === owner.companyId)
  );
}
