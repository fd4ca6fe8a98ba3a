import { copyFileSync, existsSync, mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { createAttendanceOpener } from '@/database/offlineV2/client/attendanceOpener';
import { OFFLINE_V2_DB_NAME } from '@/database/offlineV2/schema';
import { crypto } from '@/platform/crypto/crypto.node';
import { createFileStore } from '@/platform/node/fileStore';
import { createSecureStore } from '@/platform/secureStore/secureStore.node';
import { createSqliteEngine } from '@/platform/sqlite/sqlite.node';

export interface Ledger {
  entries: {
    entry_id: string;
    worker_id: string;
    project_name: string;
    check_in_ts: number;
    check_out_ts: number | null;
    operational_state: string | null;
    sync_state: string;
    needs_review: number;
  }[];
  outbox: {
    outbox_id: string;
    worker_id: string;
    event_type: string;
    state: string;
    retry_count: number;
    last_error_code: string | null;
    server_receipt_status: string | null;
    created_at: number;
  }[];
}

const NEWEST_ENTRIES = `
  SELECT entry_id, worker_id, project_name, check_in_ts, check_out_ts, operational_state, sync_state, needs_review
  FROM time_entries_v2 ORDER BY check_in_ts DESC LIMIT 50`;
const NEWEST_OPERATIONS = `
  SELECT outbox_id, worker_id, event_type, state, retry_count, last_error_code, server_receipt_status, created_at
  FROM outbox_v2 ORDER BY created_at DESC LIMIT 50`;
const NO_LEDGER: Ledger = { entries: [], outbox: [] };

/** What the application holds of attendance. Read from a copy, so that the application notices nothing. */
export async function readLedger(phoneFolder: string): Promise<Ledger> {
  const databases = join(phoneFolder, 'databases');
  if (!existsSync(join(databases, OFFLINE_V2_DB_NAME))) return NO_LEDGER;
  const copy = mkdtempSync(join(tmpdir(), 'orvanta-ledger-'));
  try {
    for (const end of ['', '-wal']) {
      const file = OFFLINE_V2_DB_NAME + end;
      if (existsSync(join(databases, file))) copyFileSync(join(databases, file), join(copy, file));
    }
    const opener = createAttendanceOpener(() => ({
      sqlite: createSqliteEngine(() => copy),
      fileSystem: createFileStore(() => copy),
      secureStore: createSecureStore(() => join(phoneFolder, 'secure')),
      crypto,
    }));
    const { db } = await opener.open({ migratePlaintext: false });
    try {
      return {
        entries: await db.all(NEWEST_ENTRIES),
        outbox: await db.all(NEWEST_OPERATIONS),
      };
    } finally {
      await db.close();
    }
  } finally {
    rmSync(copy, { recursive: true, force: true });
  }
}
