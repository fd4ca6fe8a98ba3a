/*
 * Gives a field action its identity: an operation id that carries the time, and a SHA-256 hash of
 * its content. The hash is taken over JSON with sorted keys, so equal content hashes alike
 * whatever order its keys were set in. Any change to that text, even to one key, breaks the match
 * with the backend.
 */
import { crypto } from '#platform/crypto';
import type { FieldEvidenceEnvelope, FieldSubject } from '@/database/mobileAgentV1';
import { attempt } from '@/utils/attempt';
import { isRecord, type PlainRecord } from '@/utils/plainData';
import { phoneTime } from '@/utils/time';
import { randomDigits } from './ids';

export interface FieldActionContent {
  actionType: string;
  subject: FieldSubject;
  payload?: PlainRecord;
  evidence?: FieldEvidenceEnvelope | null;
  occurredAt: number;
}

/**
 * When no UUID can be had, twenty random digits of base 36 take its place.
 */
export function createMobileFieldOperationId(time = phoneTime.now()): string {
  return `field:${time.toString(36)}:${attempt(() => crypto.randomUuid()) ?? randomDigits() + randomDigits()}`;
}

// Not `localeCompare`, which on the phone follows the phone's own language.
let dictionary: Intl.Collator | undefined;

/** The backend computes the same text. It orders keys as an English dictionary does, "requestedAt" before "requestId". */
function canonicalText(value: unknown): string {
  if (value === null || typeof value === 'string' || typeof value === 'boolean' || Number.isFinite(value)) {
    return JSON.stringify(value);
  }
  // `Array.from` also visits holes, as undefined, which then throws; `map` would skip them.
  if (Array.isArray(value)) return `[${Array.from(value, canonicalText).join(',')}]`;
  if (!isRecord(value)) throw new Error('field action hash input is invalid');
  dictionary ??= new Intl.Collator('en');
  const members = Object.keys(value)
    .filter((key) => value[key] !== undefined)
    .sort(dictionary.compare)
    .map((key) => `${JSON.stringify(key)}:${canonicalText(value[key])}`);
  return `{${members.join(',')}}`;
}

/**
 * Null and undefined values are left out, but an accuracy of 0 stays. Longitude goes only with a
 * latitude.
 */
function hashedEvidence(evidence: FieldEvidenceEnvelope): PlainRecord {
  const { accuracyM, archiveRef, capturedAt, latitude, locationState, longitude, mockState, provider } = evidence;
  return {
    accuracyM: accuracyM ?? undefined,
    archiveRef: archiveRef ?? undefined,
    capturedAt,
    locationState,
    mockState,
    provider: provider || undefined,
    ...(latitude !== undefined && latitude !== null && { latitude, longitude }),
  };
}

export async function computeMobileFieldActionPayloadHash(content: FieldActionContent): Promise<string> {
  const { actionType, subject, payload, evidence, occurredAt } = content;
  return crypto.sha256(
    canonicalText({
      version: 1,
      actionType,
      subject: { subjectType: subject.subjectType, subjectId: subject.subjectId, projectId: subject.projectId ?? null },
      payload,
      evidence: evidence ? hashedEvidence(evidence) : null,
      occurredAt,
    }),
  );
}
