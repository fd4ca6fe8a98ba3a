import { attendanceCoreModule } from '@/services/attendanceCore/module';
import { type RawRetentionClock, type RawRetentionEnvelope, rawRetentionState } from '@/utils/rawRetention';

/** Asked afresh each time: a trusted time may appear, and a reboot may take a witness away. */
export function getRawRetentionClock(): RawRetentionClock {
  return attendanceCoreModule.getRawRetentionClock();
}

export function canReadRawEvidence(row: Partial<RawRetentionEnvelope>): boolean {
  const state = rawRetentionState(row, getRawRetentionClock());
  return state === 'legacy' || state === 'valid';
}

export function isRawEvidenceExpired(row: Partial<RawRetentionEnvelope>): boolean {
  return rawRetentionState(row, getRawRetentionClock()) === 'expired';
}

/** The backend takes only what was captured at a time it can trust; rows from before envelopes go as they are. */
export function canUploadRawEvidence(row: Partial<RawRetentionEnvelope>): boolean {
  if (!canReadRawEvidence(row)) return false;
  const isOlderThanEnvelopes = row.rawRetentionVersion === undefined || row.rawRetentionVersion === null;
  return (
    isOlderThanEnvelopes ||
    (row.rawCaptureTimeTrust === 'trusted_server_anchor' && isPositiveWholeNumber(row.rawCapturedAtUtc))
  );
}

export function isPositiveWholeNumber(value: unknown): value is number {
  return Number.isSafeInteger(value) && (value as number) > 0;
}
