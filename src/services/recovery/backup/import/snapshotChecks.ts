/*
 * Checks a snapshot against its manifest and for contradictions within itself, and throws at the
 * first failure without repairing anything. The manifest is computed anew from the snapshot and
 * has to give the same text. After that each time entry is tested for whether its state, departure
 * and interruption fields fit together. This second test also runs without a manifest, because
 * importOfflineV2Snapshot calls it for itself.
 */
import { OFFLINE_V2_SCHEMA_VERSION } from '@/database/offlineV2/schema';
import { finiteOrNull, type PlainRecord, recordsOf, trimmedOrNull } from '@/utils/plainData';
import { demand, importInteger, isAbsent, isPositive } from '../../formats';
import { buildRecoveryManifest } from '../manifest';
import type { LocalBackupPayload, OfflineV2Snapshot } from '../payload';

/** From this schema on, every entry says whether it is active, closed or interrupted. */
const FIRST_OPERATIONAL_SCHEMA = 26;
const STOP_TEXTS = ['interruptionReason', 'interruptionOperationId', 'interruptionIdempotencyKey'];
const STOP_FIELDS = ['interruptedAt', ...STOP_TEXTS];
const OPERATIONAL_FIELDS = ['operationalState', ...STOP_FIELDS, 'localRevision'];
const STATES: unknown[] = ['active', 'closed', 'interrupted'];

/** Files of older versions have no manifest, and go on unverified. */
export async function assertRecoveryManifest({ recoveryManifest, offlineV2, createdAt }: LocalBackupPayload) {
  if (!recoveryManifest || !offlineV2) return;
  const version = recoveryManifest.offlineV2SchemaVersion;
  // The version is checked before it is used, since it goes into the rebuilt manifest and decides
  // how strict the next check is. A schema newer than this app's own is refused.
  demand(isPositive(version) && version <= OFFLINE_V2_SCHEMA_VERSION, 'Unsupported recovery manifest schema version.');
  // Rebuilt with the file's own version and time, or a backup from an older schema would never
  // match. As texts are compared, the order of members counts as well.
  demand(
    JSON.stringify(await buildRecoveryManifest(offlineV2, createdAt, version)) === JSON.stringify(recoveryManifest),
    'Recovery manifest integrity mismatch; refusing to mutate the active attendance ledger.',
  );
  assertSnapshotOperationalTruth(offlineV2, version >= FIRST_OPERATIONAL_SCHEMA);
}

/** No departure is made up, and no interruption has lost what identifies it. */
export function assertSnapshotOperationalTruth(snapshot: OfflineV2Snapshot, requireFields: boolean): void {
  const stops = recordsOf(snapshot.outbox).filter(({ eventType }) => eventType === 'session_interrupted');
  const stopped = new Set(stops.map(({ entryId }) => entryId));
  for (const entry of recordsOf(snapshot.timeEntries)) {
    const { operationalState: state, localRevision, checkOutTs } = entry;
    // A field has to be there but may be null: the demand is that the backup speaks of it, not
    // that it has a value.
    demand(
      !requireFields || OPERATIONAL_FIELDS.every((field) => field in entry),
      'Recovery operational fields missing; this backup cannot distinguish active and interrupted visits.',
    );
    demand(isAbsent(state) || STATES.includes(state), 'Invalid recovery operational state.');
    demand(isAbsent(localRevision) || importInteger(localRevision), 'Invalid recovery interruption revision.');
    // One filled field is enough to demand the whole set, so an active entry with nothing but an
    // interruptionReason is refused.
    const wasStopped = state === 'interrupted' || STOP_FIELDS.some((field) => !isAbsent(entry[field]));
    demand(
      !wasStopped || isWholeInterruption(entry),
      'Invalid recovery interruption; refusing fabricated departure or lost stop identity.',
    );
    // Without a departure the state must not be closed, and with one it must not be active. An
    // entry without any state passes either way.
    demand(state !== (isAbsent(checkOutTs) ? 'closed' : 'active'), 'Invalid recovery operational departure.');
    demand(
      !isAbsent(state) || !stopped.has(entry.entryId),
      'Recovery interruption state missing for a captured stop operation.',
    );
  }
}

/**
 * An interrupted visit must have neither departure nor hours, while one closed after its
 * interruption may have both, and keeps its stop fields. An entry whose checkInTs is undefined
 * fails, because a comparison with NaN is false.
 */
function isWholeInterruption(entry: PlainRecord): boolean {
  const { operationalState: state, checkOutTs, hoursWorked } = entry;
  const interruptedAt = finiteOrNull(entry.interruptedAt);
  return (
    interruptedAt !== null &&
    interruptedAt >= Number(entry.checkInTs) &&
    STOP_TEXTS.every((field) => trimmedOrNull(entry[field])) &&
    isPositive(entry.localRevision) &&
    (state === 'closed' || (state === 'interrupted' && isAbsent(checkOutTs) && isAbsent(hoursWorked)))
  );
}
