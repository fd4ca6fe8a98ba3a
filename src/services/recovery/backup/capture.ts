/*
 * Gathers the captured key-value entries, the offline database tables and the native attendance
 * state into the UTF-8 bytes of one JSON text, ready to be encrypted. buildPayload drives it: it
 * reads the stored keys, takes the ledger snapshot, clears pointers that the snapshot cannot back,
 * then joins three JSON fragments by hand. Within the snapshot, rows arrive page by page and go at
 * once to the manifest and to text, so whole tables are not held as objects. Without a ledger the
 * payload is still built, with offlineV2 as null.
 */
import { concatBytes, utf8ToBytes } from '@noble/hashes/utils.js';
import { keyValue } from '#platform/keyValue';
import type { SqliteConnection } from '#platform/sqlite';
import { isOfflineV2Enabled } from '@/config/featureFlags';
import { offlineV2SqliteClient } from '@/database/offlineV2';
import { selectAsRecord } from '@/database/offlineV2/columns';
import { attendanceCoreModule } from '@/services/attendanceCore/module';
import { attempt } from '@/utils/attempt';
import { isRecord, type PlainRecord } from '@/utils/plainData';
import { phoneTime } from '@/utils/time';
import { findPointedVisits } from './import/pointers';
import { ManifestWriter } from './manifest';
import { CAPTURED_KEYS, type LocalBackupPayload, type OfflineV2Snapshot, POINTER_KEYS } from './payload';
import { type BackupTable, EVIDENCE_TABLES, LEDGER_TABLES } from './tables';

const MOST_NATIVE_ROWS = 250;
const ROWS_A_PAGE = 500;

/** The text of a payload. As objects, a month of positions would take more memory than Android lets a phone have. */
export interface CapturedPayload {
  createdAt: number;
  /**
   * Counts keys, not values: a key whose value is null, or a pointer that was cleared, is still
   * included.
   */
  asyncKeys: number;
  containsOfflineV2: boolean;
  plain: Uint8Array;
}

interface CapturedLedger {
  plain: Uint8Array;
  manifest: ManifestWriter;
  /** What a pointer may name. */
  visits: OfflineV2Snapshot;
}

type TakePage = (rows: PlainRecord[]) => void;

/**
 * Lists the row ids first and then fetches the rows in pages, so 1,200 ids make pages of 500, 500
 * and 200. The order is repeated in the page query because IN promises none, and rowid settles
 * ties so that both queries agree. With no ids, take is not called.
 */
async function readTable(db: SqliteConnection, table: BackupTable, columns: string, take: TakePage): Promise<void> {
  const { table: name, orderBy, where = 'TRUE' } = table;
  const order = `ORDER BY ${orderBy}, rowid`;
  const ids = await db.all<{ id: number }>(`SELECT rowid AS id FROM ${name} WHERE ${where} ${order}`);
  for (let start = 0; start < ids.length; start += ROWS_A_PAGE) {
    const page = ids.slice(start, start + ROWS_A_PAGE).map(({ id }) => id);
    take(
      await db.all(`SELECT ${columns} FROM ${name} WHERE rowid IN (SELECT value FROM json_each(?)) ${order}`, [
        JSON.stringify(page),
      ]),
    );
  }
}

/** Every table as it stood at one moment: an entry that was read without its session would spoil the whole file. */
export async function exportOfflineV2Snapshot(): Promise<CapturedLedger | null> {
  // Null means the feature is off, which buildPayload does not count as degraded; a failed read
  // throws instead.
  if (!isOfflineV2Enabled()) return null;
  return offlineV2SqliteClient.readAside(async (db) => {
    const manifest = new ManifestWriter();
    // Only these two members are kept as objects, for the pointer check; for other tables the
    // optional push below does nothing.
    const visits: Record<string, PlainRecord[]> = { sessions: [], timeEntries: [] };
    const members: Uint8Array[] = [];
    const add = async (member: string, table: BackupTable, columns: string) => {
      const pages: Uint8Array[] = [];
      let rowCount = 0;
      const reading = readTable(db, table, columns, (rows) => {
        manifest.show(member, rows);
        visits[member]?.push(...rows);
        // Each page loses its own brackets, and a comma leads it only if rows came before: [1,2]
        // and then [3] become "1,2" and ",3".
        pages.push(utf8ToBytes((rowCount > 0 ? ',' : '') + JSON.stringify(rows).slice(1, -1)));
        rowCount += rows.length;
      });
      // An optional table that the database lacks fails at the id query, before a page is taken,
      // and so ends as an empty list with a count of 0.
      await reading.catch((error) => {
        // A list cut short would be signed as whole.
        if (!table.isOptional || !/no such (table|column)/.test(String(error))) throw error;
      });
      const list = concatBytes(utf8ToBytes('['), ...pages, utf8ToBytes(']'));
      // The manifest gets the very bytes that go into the payload, so the two cannot differ in
      // formatting.
      await manifest.endTable(member, rowCount, list);
      members.push(utf8ToBytes(`${members.length > 0 ? ',' : '{'}"${member}":`), list);
    };
    for (const [member, table] of Object.entries(LEDGER_TABLES)) {
      await add(member, table, selectAsRecord(table.columns));
    }
    for (const [member, table] of Object.entries<BackupTable>(EVIDENCE_TABLES)) {
      await add(member, table, table.columns?.join(', ') ?? '*');
    }
    return { plain: concatBytes(...members, utf8ToBytes('}')), manifest, visits };
  });
}

/** Never fails: what the core does not tell is left empty. */
export async function exportNativeAttendanceSnapshot(): Promise<LocalBackupPayload['nativeAttendance']> {
  if (!isOfflineV2Enabled()) return null;
  const projection = await attendanceCoreModule.getUiProjection().catch(() => null);
  const outbox = await attendanceCoreModule.listUnresolvedAttendanceOutbox(MOST_NATIVE_ROWS).catch(() => null);
  return { projection: isRecord(projection) ? projection : {}, outbox: Array.isArray(outbox) ? outbox : [] };
}

/** A pointer outlives its visit for a while, and an import refuses the whole file for one that leads nowhere. */
function withoutStalePointers(stored: LocalBackupPayload['asyncStorage'], offlineV2: OfflineV2Snapshot) {
  const kept = { ...stored };
  for (const key of POINTER_KEYS) {
    // Each pointer is tried alone, so that a stale one does not clear the others.
    if (!attempt(() => findPointedVisits({ asyncStorage: { [key]: stored[key] ?? null }, offlineV2 })))
      kept[key] = null;
  }
  return kept;
}

/**
 * With strictOfflineV2 a failed ledger read rejects; otherwise the reason is recorded in integrity
 * and the rest is still captured.
 */
export async function buildPayload({ strictOfflineV2 = false } = {}): Promise<CapturedPayload> {
  const stored: LocalBackupPayload['asyncStorage'] = {};
  for (const key of CAPTURED_KEYS) stored[key] = await keyValue.getItem(key);
  const degradedReasons: string[] = [];
  const ledger = await exportOfflineV2Snapshot().catch((error) => {
    if (strictOfflineV2) throw error;
    degradedReasons.push('offline_v2_snapshot_unavailable');
    return null;
  });
  // One timestamp serves the payload, the manifest, the envelope and the file name.
  const createdAt = phoneTime.now();
  const asyncStorage = ledger ? withoutStalePointers(stored, ledger.visits) : stored;
  const before = { version: 2, createdAt, asyncStorage };
  const behind = {
    nativeAttendance: await exportNativeAttendanceSnapshot(),
    integrity: { degraded: degradedReasons.length > 0, degradedReasons },
    ...(ledger && { recoveryManifest: ledger.manifest.finish(createdAt) }),
  };
  // The first fragment gives up its closing brace and the last its opening one, so that offlineV2
  // fits between them as ready-made bytes, without being parsed or serialized again.
  return {
    createdAt,
    asyncKeys: Object.keys(asyncStorage).length,
    containsOfflineV2: ledger !== null,
    plain: concatBytes(
      utf8ToBytes(`${JSON.stringify(before).slice(0, -1)},"offlineV2":`),
      ledger?.plain ?? utf8ToBytes('null'),
      utf8ToBytes(`,${JSON.stringify(behind).slice(1)}`),
    ),
  };
}
