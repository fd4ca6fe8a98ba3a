/*
 * Checks field evidence on its way into storage and again on its way out. Writing runs the ordered
 * rules and then serializes within a size limit; reading parses the text, checks the types and
 * puts the result through the same writing path. Absent evidence is null in both directions, which
 * keeps it distinct from evidence that is present but broken.
 */
import type { SqlValue } from '#platform/sqlite';
import { demand } from '@/utils/importValues';
import { isFilled, isRecord } from '@/utils/plainData';
import { isOneOf } from '../typeLists';
import type { FieldEvidenceEnvelope } from '../types';
import { isCount, isHex, isTimestamp, serializeBoundedObject } from './checks';
import { parseJsonObject } from './rows';

const MAX_EVIDENCE_CHARS = 32_768;
const LOCATION_STATES = ['exact', 'coarse', 'denied', 'unavailable', 'mocked', 'stale'];
const MOCK_STATES = ['mocked', 'not_mocked', 'unknown'];

/**
 * Zero, false and the empty string count as present, so a latitude of 0 is a real coordinate.
 */
const isAbsent = (value: unknown) => value === undefined || value === null;
const isAbsentOr = (type: 'number' | 'string', value: unknown) => isAbsent(value) || typeof value === type;

/**
 * Both bounds are included. NaN fails because its comparisons are false, and Infinity exceeds even
 * Number.MAX_VALUE; JSON would have turned either of them into null.
 */
const isAbsentOrWithin = (value: unknown, least: number, most: number) =>
  isAbsent(value) || (typeof value === 'number' && value >= least && value <= most);

/** The first rule that is broken names the failure. */
const RULES: [failure: string, holds: (evidence: FieldEvidenceEnvelope) => boolean][] = [
  ['field evidence capture time is invalid', ({ capturedAt }) => isTimestamp(capturedAt)],
  ['field location state is invalid', ({ locationState }) => isOneOf(LOCATION_STATES, locationState)],
  ['field mock state is invalid', ({ mockState }) => isOneOf(MOCK_STATES, mockState)],
  [
    'field evidence coordinate pair is incomplete',
    ({ latitude, longitude }) => isAbsent(latitude) === isAbsent(longitude),
  ],
  ['field evidence latitude is invalid', ({ latitude }) => isAbsentOrWithin(latitude, -90, 90)],
  ['field evidence longitude is invalid', ({ longitude }) => isAbsentOrWithin(longitude, -180, 180)],
  [
    'field evidence cannot claim coordinates when location is unavailable',
    ({ latitude, locationState }) => isAbsent(latitude) || !['denied', 'unavailable'].includes(locationState),
  ],
  [
    'field mocked location must remain marked mocked',
    ({ locationState, mockState }) => locationState !== 'mocked' || mockState === 'mocked',
  ],
  ['field evidence accuracy is invalid', ({ accuracyM }) => isAbsentOrWithin(accuracyM, 0, Number.MAX_VALUE)],
  // Written as it is, it would fail every later read of its action.
  ['field evidence provider is invalid', ({ provider }) => isAbsentOr('string', provider)],
  ['field evidence archive stream is invalid', ({ archiveRef: ref }) => isAbsent(ref) || isFilled(ref.streamId)],
  ['field evidence archive sequence is invalid', ({ archiveRef: ref }) => isAbsent(ref) || isCount(ref.sequence)],
  ['field evidence archive ordinal is invalid', ({ archiveRef: ref }) => isAbsent(ref) || isCount(ref.ordinal)],
  ['field evidence archive hash is invalid', ({ archiveRef: ref }) => isAbsent(ref) || isHex(ref.objectSha256, 64)],
];

export function serializeEvidence(evidence: FieldEvidenceEnvelope | null | undefined): string | null {
  if (isAbsent(evidence)) return null;
  // The order matters beyond the message. The rule for unavailable locations looks at the latitude
  // alone, which is enough because the pair rule has already passed: latitude 44.4 with longitude
  // null stops there.
  for (const [failure, holds] of RULES) demand(holds(evidence), failure);
  return serializeBoundedObject(evidence, 'field evidence', MAX_EVIDENCE_CHARS);
}

/** Unreadable evidence fails the read: the action must not go out as if it had none. */
export function parseStoredEvidence(text: SqlValue | undefined): FieldEvidenceEnvelope | null {
  if (isAbsent(text)) return null;
  const evidence = parseJsonObject(text);
  // The types come first, because the rules read members of the archive reference and expect them
  // to have their declared types.
  demand(isEvidenceEnvelope(evidence), 'stored field evidence is invalid');
  // Called for its checks, and the text is dropped. A stored latitude of 95 is a number and passes
  // the type check, but fails here.
  serializeEvidence(evidence);
  return evidence;
}

/**
 * Looks at types and at the two lists of states. Ranges, and the ways in which fields depend on
 * each other, are left to the rules.
 */
function isEvidenceEnvelope(value: unknown): value is FieldEvidenceEnvelope {
  return (
    isRecord(value) &&
    typeof value.capturedAt === 'number' &&
    isOneOf(LOCATION_STATES, value.locationState) &&
    isOneOf(MOCK_STATES, value.mockState) &&
    [value.latitude, value.longitude, value.accuracyM].every((figure) => isAbsentOr('number', figure)) &&
    isAbsentOr('string', value.provider) &&
    (isAbsent(value.archiveRef) || isArchiveRef(value.archiveRef))
  );
}

/**
 * A sequence of -1 or a hash of the wrong length passes here and is caught by the archive rules.
 */
function isArchiveRef(value: unknown): boolean {
  return (
    isRecord(value) &&
    [value.streamId, value.objectSha256].every((text) => typeof text === 'string') &&
    [value.sequence, value.ordinal].every((figure) => typeof figure === 'number')
  );
}
