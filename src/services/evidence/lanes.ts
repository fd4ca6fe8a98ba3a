import type { OfflineSyncService } from '@/services/offlineSync/offlineSyncService';
import { type CompleteSession, isSameSignIn } from '@/store/signedIn';
import { isAfter, type PageKey } from './values';

export type Lane =
  | 'legacy-location'
  | 'legacy-activity'
  | 'native-activity-snapshot'
  | 'native-activity-segment'
  | 'js-activity-segment';

/** How far one owner's passes have come in a queue. Kept in memory only: a restart begins at the start. */
export interface LaneScan {
  auth: CompleteSession;
  after: PageKey | null;
  /** Nothing stands before or behind the page that was read last. */
  isWhole?: boolean;
  /** The backend held back some row of a batch: rows go one by one until the scan starts again. */
  isolateServerHold?: boolean;
}

export interface PageReading<Raw, Row> {
  lane: Lane;
  auth: CompleteSession;
  limit: number;
  read(after: PageKey | null): Promise<Raw[]>;
  key(row: Raw): PageKey;
  /** Null drops a row from the page; it still moves the cursor. */
  project?(row: Raw): Row | null;
  hasEligible(rows: Row[]): Promise<boolean>;
  assertCurrent?(): void;
}

export const OWNER_CHANGED = 'evidence_owner_changed';
export const NO_OWNER = 'evidence_auth_scope_unavailable';

const MOST_SKIPPED_PAGES = 2;

export function forgetEvidenceScans(engine: OfflineSyncService): void {
  engine.evidencePageScans.clear();
  engine.gpsArchiveCandidateScan = null;
}

export function assertEvidenceOwner(engine: OfflineSyncService, scope: CompleteSession): void {
  if (scope.isCurrent()) return;
  forgetEvidenceScans(engine);
  throw new Error(OWNER_CHANGED);
}

export function findLaneScan(engine: OfflineSyncService, lane: Lane, scope: CompleteSession): LaneScan | null {
  const scan = engine.evidencePageScans.get(lane);
  return scan && isSameSignIn(scan.auth, scope) ? scan : null;
}

export function rewind(scan: LaneScan | null): void {
  if (scan) Object.assign(scan, { after: null, isolateServerHold: false });
}

const isPageKey = ({ at, id }: PageKey) => Number.isFinite(at) && typeof id === 'string' && id !== '';

/** The next page that holds something to send; none at the end of the queue, or after two pages of nothing. */
export async function readOwnedEvidencePage<Raw, Row = Raw>(
  engine: OfflineSyncService,
  { lane, auth, limit, read, key, project, hasEligible, assertCurrent }: PageReading<Raw, Row>,
): Promise<Row[]> {
  const scan = findLaneScan(engine, lane, auth) ?? { auth, after: null };
  engine.evidencePageScans.set(lane, scan);
  // Rows may be stored later than others of a later time: a short queue costs nothing to be read from its start.
  if (scan.isWhole && !scan.isolateServerHold) scan.after = null;
  const check = () => {
    assertEvidenceOwner(engine, auth);
    assertCurrent?.();
  };

  for (let skipped = 0; skipped < MOST_SKIPPED_PAGES; skipped += 1) {
    check();
    const page = await read(scan.after);
    scan.isWhole = scan.after === null && page.length < limit;
    check();
    const rows = project ? page.map(project).filter((row) => row !== null) : (page as unknown as Row[]);
    if (rows.length > 0) {
      const isWorthHandling = await hasEligible(rows);
      check();
      if (isWorthHandling) return rows;
    }
    if (page.length > 0) {
      const last = key(page.at(-1)!);
      const hasAdvanced = isPageKey(last) && (!scan.after || isAfter(last, scan.after));
      if (!hasAdvanced) throw new Error('evidence_scan_cursor_not_advanced');
      scan.after = last;
    }
    if (page.length < limit) {
      rewind(scan);
      break;
    }
  }
  return [];
}

/** Never backwards: a pass that outlived its time may report after a later one. */
export function advanceOwnedEvidencePage(
  engine: OfflineSyncService,
  lane: Lane,
  scope: CompleteSession,
  key: PageKey,
): void {
  assertEvidenceOwner(engine, scope);
  const scan = findLaneScan(engine, lane, scope);
  if (!scan) throw new Error('evidence_scan_owner_changed');
  if (!isPageKey(key)) throw new Error('evidence_scan_cursor_invalid');
  if (!scan.after || isAfter(key, scan.after)) scan.after = key;
}
