/*
 * Defines the two forms of the local-recovery record and checks untrusted input against them: a
 * challenge that arrives as a value, and a control record that is stored as text. Both parsers
 * hand the value to `obeys` with a table that has one rule for each member; for a control record,
 * its `state` picks the table. Any defect gives the same error, so a caller cannot tell which rule
 * was broken.
 */
import { attempt } from '@/utils/attempt';
import { isRecord } from '@/utils/plainData';
import { OFFLINE_V2_SCHEMA_VERSION } from '../schema';
import { isDatabaseEpoch } from './databaseEpoch';

/** Ties the ledger file to the native side's view of one worker. */
export interface LocalRecoveryBinding {
  version: 1;
  /** Fixed for the life of the record. */
  lineageId: string;
  generation: number;
  nativeDatabaseEpoch: string;
  companyId: string;
  workerId: string;
  sessionGeneration: number;
  nativeContextRevision: number;
  ledgerEpoch: string;
  ledgerFileIdentity: string;
  schemaVersion: typeof OFFLINE_V2_SCHEMA_VERSION;
}

export interface LocalRecoveryChallenge extends LocalRecoveryBinding {
  challenge: string;
  expectedPriorRecordHash: string;
}

const INVALIDATION_REASONS = [
  'startup',
  'restore',
  'quarantine',
  'client_destroy',
  'logout',
  'owner_change',
  'check_failed',
] as const;

export type LocalRecoveryInvalidationReason = (typeof INVALIDATION_REASONS)[number];

/**
 * A ready record carries the nonce and a held one the reason; neither may carry both.
 */
export type LocalRecoveryControl = LocalRecoveryBinding &
  ({ state: 'ready'; proofNonce: string } | { state: 'held'; reason: LocalRecoveryInvalidationReason });

/**
 * `-?` makes every rule mandatory, so a field added to an interface does not compile until it has
 * a rule here.
 */
type Rules<Fields> = { [Name in keyof Fields]-?: (value: unknown) => boolean };

export const MOST_RECORD_BYTES = 8192;
const MOST_TEXT_BYTES = 512;

export function localRecoveryInvalid(): Error {
  return new Error('native_local_recovery_invalid');
}

function matches(pattern: RegExp): (value: unknown) => boolean {
  return (value) => typeof value === 'string' && pattern.test(value);
}

function wholeFrom(lowest: number): (value: unknown) => boolean {
  return (value) => Number.isSafeInteger(value) && (value as number) >= lowest;
}

/**
 * The two ranges of control characters, 0x00 to 0x1f and 0x7f to 0x9f: a line feed (0x0a) is
 * refused, "é" (0xe9) is not.
 */
function isControlUnit(unit: number): boolean {
  return unit <= 0x1f || (unit >= 0x7f && unit <= 0x9f);
}

function isPlainText(value: unknown): boolean {
  // The limit counts UTF-8 bytes, not characters: 256 times "é" just fits.
  if (typeof value !== 'string' || value === '' || !isWithinBytes(value, MOST_TEXT_BYTES)) return false;
  return !Array.from(value).some((character) => isControlUnit(character.charCodeAt(0)));
}

/** A half of a surrogate pair has no length in UTF-8. */
function isWithinBytes(text: string, most: number): boolean {
  // With the `u` flag a proper pair is read as one character, so only a lone half matches. The
  // encoder would replace such a half, and the bytes counted would not be those of the text.
  return !/[\ud800-\udfff]/u.test(text) && new TextEncoder().encode(text).length <= most;
}

const HEX_32 = matches(/^[0-9a-f]{32}$/);

const BINDING: Rules<LocalRecoveryBinding> = {
  version: (value) => value === 1,
  lineageId: HEX_32,
  generation: wholeFrom(1),
  nativeDatabaseEpoch: matches(/^[0-9a-f]{8}(-[0-9a-f]{4}){3}-[0-9a-f]{12}$/i),
  companyId: isPlainText,
  workerId: isPlainText,
  sessionGeneration: wholeFrom(0),
  nativeContextRevision: wholeFrom(1),
  ledgerEpoch: isDatabaseEpoch,
  ledgerFileIdentity: isPlainText,
  // A record written under an earlier schema no longer parses once the app's version has moved on.
  schemaVersion: (value) => value === OFFLINE_V2_SCHEMA_VERSION,
};

const CHALLENGE: Rules<LocalRecoveryChallenge> = {
  ...BINDING,
  challenge: HEX_32,
  expectedPriorRecordHash: matches(/^sha256:[0-9a-f]{64}$/),
};

/**
 * `state` needs no real test here because it has already chosen the table; it is listed so that
 * the count of members comes out right.
 */
const CONTROL_BY_STATE: Record<string, Record<string, (value: unknown) => boolean>> = {
  ready: { ...BINDING, state: () => true, proofNonce: HEX_32 },
  held: { ...BINDING, state: () => true, reason: isInvalidationReason },
};

export function isInvalidationReason(value: unknown): value is LocalRecoveryInvalidationReason {
  return INVALIDATION_REASONS.some((reason) => reason === value);
}

/** Every member stands there and is sound, and there is no other. */
function obeys(value: unknown, rules: Record<string, (value: unknown) => boolean>): boolean {
  if (!isRecord(value)) return false;
  const names = Object.keys(rules);
  // Equal counts together with every expected name present rule out an extra member. A member that
  // is present but undefined is left to its rule.
  return (
    Object.keys(value).length === names.length && names.every((name) => name in value && rules[name]?.(value[name]))
  );
}

export function parseLocalRecoveryChallenge(value: unknown): LocalRecoveryChallenge {
  if (!obeys(value, CHALLENGE)) throw localRecoveryInvalid();
  return value as LocalRecoveryChallenge;
}

export function parseLocalRecoveryControl(text: string): LocalRecoveryControl {
  // The size is checked before parsing, so an oversized text never reaches `JSON.parse`.
  const isBounded = typeof text === 'string' && isWithinBytes(text, MOST_RECORD_BYTES);
  const value = isBounded ? attempt((): unknown => JSON.parse(text)) : undefined;
  // Text that does not parse, or a `state` such as 'open', finds no table and is refused like any
  // other defect.
  const rules = isRecord(value) && typeof value.state === 'string' ? CONTROL_BY_STATE[value.state] : undefined;
  if (!rules || !obeys(value, rules)) throw localRecoveryInvalid();
  return value as unknown as LocalRecoveryControl;
}
