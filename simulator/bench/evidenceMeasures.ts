/*
 * Measures what archived and waiting GPS points cost the phone: an idle sync pass beside 50,000
 * archived points against one beside none, and the time for each point when a backlog of 20,000 is
 * archived against one of 2,000. Both run inside `withEverythingAuthorised`, which swaps the
 * retention clock and the attendance mode of shared modules and puts them back afterwards.
 * `openLedgerWithPoints` makes a ledger, and `drain` puts it in place, lets a new upload service
 * work on it and adds points and time to a running `Cost`. The upload is answered on the spot, so
 * no network time enters the figures.
 */
import type { SqliteConnection } from '#platform/sqlite';
import { offlineV2Store } from '@/database/offlineV2';
import { attendanceCoreModule } from '@/services/attendanceCore/module';
import { replaceAttendanceCorePartners } from '@/services/attendanceCore/partners';
import { pontajModeService } from '@/services/attendanceMode/pontajModeService';
import { type GpsArchiveRemote, gpsArchiveRemoteAs } from '@/services/evidence/gpsArchive/remote';
import { GpsArchiveUploadService } from '@/services/evidence/gpsArchive/uploadService';
import { type CapturedSession, captureCompleteSession } from '@/store/signedIn';
import { RAW_RETENTION_MS } from '@/utils/rawRetention';
import { SIGNED_IN } from './application';
import { type Comparison, compare, type Measure, timeOf } from './compare';
import { addPoints, HOUR, openLedgerWith } from './ledger';
import { passOn, putInPlace } from './syncMeasures';

/**
 * At this distance 50,000 points cover about 5.8 days and 20,000 about 2.3, which has to stay
 * within the authorised span.
 */
const POINT_EVERY_MS = 10_000;
const { companyId, workerId, projectId } = SIGNED_IN;

/** As the backend does it, but at once: none of its time hides the phone's. The stream is the worker's real one. */
const remoteAs = (session: CapturedSession): GpsArchiveRemote => ({
  ...gpsArchiveRemoteAs(session),
  // These two stand after the spread and so replace the real methods of the same name; whatever
  // else the remote has is kept.
  beginUpload: async () => ({ uploadId: 'upload' }),
  commitUpload: async () => ({ status: 'verified' }),
});

/** A phone that knows the time, of a worker whose every hour of the last month was authorised. */
export async function withEverythingAuthorised<T>(work: () => Promise<T>): Promise<T> {
  // The end lies an hour ahead because the policy is made once, before the work: it has to cover
  // the present moment for as long as the measures run.
  const [startTsUtc, endTsUtc] = [Date.now() - RAW_RETENTION_MS, Date.now() + HOUR];
  const privacyPolicy = {
    ...{ version: 1, purpose: 'attendance_only', companyId, workerId, revision: 'bench' },
    ...{ issuedAt: startTsUtc, validUntil: endTsUtc },
    intervals: [{ id: 'always', projectId, startTsUtc, endTsUtc, source: 'published_schedule' }],
  };
  const { getRawRetentionClock } = attendanceCoreModule;
  // The original is taken out before it is replaced, otherwise this function would call itself.
  // Only the trusted time is overridden, and it is read anew at each call.
  const retentionClock = () => ({ ...getRawRetentionClock(), trustedNowUtc: Date.now() });
  Object.assign(attendanceCoreModule, { getRawRetentionClock: retentionClock });
  replaceAttendanceCorePartners({ pontajModeService: { getConfig: () => ({ privacyPolicy }) } as never });
  try {
    return await work();
  } finally {
    // Both modules are shared by the whole process, so they are restored even when the work
    // throws; later measures would otherwise run under this policy.
    Object.assign(attendanceCoreModule, { getRawRetentionClock });
    replaceAttendanceCorePartners({ pontajModeService });
  }
}

async function openLedgerWithPoints(points: number): Promise<SqliteConnection> {
  const ledger = await openLedgerWith(0);
  // The newest point is an hour and ten seconds old, whatever the number: 2,000 points begin
  // 20,000 seconds before that hour.
  const firstAt = Date.now() - HOUR - points * POINT_EVERY_MS;
  await addPoints(ledger, SIGNED_IN, { count: points, everyMs: POINT_EVERY_MS, firstAt });
  return ledger;
}

/**
 * A running total which `drain` changes in place; the callers read it to see when a backlog is
 * finished.
 */
interface Cost {
  points: number;
  ms: number;
}

/** One drain, added to what the earlier ones cost. */
async function drain(ledger: SqliteConnection, cost: Cost): Promise<void> {
  // The store is one shared object, so the ledger is put in place before each drain: in
  // `compareBacklogs` two ledgers take turns.
  putInPlace(ledger);
  const upload = async () => ({ ok: true, status: 200 });
  const auth = captureCompleteSession()!;
  const service = new GpsArchiveUploadService({ store: offlineV2Store, remote: remoteAs(auth), upload });
  cost.ms += await timeOf(async () => {
    const { verifiedPoints, error } = await service.drain({ ...auth, localSessionId: 'bench' });
    // The callers loop until enough points are verified. A drain that archives none would keep
    // them looping for ever, so it ends the measure with the reason.
    if (verifiedPoints === 0) throw new Error(`Nothing could be archived: ${error}`);
    cost.points += verifiedPoints;
  });
}

async function compareIdlePasses(): Promise<Comparison> {
  const [full, empty] = [await openLedgerWithPoints(50_000), await openLedgerWith(0)];
  const archived = { points: 0, ms: 0 };
  // The archiving is only the preparation here: the time it adds up is not used.
  while (archived.points < 50_000) await drain(full, archived);
  const times = await compare(passOn(full), passOn(empty), 100);
  await Promise.all([full.close(), empty.close()]);
  return times;
}

/** Each drain of the long backlog is followed by a short one, so that whatever else the machine does meets both. */
async function compareBacklogs(): Promise<Comparison> {
  const long = { points: 0, ms: 0 };
  const short = { points: 0, ms: 0 };
  const backlog = await openLedgerWithPoints(20_000);
  while (long.points < 20_000) {
    await drain(backlog, long);
    // A new ledger each time, as the one before has already been drained. Opening and filling it
    // lies outside the timed part.
    const other = await openLedgerWithPoints(2000);
    await drain(other, short);
    await other.close();
  }
  await backlog.close();
  // All the time over all the points, so larger drains weigh more: 4,000 ms for 20,000 points is
  // 0.2 ms each.
  return { measured: long.ms / long.points, reference: short.ms / short.points };
}

export function measureEvidence(): Promise<Measure[]> {
  // The two awaits in the list run one after the other, so neither comparison disturbs the other.
  return withEverythingAuthorised(async () => [
    {
      name: 'A sync pass with nothing to send beside 50,000 archived points',
      referenceName: 'beside none',
      ...(await compareIdlePasses()),
      unit: 'ms',
      goal: 1.5,
    },
    {
      name: 'Archiving one of 20,000 waiting points',
      referenceName: 'one of 2,000',
      ...(await compareBacklogs()),
      unit: 'ms',
      goal: 1.5,
    },
  ]);
}
