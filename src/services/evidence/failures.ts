import {
  extractSampleRejectVerdict,
  isTerminalSampleReject,
  type SampleRejectVerdict,
} from '@/services/attendanceCore/payloads/sampleRejectVerdict';
import { SessionLeft } from '@/services/foundation/callFailure';
import { EvidencePassStopped } from '@/services/offlineSync/errors';
import type { OfflineSyncService } from '@/services/offlineSync/offlineSyncService';
import { safeMessageOf } from '@/services/offlineSync/reporting';
import type { SidecarResult } from '@/services/offlineSync/sidecars';
import { errorText } from '@/utils/errorText';
import { isRecord, type PlainRecord } from '@/utils/plainData';
import { asRecord, parseRecord } from './values';

export const SENSOR_PRIVACY_HOLD = 'sensor_privacy_hold';
export const RAW_RETENTION_HOLD = 'raw_retention_hold';
/** Its word "temporarily" makes the rows wait instead of being given up. */
export const RAW_EVIDENCE_UNAVAILABLE = `Raw evidence upload temporarily unavailable: ${RAW_RETENTION_HOLD}`;

/** A failure's message without secrets. */
export function failureText(error: unknown, whenSilent: string): string {
  if (error instanceof SessionLeft) return 'Session token no longer available';
  const message = isRecord(error) ? error.message : undefined;
  return typeof message === 'string' && message !== '' ? safeMessageOf(message) : whenSilent;
}

/** Why the outcome of an upload could not be noted on the phone. */
export function localAckFailure(error: unknown): string {
  return error instanceof EvidencePassStopped ? error.reason : `evidence_local_ack_failed:${safeMessageOf(error)}`;
}

export function passResult(synced: number, error?: string | null): SidecarResult {
  return error ? { synced, error } : { synced };
}

/** Makes a pass that never rejects. */
export function evidencePass<Args extends unknown[]>(
  whenSilent: string,
  run: (...args: Args) => Promise<SidecarResult>,
): (...args: Args) => Promise<SidecarResult> {
  return (...args) => run(...args).catch((error) => passResult(0, failureText(error, whenSilent)));
}

function dataOf(error: unknown): PlainRecord | undefined {
  const data = isRecord(error) ? error.data : undefined;
  return asRecord(data) ?? parseRecord(data);
}

export function isSensorPrivacyHold(error: unknown): boolean {
  return dataOf(error)?.code === SENSOR_PRIVACY_HOLD || /\bsensor_privacy_hold\b/.test(errorText(error));
}

/** Only such a hold is about single rows, so that the others of the batch may go without them. */
export function isTypedSensorPrivacyHold(error: unknown): boolean {
  const data = dataOf(error);
  return data?.code === SENSOR_PRIVACY_HOLD && data.recoverable === true;
}

/** The backend's refusal of these rows for good, or null. A dead session says nothing against the rows. */
export function findFinalRefusal(error: unknown): SampleRejectVerdict | null {
  const verdict = extractSampleRejectVerdict(error);
  return isTerminalSampleReject(verdict) && verdict.code !== 'invalid_session' ? verdict : null;
}

export function noteStrandedBatch(
  engine: OfflineSyncService,
  channel: string,
  { code, sessionCode }: SampleRejectVerdict,
  batchSize: number,
): Promise<void> {
  return engine.captureAuthTransition('sample_batch_stranded', { channel, code, sessionCode, batchSize });
}
