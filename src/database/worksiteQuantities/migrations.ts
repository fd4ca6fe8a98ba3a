/*
 * Brings the phone's worksite quantities tables up to the schema version that the app supports.
 * The stored version is read from the meta table, the plan keeps the steps above it, and each step
 * then runs in a transaction of its own. A step records its version last, so the next start goes
 * on from the last one that was completed.
 */
import type { SqliteConnection } from '#platform/sqlite';
import { phoneTime } from '@/utils/time';
import { runOpeningTransaction } from '../openingTransaction';
import {
  CREATE_META_TABLE,
  getWorksiteQuantitiesV1BaseSchemaStatements,
  WORKSITE_QUANTITIES_V1_SCHEMA_VERSION,
} from './schema';

export interface WorksiteQuantitiesV1Migration {
  toVersion: number;
  statements: string[];
}

/** In the order of their versions. */
export const WORKSITE_QUANTITIES_V1_MIGRATIONS: readonly WorksiteQuantitiesV1Migration[] = [
  { toVersion: 1, statements: getWorksiteQuantitiesV1BaseSchemaStatements() },
];

/** An unreadable version counts as none: every step creates only what is missing, so all may run again. */
export async function getSchemaVersion(db: SqliteConnection): Promise<number> {
  await db.exec(CREATE_META_TABLE);
  const row = await db.first<{ value: string }>('SELECT value FROM worksite_quantities_meta_v1 WHERE key = ?', [
    'schema_version',
  ]);
  // No row gives 0. Text such as 'abc' gives NaN, which the next line turns into 0 as well.
  const version = Number(row?.value ?? 0);
  return Number.isInteger(version) && version >= 0 ? version : 0;
}

export function getWorksiteQuantitiesV1MigrationPlan(version: number): WorksiteQuantitiesV1Migration[] {
  if (!Number.isInteger(version) || version < 0) {
    throw new Error(`Invalid worksite quantities schema version: ${version}`);
  }
  if (version > WORKSITE_QUANTITIES_V1_SCHEMA_VERSION) {
    throw new Error(
      `Worksite quantities schema ${version} is newer than app-supported ${WORKSITE_QUANTITIES_V1_SCHEMA_VERSION}; OTA downgrade blocked`,
    );
  }
  // From version 0 the step to 1 is left; from version 1 nothing is, and the migration then writes
  // nothing.
  return WORKSITE_QUANTITIES_V1_MIGRATIONS.filter(({ toVersion }) => toVersion > version);
}

export async function migrateWorksiteQuantitiesV1(db: SqliteConnection): Promise<void> {
  for (const { toVersion, statements } of getWorksiteQuantitiesV1MigrationPlan(await getSchemaVersion(db))) {
    await runOpeningTransaction(db, async () => {
      for (const statement of statements) await db.exec(statement);
      // Comes after the statements: if one of them throws, the old version stays and the step is
      // planned again.
      await db.run('INSERT OR REPLACE INTO worksite_quantities_meta_v1 (key, value, updated_at) VALUES (?, ?, ?)', [
        'schema_version',
        String(toVersion),
        phoneTime.now(),
      ]);
    });
  }
}
