import { phone } from '@simulator/testing/phone';
import { clock } from '#platform/clock';
import { offlineV2SqliteClient, offlineV2Store } from '@/database/offlineV2';
import { runOfflineV2Retention } from '@/database/offlineV2/retention';
import { submitNativeAuthorityCheckIn, submitNativeAuthorityCheckOut } from '@/services/attendanceCore/authoritySubmit';
import { attendanceCoreModule } from '@/services/attendanceCore/module';
import { OfflineSyncService } from '@/services/offlineSync/offlineSyncService';
import { anchorServerTime } from '@/services/offlineSync/serverTimeAnchor';
import { COMPANY, HOUR, recordVisit, SITE } from '@/services/offlineSync/testing/visits';
import { copyEverything, exportedRows, type Session, signIn } from '@/services/recovery/testing/onPhone';
import { toRomaniaDateKey } from '@/utils/romaniaDay';
import { serverTimeOffsetService } from '@/utils/time/serverTimeOffsetService';

/** The application records it, or the native core does while the application is closed. */
export interface OldVisit {
  by: 'application' | 'core';
  hoursAgo: number;
  /** Absent while the worker is still there. */
  hours?: number;
  /**
   * After so many hours the application ended it by itself, of which the core knows nothing: it notices the end above, or
   * cuts the shift.
   */
  endedByHandAfter?: number;
  /** The worker had come by the kiosk. Without an end the core cuts the shift. */
  kioskEntryId?: string;
  /** So many hours after that the core noticed him, or one. */
  noticedAfter?: number;
  /** The office ended it after so many hours, which the ledger heard before the core's own departure. */
  endedByOfficeAfter?: number;
  /** By so many hours the phone's clock was ahead when the core noticed the arrival. It was set right then. */
  clockAheadBy?: number;
  /** The ledger heard of the core's arrival while the worker was there. Without an end the core cuts the shift. */
  isArrivalTaken?: boolean;
  /**
   * What happens right after it; otherwise nothing does. "take" only brings the core's records into the ledger. "retire"
   * also sends them, and then the ledger drops all that was sent so far, as it does after a month. "copy" has all copied
   * that was recorded so far.
   */
  next?: 'take' | 'send' | 'retire' | 'copy';
  /** More that the application's operations say. */
  details?: Record<string, unknown>;
}

/** Breaks the ledger's rows of one visit before they are copied. `$entry` and `$session` stand for its ids. */
export interface Damage {
  /** Its place among the visits. */
  visit: number;
  statement: string;
}

/** Lives through these visits, oldest first, has everything copied and answers the ledger's rows as they were copied. */
export async function live(session: Session, visits: OldVisit[], damages: Damage[] = []) {
  signIn(session);
  const engine = new OfflineSyncService();
  for (const visit of visits) {
    phone.network.disconnect();
    await (visit.by === 'core' ? recordByCore(session, visit) : recordByApplication(session, visit));
    await afterwards(engine, visit);
  }
  await damageLedger(damages);
  await goBack(0);
  phone.network.connect();
  await copyEverything();
  return exportedRows(session.workerId);
}

/** To a time at which the phone's clock is right. */
async function goBack(hours: number): Promise<void> {
  phone.time.setWallError(-Math.round(hours * HOUR));
  serverTimeOffsetService.setServerTime(clock.now());
  await anchorServerTime();
}

async function recordByApplication({ workerId }: Session, { hoursAgo, hours, details }: OldVisit): Promise<void> {
  const checkIn = Date.now() - hoursAgo * HOUR;
  await goBack(hoursAgo - (hours ?? 0));
  const checkOut = hours === undefined ? null : checkIn + Math.round(hours * HOUR);
  await recordVisit({ workerId, checkIn, checkOut }, details);
}

async function endByHand(workerId: string, hoursLater: number): Promise<void> {
  const engine = new OfflineSyncService();
  await engine.materializeAttendanceCoreOutboxToLocal();
  const visit = await offlineV2Store.getOpenEntryForWorker(COMPANY, workerId);
  await engine.updateLocalTimeEntry(visit!.entryId, visit!.checkInTs + Math.round(hoursLater * HOUR));
}

async function endAsTheOfficeDid(hours: number): Promise<void> {
  await new OfflineSyncService().materializeAttendanceCoreOutboxToLocal();
  const db = await offlineV2SqliteClient.getDb();
  await db.exec(`
    UPDATE time_entries_v2 SET check_out_ts = check_in_ts + ${hours * HOUR}, hours_worked = ${hours}, operational_state = 'closed'
      WHERE check_out_ts IS NULL;
    UPDATE sessions SET check_out_ts = check_in_ts + ${hours * HOUR}, status = 'closed_local' WHERE check_out_ts IS NULL`);
}

async function cutShift(): Promise<void> {
  for (const maxShiftDurationMs of [1, 16 * HOUR]) await attendanceCoreModule.configure({ maxShiftDurationMs }, []);
}

async function recordByCore({ workerId }: Session, visit: OldVisit): Promise<void> {
  const { hoursAgo, hours, endedByHandAfter, kioskEntryId: serverEntryId, endedByOfficeAfter, clockAheadBy } = visit;
  const command = {
    workerId,
    companyId: COMPANY,
    projectId: SITE,
    projectName: 'Titan',
    sessionGeneration: 1,
    reasonCode: 'manual',
    manualUserAction: true,
  };
  await goBack(hoursAgo);
  if (serverEntryId) {
    const checkInTs = clock.now() - Math.round((visit.noticedAfter ?? 1) * HOUR);
    const dateKey = toRomaniaDateKey(checkInTs);
    await offlineV2Store.mirrorServerCheckIn({ ...command, serverEntryId, checkInTs, dateKey });
  }
  if (clockAheadBy) phone.time.setWallError(Math.round((clockAheadBy - hoursAgo) * HOUR));
  const answers = [await submitNativeAuthorityCheckIn(command)];
  if (clockAheadBy) await goBack(hoursAgo);
  if (visit.isArrivalTaken) await new OfflineSyncService().materializeAttendanceCoreOutboxToLocal();
  if (endedByHandAfter !== undefined) {
    await endByHand(workerId, endedByHandAfter);
  }
  if (endedByOfficeAfter !== undefined) await endAsTheOfficeDid(endedByOfficeAfter);
  if (hours === undefined && (serverEntryId || endedByHandAfter !== undefined || visit.isArrivalTaken))
    await cutShift();
  if (hours !== undefined) {
    await goBack(hoursAgo - hours);
    answers.push(await submitNativeAuthorityCheckOut(command));
  }
  const refused = answers.find(({ accepted }) => !accepted);
  if (refused) throw new Error(`The core refused a command: ${JSON.stringify(refused)}`);
}

async function afterwards(engine: OfflineSyncService, { next }: OldVisit): Promise<void> {
  if (!next) return;
  while ((await engine.materializeAttendanceCoreOutboxToLocal()).pushed > 0);
  if (next === 'take') return;
  phone.network.connect();
  if (next === 'copy') {
    await goBack(0);
    return copyEverything();
  }
  for (let sent = 1; sent > 0; ) {
    const { pushed, errors } = await engine.pushOfflineV2Outbox({ forceReplay: true });
    // The office may still have to decide on it.
    const failures = errors.filter((error) => !error.includes('needs_review'));
    if (failures.length > 0) throw new Error(`The old phone could not send: ${failures.join(', ')}`);
    sent = pushed;
  }
  if (next === 'retire') await runOfflineV2Retention(await offlineV2SqliteClient.getDb(), clock.now() + 31 * 24 * HOUR);
}

async function damageLedger(damages: Damage[]): Promise<void> {
  const db = await offlineV2SqliteClient.getDb();
  const visits = await db.all<{ entry_id: string; session_id: string }>(
    'SELECT entry_id, session_id FROM time_entries_v2 ORDER BY check_in_ts',
  );
  for (const { visit, statement } of damages) {
    const { entry_id: entry, session_id: session } = visits[visit]!;
    await db.exec(statement.replaceAll('$entry', `'${entry}'`).replaceAll('$session', `'${session}'`));
  }
}
