/*
 * Shows what has been received of a worker's evidence and controls how it is handled. Reports are
 * put together from chunks, records, the live position and a settings row, each found by worker
 * id. The settings steer two things, a privacy hold and a delay of verification, while archived
 * points are read from storage for verified chunks only.
 */
import { openArchiveObject } from '../rules/archiveObject';
import type { EvidenceKind } from '../rules/evidence';
import type { Tables } from '../schema';
import type { Reader, Writer } from '../store';
import type { ControlParts } from './parts';

interface OfWorker {
  workerId: string;
}

/**
 * The filter keeps the store's order, on which the order of the chunks in the report rests.
 */
const chunksOf = (db: Reader, workerId: string) => db.all('archiveChunks', (chunk) => chunk.workerId === workerId);
const recordsOf = (db: Reader, workerId: string) => db.all('evidenceRecords', (record) => record.workerId === workerId);

function change(db: Writer, workerId: string, settings: Tables['evidenceSettings']): void {
  // The worker's id is also the row's id, so there is one row per worker. New settings are spread
  // over the old ones: changing the delay leaves the privacy hold as it was. Spreading a missing
  // row adds nothing, so the first call works too.
  db.insert('evidenceSettings', { ...db.get('evidenceSettings', workerId), ...settings }, workerId);
}

export function evidenceControls({ store, storage, now }: ControlParts) {
  return {
    /** What the office has of one worker's evidence; chunks in the order in which they were announced. */
    readEvidence: ({ workerId }: OfWorker) =>
      store.read((db) => {
        const received: Partial<Record<EvidenceKind, number>> = {};
        // Counts by kind: three records of one kind give 3, and a kind without records is absent
        // rather than 0.
        for (const { kind } of recordsOf(db, workerId)) received[kind] = (received[kind] ?? 0) + 1;
        // A worker without a settings row, or with only one of the two settings, reads as false
        // for what is missing.
        const { isPrivacyHeld = false, delaysVerification = false } = db.get('evidenceSettings', workerId) ?? {};
        return {
          chunks: chunksOf(db, workerId).map(({ manifest, status }) => ({ ...manifest, status })),
          livePosition: db.get('livePositions', workerId),
          received,
          isPrivacyHeld,
          delaysVerification,
        };
      }).value,
    listEvidenceRecords: ({ workerId, kind }: OfWorker & { kind: EvidenceKind }) =>
      store
        .read((db) => recordsOf(db, workerId))
        .value.filter((record) => record.kind === kind)
        .map(({ body }) => body),
    /** The points of the worker's verified chunks. */
    listArchivedPoints: ({ workerId }: OfWorker) =>
      store
        .read((db) => chunksOf(db, workerId))
        .value.filter(({ status }) => status === 'verified')
        .flatMap(({ _id }) => openArchiveObject(storage.read(_id)!.bytes).points),

    /** When the delay ends, what waited is verified. */
    delayArchiveVerification: ({ workerId, isDelayed }: OfWorker & { isDelayed: boolean }) =>
      store.transact((db) => {
        change(db, workerId, { delaysVerification: isDelayed });
        // Starting a delay loops over an empty list, so chunks already stored keep their status.
        // Ending it visits all the worker's chunks, but only pending ones become verified.
        for (const { _id, status } of isDelayed ? [] : chunksOf(db, workerId)) {
          if (status === 'pending_verification')
            db.patch('archiveChunks', _id, { status: 'verified', verifiedAt: now() });
        }
      }),
    /** The worker's phone is given another stream at its next pass. */
    startNewArchiveStream: ({ workerId }: OfWorker) =>
      store.transact((db) => {
        // The old streams stay stored and merely stop being current. No new one is created here.
        for (const { _id } of db.all('archiveStreams', (stream) => stream.workerId === workerId)) {
          db.patch('archiveStreams', _id, { isCurrent: false });
        }
      }),
    holdSensorData: ({ workerId, isHeld }: OfWorker & { isHeld: boolean }) =>
      store.transact((db) => change(db, workerId, { isPrivacyHeld: isHeld })),
  };
}
