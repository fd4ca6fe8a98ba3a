/*
 * Brings the tables of the mobile agent up to the schema version that the app expects. The version
 * reached is kept as text in the meta table; it is read first, turned into a plan of the steps
 * above it, and raised step by step as the plan is applied. The list of steps is built once, when
 * the module loads, and its order is the order of execution.
 */
import type { SqliteConnection } from '#platform/sqlite';
import { officeTime } from '@/utils/time';
import { runOpeningTransaction } from '../../openingTransaction';
import { MOBILE_AGENT_V1_SCHEMA_VERSION } from '../constants';
import { readMeta, writeMeta } from '../meta';
import * as statements from './statements';

export interface MobileAgentV1Migration {
  toVersion: number;
  statements: string[];
}

/**
 * Steps create tables and indexes with IF NOT EXISTS, so editing one has no effect on a phone that
 * already has them. A change to an existing table needs a step of its own at the end, together
 * with a higher MOBILE_AGENT_V1_SCHEMA_VERSION.
 */
export const MOBILE_AGENT_V1_MIGRATIONS: readonly MobileAgentV1Migration[] = [
  { toVersion: 1, statements: statements.getMobileAgentV1BaseSchemaStatements() },
  { toVersion: 2, statements: statements.getMobileAgentV2CancellationSchemaStatements() },
  { toVersion: 3, statements: statements.getMobileAgentV3WorkerReplySchemaStatements() },
  { toVersion: 4, statements: statements.getMobileAgentV4FieldSyncSchemaStatements() },
  { toVersion: 5, statements: statements.getMobileAgentV5MediaSchemaStatements() },
  { toVersion: 6, statements: statements.getMobileAgentV6ConversationMediaCacheSchemaStatements() },
];

const VERSION_KEY = 'schema_version';

/**
 * Position decides: without step 3, the entry at index 2 would carry 4, and the error says
 * "expected 3, received 4". The length check then catches a schema version raised without a step,
 * or the reverse.
 */
export function assertMobileAgentV1MigrationChain(chain = MOBILE_AGENT_V1_MIGRATIONS): void {
  for (const [index, { toVersion }] of chain.entries()) {
    if (toVersion !== index + 1) {
      throw new Error(`MobileAgentV1 migration chain is not continuous: expected ${index + 1}, received ${toVersion}`);
    }
  }
  if (chain.length !== MOBILE_AGENT_V1_SCHEMA_VERSION) {
    throw new Error(
      `MobileAgentV1 migration chain ends at ${chain.length}, schema expects ${MOBILE_AGENT_V1_SCHEMA_VERSION}`,
    );
  }
}

/**
 * From version 4 the plan holds steps 5 and 6; from the newest version it is empty.
 */
export function getMobileAgentV1MigrationPlan(version: number): MobileAgentV1Migration[] {
  if (!Number.isInteger(version) || version < 0) throw new Error(`Invalid MobileAgentV1 schema version: ${version}`);
  if (version > MOBILE_AGENT_V1_SCHEMA_VERSION) {
    throw new Error(
      `MobileAgentV1 schema ${version} is newer than app-supported ${MOBILE_AGENT_V1_SCHEMA_VERSION}; OTA downgrade blocked`,
    );
  }
  return MOBILE_AGENT_V1_MIGRATIONS.filter(({ toVersion }) => toVersion > version);
}

/** An unreadable version counts as none: every step creates only what is missing, so all may run again. */
export async function getSchemaVersion(db: SqliteConnection): Promise<number> {
  await db.exec(statements.CREATE_META_TABLE);
  const version = Number(await readMeta(db, VERSION_KEY));
  return Number.isInteger(version) && version >= 0 ? version : 0;
}

/**
 * Each step has its own transaction and records its version last. If step 5 fails, version 4 stays
 * on record and the next plan starts again at 5.
 */
export async function applyMigrations(db: SqliteConnection, plan: readonly MobileAgentV1Migration[]): Promise<void> {
  for (const step of plan) {
    await runOpeningTransaction(db, async () => {
      for (const statement of step.statements) await db.exec(statement);
      await setSchemaVersion(db, step.toVersion);
    });
  }
}

function setSchemaVersion(db: SqliteConnection, version: number): Promise<void> {
  return writeMeta(db, VERSION_KEY, String(version), officeTime.now());
}
