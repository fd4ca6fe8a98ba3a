/*
 * Proves, before schema step 20, that the rows of an old ledger belong to one worker and company,
 * and returns a binding that writes that company into the blank cells. The proof joins an
 * inventory of the rows, the noted owner, the stored sign-in and the server's answer. Sign-in and
 * rows can change while the server is asked or before the binding is used, so both are read again
 * at those points. The binding keeps the proved owner and inventory, and its writes rely on the
 * caller's transaction to undo them.
 */
import type { SqliteConnection, SqlValue } from '#platform/sqlite';
import { timers } from '@/utils/time';
import { LegacyTenantScopeHold } from './hold';
import { assertInventoryUnchanged, takeInventory } from './inventory';
import { type LegacyOwner, readLegacyOwner } from './ownerRecord';
import { assertEveryRowBelongsTo } from './rowOwnership';
import { confirmsOwner, fetchSessionValidation } from './sessionValidation';
import { isSameSession, readStoredSignIn, type StoredCurrentSignIn } from './storedSignIn';
import { isBlank, isIdentity } from './texts';

export { LegacyTenantScopeHold } from './hold';
export { captureLegacyOwnerBeforeAuthChange } from './ownerRecord';

const SERVER_LIMIT_MS = 10_000;

export interface LegacyTenantScopeDependencies {
  readOwner(): Promise<LegacyOwner | null>;
  readCurrent(): Promise<StoredCurrentSignIn | null>;
  readSessionValidation(current: StoredCurrentSignIn): Promise<unknown>;
}

export interface LegacyTenantScopeBinding {
  /** Fails when the stored sign-in is no longer the one that was proved. */
  assertCurrent(): Promise<void>;
  /** Writes the proven company into the rows without one; runs inside the transaction of step 20. */
  bindBeforeV20(): Promise<void>;
}

const SERVER_PROOF: LegacyTenantScopeDependencies = {
  readOwner: readLegacyOwner,
  readCurrent: readStoredSignIn,
  readSessionValidation: (current) => fetchSessionValidation(current, SERVER_LIMIT_MS),
};

/** Proves whose rows an old ledger holds. Null when none of them lacks its company. */
export async function prepareLegacyTenantScope(
  db: SqliteConnection,
  currentVersion: number,
  dependencies: LegacyTenantScopeDependencies = SERVER_PROOF,
): Promise<LegacyTenantScopeBinding | null> {
  if (currentVersion >= 20) return null;
  const inventory = await takeInventory(db);
  const companies = inventory.flatMap(({ rows }) => rows.map((row) => row.company_id));
  // Comes before the question of blanks, so a malformed company holds the upgrade even if no cell
  // is blank. A trailing space, as in 'company_1 ', is enough.
  if (!companies.every(isValidCompanyCell)) throw new LegacyTenantScopeHold('legacy_scope_malformed_company');
  // An empty ledger ends here too: it has no blank cell, so neither sign-in nor server is needed.
  if (!companies.some(isBlank)) return null;

  try {
    const [owner, current] = await Promise.all([dependencies.readOwner(), dependencies.readCurrent()]);
    if (!owner || !current || owner.workerId !== current.workerId || owner.companyId !== current.companyId) {
      throw new LegacyTenantScopeHold('legacy_scope_owner_unverified');
    }
    const assertCurrent = async () => {
      if (!isSameSession(current, await dependencies.readCurrent())) {
        throw new LegacyTenantScopeHold('legacy_scope_auth_changed');
      }
    };

    await assertCurrent();
    const answer = await withinServerLimit(dependencies.readSessionValidation(current));
    // The answer speaks for the sign-in that was sent. If another one was stored during the
    // request, the answer proves nothing about the present one.
    await assertCurrent();
    if (!confirmsOwner(answer, owner)) throw new LegacyTenantScopeHold('legacy_scope_authority_unverified');
    assertEveryRowBelongsTo(owner, inventory);
    await assertInventoryUnchanged(db, inventory);

    return {
      assertCurrent,
      async bindBeforeV20() {
        await assertCurrent();
        await assertInventoryUnchanged(db, inventory);
        for (const { table, keyColumn, rows } of inventory) {
          // Asks the table itself for its distinct companies, so one that is neither blank nor the
          // owner's stops the stamping before this table is touched.
          await assertCompaniesFit(db, table, owner);
          for (const row of rows.filter((row) => isBlank(row.company_id))) {
            // The condition repeats the test for blanks, with NULL read as '', so a company that
            // is already there is not overwritten.
            await db.run(
              `UPDATE ${table} SET company_id = ? WHERE ${keyColumn} = ? AND trim(coalesce(company_id, '')) = ''`,
              [owner.companyId, row[keyColumn]],
            );
          }
        }
        await assertCurrent();
      },
    };
  } catch (error) {
    // A hold keeps its own code; any other failure, such as a lost connection, becomes
    // legacy_scope_unavailable with the error as its cause.
    throw error instanceof LegacyTenantScopeHold ? error : new LegacyTenantScopeHold('legacy_scope_unavailable', error);
  }
}

function isValidCompanyCell(company: SqlValue | undefined): boolean {
  return isBlank(company) || isIdentity(company);
}

async function assertCompaniesFit(db: SqliteConnection, table: string, owner: LegacyOwner): Promise<void> {
  const cells = await db.all<{ company_id: SqlValue }>(`SELECT DISTINCT company_id FROM ${table}`);
  if (!cells.every(({ company_id }) => isBlank(company_id) || company_id === owner.companyId)) {
    throw new LegacyTenantScopeHold('legacy_scope_row_owner_unverified');
  }
}

async function withinServerLimit<T>(answer: Promise<T>): Promise<T> {
  let timer: ReturnType<typeof timers.setTimeout> | undefined;
  const limit = new Promise<never>((_, fail) => {
    timer = timers.setTimeout(() => fail(new LegacyTenantScopeHold('legacy_scope_unavailable')), SERVER_LIMIT_MS);
  });
  try {
    // Losing the race does not cancel the request; its late answer is ignored. The timer is
    // cleared on both outcomes, so a quick answer leaves none running.
    return await Promise.race([answer, limit]);
  } finally {
    timers.clearTimeout(timer);
  }
}
