/*
 * Maps any thrown value to one of a fixed set of codes, and each code to its retry flag, severity
 * and Romanian text for the user. A message that begins with a catalogue code is taken at its
 * word; otherwise ordered patterns decide. Whatever fits nothing becomes UNKNOWN_ERROR, so both
 * lookups always have an answer.
 */
import { toText } from '@/utils/plainData';

export type ReliabilityErrorCode =
  | 'GPS_TIMEOUT'
  | 'GPS_PERMISSION_REVOKED'
  | 'GEOFENCE_OVERLAP'
  | 'SYNC_SESSION_EXPIRED'
  | 'SYNC_CONFLICT'
  | 'NETWORK_OFFLINE'
  | 'MUTATION_TIMEOUT'
  | 'STORAGE_READONLY_MODE'
  | 'UNKNOWN_ERROR';

/**
 * The code is repeated inside the descriptor so that it can be passed on without its key.
 */
export interface ReliabilityErrorDescriptor {
  code: ReliabilityErrorCode;
  retryable: boolean;
  severity: 'info' | 'warning' | 'critical';
  userMessage: string;
}

/**
 * The Record type demands an entry for each code, so a new code does not compile until it has a
 * descriptor. Entry and key must name the same code. The two entries that are not retryable both
 * ask the user to act: to restore a permission or to sign in again.
 */
export const RELIABILITY_ERROR_CATALOG: Readonly<Record<ReliabilityErrorCode, Readonly<ReliabilityErrorDescriptor>>> = {
  GPS_TIMEOUT: {
    code: 'GPS_TIMEOUT',
    retryable: true,
    severity: 'warning',
    userMessage: 'GPS-ul nu răspunde acum. Reîncercăm automat.',
  },
  GPS_PERMISSION_REVOKED: {
    code: 'GPS_PERMISSION_REVOKED',
    retryable: false,
    severity: 'critical',
    userMessage: 'Accesul la locație a fost oprit. Activează-l din setări pentru Orvanta — sau pontează manual.',
  },
  GEOFENCE_OVERLAP: {
    code: 'GEOFENCE_OVERLAP',
    retryable: true,
    severity: 'warning',
    userMessage: 'Ești aproape de mai multe locații. Verificăm care e cea bună.',
  },
  SYNC_SESSION_EXPIRED: {
    code: 'SYNC_SESSION_EXPIRED',
    retryable: false,
    severity: 'critical',
    userMessage: 'Te-ai delogat. Conectează-te din nou ca să-ți trimitem pontajul.',
  },
  SYNC_CONFLICT: {
    code: 'SYNC_CONFLICT',
    retryable: true,
    severity: 'warning',
    userMessage: 'Am găsit o nepotrivire la pontaj. O rezolvăm automat.',
  },
  NETWORK_OFFLINE: {
    code: 'NETWORK_OFFLINE',
    retryable: true,
    severity: 'info',
    userMessage: 'Fără internet. Pontajul tău e salvat pe telefon și se trimite singur când revii online.',
  },
  MUTATION_TIMEOUT: {
    code: 'MUTATION_TIMEOUT',
    retryable: true,
    severity: 'warning',
    userMessage: 'Conexiunea e lentă acum. Reîncercăm automat.',
  },
  STORAGE_READONLY_MODE: {
    code: 'STORAGE_READONLY_MODE',
    retryable: true,
    severity: 'critical',
    userMessage: 'Telefonul are o problemă de memorie. Pontajul tău e în siguranță și continuăm.',
  },
  UNKNOWN_ERROR: {
    code: 'UNKNOWN_ERROR',
    retryable: true,
    severity: 'warning',
    userMessage: 'Ceva n-a mers. Reîncercăm automat.',
  },
};

/**
 * Asks for an own property, since a plain lookup would also find inherited names such as
 * 'toString'.
 */
function isCatalogueCode(code: unknown): code is ReliabilityErrorCode {
  return typeof code === 'string' && Object.hasOwn(RELIABILITY_ERROR_CATALOG, code);
}

/**
 * Null, undefined and unknown codes get the descriptor of UNKNOWN_ERROR, so callers need no check
 * for a missing one.
 */
export function getErrorDescriptor(code: string | null | undefined): Readonly<ReliabilityErrorDescriptor> {
  return RELIABILITY_ERROR_CATALOG[isCatalogueCode(code) ? code : 'UNKNOWN_ERROR'];
}

/** The first rule whose every pattern is found gives the code, so the particular cases stand before the general ones. */
const MESSAGE_RULES: readonly [code: ReliabilityErrorCode, ...patterns: RegExp[]][] = [
  ['GPS_TIMEOUT', /gps[_\-\s]?timeout/i],
  ['GPS_PERMISSION_REVOKED', /gps|location|geofence/i, /permission|revok|denied|not granted|forbidden/i],
  ['GEOFENCE_OVERLAP', /overlap|ambiguous geofence|multiple geofence/i],
  ['SYNC_SESSION_EXPIRED', /session expired|invalid session|unauthorized|http[_\-\s]?401/i],
  ['SYNC_CONFLICT', /sync conflict|version conflict|\bconflict\b/i],
  ['NETWORK_OFFLINE', /\boffline\b|no internet|network offline|connection lost/i],
  ['MUTATION_TIMEOUT', /mutation timeout|request timeout|timed out|\btimeout\b/i],
  ['STORAGE_READONLY_MODE', /read-only|readonly|storage read only|sqlite/i],
];

/** The catalogue code of any thrown value, by the words of its message. */
export function inferReliabilityErrorCode(error: unknown): ReliabilityErrorCode {
  // Falsy values such as null, 0 or false become the empty text here, which no rule matches.
  const message = toText((error instanceof Error ? error.message : error) || '');
  // The application's own errors begin with their code.
  const ownCode = /^[A-Z_]+\b/.exec(message)?.[0];
  // 'SYNC_CONFLICT: missing id' stops here. 'SQLITE_FULL: disk is full' also begins with capitals,
  // but that word is not in the catalogue, so the patterns go on to find 'sqlite'.
  if (isCatalogueCode(ownCode)) return ownCode;
  // All patterns of a rule must match: 'Permission denied' lacks a location word and stays
  // unknown, while 'Location permission denied' fits both. The patterns carry no global flag, so
  // test keeps no position between calls; adding one would make results depend on earlier
  // messages.
  return MESSAGE_RULES.find(([, ...patterns]) => patterns.every((each) => each.test(message)))?.[0] ?? 'UNKNOWN_ERROR';
}
