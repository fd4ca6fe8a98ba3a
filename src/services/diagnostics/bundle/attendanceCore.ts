/*
 * Turns the native attendance core's own report into one section of the diagnostic bundle. Without
 * a native core the constant empty section is returned. Otherwise pending intent diagnostics are
 * flushed, the export is read and passed through the holder filters, and each part is reduced to a
 * plain record, a short list or a count.
 */
import { attendanceCoreModule, isAttendanceCoreNativeAvailable } from '@/services/attendanceCore/module';
import { finiteOrNull, isRecord, type PlainRecord, recordsOf } from '@/utils/plainData';
import { withoutForeignRecords } from '../truth/owner';
import { type PhoneHolder, recordsOfHolder } from '../truth/phoneHolder';

const SHOWN_ENTRIES = 50;

/**
 * Makes a shallow copy; whatever is not a record becomes null.
 */
const recordOrNull = (value: unknown): PlainRecord | null => (isRecord(value) ? { ...value } : null);

export interface AttendanceCoreSection {
  available: boolean;
  configuredMode: string | null;
  configuredNativeAuthorityEnabled: boolean | null;
  siteCount: number;
  pendingAttendanceOutboxDepth: number;
  runtimeMetadata: PlainRecord | null;
  configSnapshot: PlainRecord | null;
  health: PlainRecord | null;
  projection: PlainRecord | null;
  diagnosticsContext: PlainRecord | null;
  appIntentDiagnostics: PlainRecord[];
  recentDiagnostics: PlainRecord[];
}

export const WITHOUT_CORE: AttendanceCoreSection = {
  available: false,
  configuredMode: null,
  configuredNativeAuthorityEnabled: null,
  siteCount: 0,
  pendingAttendanceOutboxDepth: 0,
  runtimeMetadata: null,
  configSnapshot: null,
  health: null,
  projection: null,
  diagnosticsContext: null,
  appIntentDiagnostics: [],
  recentDiagnostics: [],
};

export async function collectAttendanceCore(holder: PhoneHolder): Promise<AttendanceCoreSection> {
  if (!isAttendanceCoreNativeAvailable()) return WITHOUT_CORE;
  // Goes before the export, so that what it flushes can still appear there. A failure does not
  // prevent the export.
  await attendanceCoreModule.flushAppIntentDiagnostics().catch(() => undefined);
  // Not caught here, unlike its neighbours: without an export there is no section, and the caller
  // decides on the substitute.
  const exported = await attendanceCoreModule.exportDiagnostics();
  const runtimeMetadata = await attendanceCoreModule.getRuntimeMetadata().catch(() => null);
  // An entry without a usable createdAt is given infinity as its time, later than any real one.
  // The cut to 50 comes last, so entries removed before it use up no places.
  const entriesOf = (entries: unknown) =>
    recordsOfHolder(
      recordsOf(entries),
      holder,
      (entry) => finiteOrNull(entry.createdAt) ?? Number.POSITIVE_INFINITY,
    ).slice(0, SHOWN_ENTRIES);
  const own = withoutForeignRecords(exported, holder);
  // Both counts read the unfiltered export, while the contents come from the filtered copy.
  return {
    available: true,
    configuredMode: 'native',
    configuredNativeAuthorityEnabled: true,
    siteCount: finiteOrNull(exported.siteCount) ?? 0,
    pendingAttendanceOutboxDepth: recordsOf(exported.pendingAttendanceOutbox).length,
    runtimeMetadata: recordOrNull(runtimeMetadata),
    configSnapshot: recordOrNull(own.configSnapshot),
    health: recordOrNull(own.health),
    projection: recordOrNull(own.projection),
    diagnosticsContext: recordOrNull(own.diagnosticsContext),
    appIntentDiagnostics: entriesOf(own.appIntentDiagnostics),
    recentDiagnostics: entriesOf(own.recentDiagnostics),
  };
}
