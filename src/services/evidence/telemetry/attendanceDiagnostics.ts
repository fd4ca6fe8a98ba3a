import { isAttendanceDiagnosticsSyncEnabled } from '@/config/featureFlags';
import { attendanceCoreModule } from '@/services/attendanceCore/module';
import { resolveAttendanceCore } from '@/services/attendanceCore/nativeModule';
import { callAs } from '@/services/foundation/callAs';
import type { SidecarResult } from '@/services/offlineSync/sidecars';
import { withTimeout } from '@/services/offlineSync/timing';
import { type CompleteSession, captureCompleteSession } from '@/store/signedIn';
import type { PlainRecord } from '@/utils/plainData';
import { failureText, passResult } from '../failures';
import {
  assertQueueOwner,
  type Delivery,
  type OwnedQueue,
  readAcceptedIds,
  scanOwnedQueue,
  sendWithIsolation,
} from '../ownedQueue';
import { asRecord, asText, cleanText, parseRecord } from '../values';
import { isCuratedDiagnosticCode, sanitizeDiagnosticPayload } from './curation';

type Entry = ReturnType<typeof toEntry>;

const MOST_ENTRIES = 200;

const QUEUE: OwnedQueue = {
  kind: 'diagnostics',
  name: 'attendance_diagnostics',
  whenSilent: 'Attendance diagnostics sync error',
  list: (limit, request) => attendanceCoreModule.listPendingAttendanceDiagnostics(limit, request),
  acknowledge: (ids, request) => attendanceCoreModule.ackAttendanceDiagnosticsSync(ids, request),
  keyOf: (row) => ({ at: row.createdAt, id: row.diagnosticId }),
};

const idOf = (entry: Entry) => entry.diagnosticId;

function toEntry(row: PlainRecord) {
  const payload = parseRecord(row.payloadJson);
  const operationId = asText(payload?.operationId);
  return {
    diagnosticId: row.diagnosticId as string,
    code: cleanText(row.code) ?? '',
    sessionId: asText(payload?.sessionId),
    operationId,
    payload: sanitizeDiagnosticPayload(payload),
    linkage: operationId ? 'linked' : 'ambient',
    deviceCreatedAt: row.createdAt,
  };
}

/** Sends the telling lines of the core's log, and lets the core forget the others. Never rejects. */
export async function syncAttendanceDiagnostics(): Promise<SidecarResult> {
  if (!isAttendanceDiagnosticsSyncEnabled()) return { synced: 0 };
  const core = resolveAttendanceCore();
  const hasQueue = core?.listPendingAttendanceDiagnostics && core.ackAttendanceDiagnosticsSync;
  if (!hasQueue || attendanceCoreModule.diagnosticQueueCursorVersion !== 1) {
    return passResult(0, 'attendance_diagnostics_owned_queue_unavailable');
  }
  const auth = captureCompleteSession();
  if (!auth) return passResult(0, 'attendance_diagnostics_owner_unavailable');

  return scanOwnedQueue(QUEUE, auth, async (rows) => {
    const entries = rows.map(toEntry).filter(({ code }) => code !== '');
    const curated = entries.filter(({ code }) => isCuratedDiagnosticCode(code));
    const others = entries.filter(({ code }) => !isCuratedDiagnosticCode(code));
    const { acceptedIds, errors } = await uploadAttendanceDiagnosticsWithIsolation(auth, curated);
    return { ackIds: [...others.map(idOf), ...acceptedIds], synced: acceptedIds.length, errors };
  });
}

async function uploadAttendanceDiagnosticsWithIsolation(auth: CompleteSession, page: Entry[]): Promise<Delivery> {
  if (page.length === 0) return { acceptedIds: [], errors: [] };
  return sendWithIsolation(page, {
    assertOwner: () => assertQueueOwner(QUEUE, auth),
    async send(entries) {
      const answer = await withTimeout(callAs(auth, 'attendanceDiagnosticsLog:bulkIngest', { entries }));
      return readAcceptedIds(asRecord(answer)?.acceptedDiagnosticIds, entries.map(idOf), MOST_ENTRIES);
    },
    whenInvalid: 'attendance_diagnostics_receipt_invalid',
    describe: (error) => failureText(error, QUEUE.whenSilent),
  });
}
