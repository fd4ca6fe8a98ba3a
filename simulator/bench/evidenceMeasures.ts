import type { SqliteConnection } from '#platform/sqlite';
import { offlineV2Store } from '@/database/offlineV2';
import { attendanceCoreModule } from '@/services/attendanceCore/module';
import { registerAttendanceCorePartners } from '@/services/attendanceCore/partners';
import { pontajModeService } from '@/services/attendanceMode/pontajModeService';
import { type GpsArchiveRemote, gpsArchiveRemote } from '@/services/evidence/gpsArchive/remote';
import { GpsArchiveUploadService } from '@/services/evidence/gpsArchive/uploadService';
import { captureDiagnosticsAuth } from '@/services/evidence/ownerScope';
import { RAW_RETENTION_MS } from '@/utils/rawRetention';
import { SIGNED_IN } from './application';
import { compare, type Measure, timeOf } from './compare';
import { HOUR, openLedgerWith } from './ledger';
import { passOn, putInPlace } from './syncMeasures';

const POINT_EVERY_MS = 10_000;
const { companyId, workerId, projectId } = SIGNED_IN;

/** As the backend does it, but at once: none of its time hides the phone's. The stream is the worker's real one. */
const remote: GpsArchiveRemote = {
  ...gpsArchiveRemote,
  beginUpload: async () => ({ uploadId: 'upload' }),
  commitUpload: async () => ({ status: 'verified' }),
};

/** A phone that knows the time, of a worker whose every hour of the last month was authorised. */
async function withEverythingAuthorised<T>(work: () => Promise<T>): Promise<T> {
  const [startTsUtc, endTsUtc] = [Date.now() - RAW_RETENTION_MS, Date.now() + HOUR];
  const privacyPolicy = {
    ...{ version: 1, purpose: 'attendance_only', companyId, workerId, revision: 'bench' },
    ...{ issuedAt: startTsUtc, validUntil: endTsUtc },
    intervals: [{ id: 'always', projectId, startTsUtc, endTsUtc, source: 'published_schedule' }],
  };
  const { getRawRetentionClock } = attendanceCoreModule;
  const retentionClock = () => ({ ...getRawRetentionClock(), trustedNowUtc: Date.now() });
  Object.assign(attendanceCoreModule, { getRawRetentionClock: retentionClock });
  registerAttendanceCorePartners({ pontajModeService: { getConfig: () => ({ privacyPolicy }) } as never });
  try {
    return await work();
  } finally {
    Object.assign(attendanceCoreModule, { getRawRetentionClock });
    registerAttendanceCorePartners({ pontajModeService });
  }
}

/** A ledger whose points have all gone to the archive, and what each cost on its way. */
async function archive(points: number): Promise<{ ledger: SqliteConnection; msAPoint: number }> {
  const ledger = await openLedgerWith(0);
  await ledger.run(
    `INSERT INTO location_activity_samples_v2 (sample_key, sample_id, company_id, worker_id, project_id, timestamp,
        latitude, longitude, accuracy, synced_activity, created_at, updated_at, raw_retention_version,
        raw_capture_time_trust, raw_captured_at_utc, raw_expires_at_utc)
      WITH RECURSIVE point (n, at) AS (SELECT 1, ? UNION ALL SELECT n + 1, at + ${POINT_EVERY_MS} FROM point WHERE n < ?)
      SELECT 'key_' || n, 'sample_' || n, ?, ?, ?, at, 44.4 + n % 97 / 1e5, 26.1, 8, 1, at, at, 1,
        'trusted_server_anchor', at, at + ${RAW_RETENTION_MS} FROM point`,
    [Date.now() - HOUR - points * POINT_EVERY_MS, points, companyId, workerId, projectId],
  );
  putInPlace(ledger);
  const upload = async () => ({ ok: true, status: 200 });
  const service = new GpsArchiveUploadService({ store: offlineV2Store, remote, upload });
  const ms = await timeOf(async () => {
    for (let sent = 0; sent < points; ) {
      const { verifiedPoints, error } = await service.drain({ ...captureDiagnosticsAuth()!, localSessionId: 'bench' });
      if (verifiedPoints === 0) throw new Error(`Nothing could be archived: ${error}`);
      sent += verifiedPoints;
    }
  });
  return { ledger, msAPoint: ms / points };
}

export function measureEvidence(): Promise<Measure[]> {
  return withEverythingAuthorised(async () => {
    const full = await archive(50_000);
    const [short, long] = [await archive(2000), await archive(20_000)];
    const empty = await openLedgerWith(0);
    const idle = await compare(passOn(full.ledger), passOn(empty), 100);
    await Promise.all([full.ledger, short.ledger, long.ledger, empty].map((ledger) => ledger.close()));
    return [
      {
        name: 'A sync pass with nothing to send beside 50,000 archived points',
        referenceName: 'beside none',
        ...idle,
        unit: 'ms',
        goal: 1.5,
      },
      {
        name: 'Archiving one of 20,000 waiting points',
        referenceName: 'one of 2,000',
        measured: long.msAPoint,
        reference: short.msAPoint,
        unit: 'ms',
        goal: 1.5,
      },
    ];
  });
}
