import { isSecretField, REDACTED, redactedCopy } from '@/config/redaction';
import { useAuthStore } from '@/store/authStore';
import { isRecord } from '@/utils/plainData';
import { isWorkerField, parseJsonText, readDiagnosticsOwner, workerIdsIn } from '../truth/owner';
import { workersSeenHere } from '../truth/phoneHolder';

const COORDINATE_FIELD = /(?:latitude|longitude)$|^(?:lat|lng|lon)$|_(?:lat|lng|lon)$/i;
const COORDINATE_SUFFIX = /[a-z](?:Lat|Lng|Lon)$/;
/** A position in a text, such as "44.43251,26.10254" or a fingerprint. The seconds of an ISO time are none. */
const FINE_NUMBER = /(?<![\d.]|T\d\d:\d\d:)-?\d{1,3}\.\d{3,}(?!\.?\d)/g;
const SECRET_FIELD = /(?:token|secret|password|credential)$/i;
const SECRET_KEY = /token|secret|password|credential|session/i;
/** Stored under these names is what belongs to one worker, whose id follows. */
const KEY_OF_WORKER = /^(@(?:ssm_checkin_alerts(?:_ttl)?|ssm_training_status|worker_baseline|lunch_breaks)_)(.+)$/;

const isCoordinateField = (name: string) => COORDINATE_FIELD.test(name) || COORDINATE_SUFFIX.test(name);
const coarse = (degrees: number) => Math.round(degrees * 100) / 100;

export function maskWorkerId(id: string): string {
  return id.length > 4 ? `${id[0]}***${id.slice(-2)}` : '***';
}

/** Keys carry their owner: everything after a name that is not a plain number. */
function maskStorageKey(key: string): string {
  if (SECRET_KEY.test(key)) return REDACTED;
  const [name = '', ...scope] = key.split(':');
  const parts = scope.map((part) => (/^(?:\d*|@.*)$/.test(part) ? part : maskWorkerId(part)));
  return [name.replace(KEY_OF_WORKER, (_key, base, id) => base + maskWorkerId(id)), ...parts].join(':');
}

/** As errors repeat a refused record. Shorter words could be anything. */
const NAMED_IN_TEXT = /worker_?id["'\\]*\s*[:=]\s*["'\\]*(?!undefined)([\w-]{9,})/gi;

/** Every worker id that the data names, also within texts. */
function findWorkerIds(data: unknown, ids = new Set<string>()): Set<string> {
  if (typeof data === 'string') {
    const parsed = parseJsonText(data);
    if (parsed) findWorkerIds(parsed, ids);
    else for (const [, id] of data.matchAll(NAMED_IN_TEXT)) ids.add(id!);
  } else if (Array.isArray(data)) {
    for (const entry of data) findWorkerIds(entry, ids);
  } else if (isRecord(data)) {
    for (const [name, field] of Object.entries(data)) {
      for (const id of workerIdsIn(name, field)) ids.add(id);
      findWorkerIds(field, ids);
    }
  }
  return ids;
}

const escaped = (text: string) => text.replace(/[.*+?^${}()|[\]\\]/g, '\\$&');

/** Matches each id as a whole word when it is short, and anywhere when it is long enough to be nothing else. */
function matcherOf(ids: readonly string[]): RegExp | null {
  const forms = [...new Set(ids.flatMap((id) => [id, encodeURIComponent(id)]))].sort((a, b) => b.length - a.length);
  const patterns = forms.map((id) => (id.length > 8 ? escaped(id) : `(?<![\\w-])${escaped(id)}(?![\\w-])`));
  return patterns.length > 0 ? new RegExp(patterns.join('|'), 'g') : null;
}

/**
 * A copy of plain data that may leave the phone: no whole worker id, no position finer than a kilometre, no secret,
 * wherever in a member, a text or JSON within a text they stand.
 */
export function sanitizeDiagnostics<T>(data: T): T {
  const plain: unknown = JSON.parse(JSON.stringify(data ?? null));
  const workerIds = matcherOf([...findWorkerIds(plain), ...readDiagnosticsOwner().ids, ...workersSeenHere()]);
  const { sessionToken } = useAuthStore.getState();

  const cleanText = (text: string): string => {
    const parsed = parseJsonText(text);
    if (parsed) return JSON.stringify(clean(parsed));
    const withoutToken = sessionToken ? text.replaceAll(sessionToken, REDACTED) : text;
    const masked = workerIds ? withoutToken.replace(workerIds, maskWorkerId) : withoutToken;
    return masked.replace(FINE_NUMBER, (degrees) => String(coarse(Number(degrees))));
  };
  const cleanField = (name: string, field: unknown): unknown => {
    if (typeof field === 'string' && isWorkerField(name)) return maskWorkerId(field);
    if (typeof field === 'number' && isCoordinateField(name)) return coarse(field);
    return clean(field);
  };
  const clean = (value: unknown): unknown => {
    if (typeof value === 'string') return cleanText(value);
    // A list of bare numbers can be a position or the outline of a site.
    if (Array.isArray(value)) return value.map((entry) => (typeof entry === 'number' ? coarse(entry) : clean(entry)));
    if (!isRecord(value)) return value;
    return Object.fromEntries(Object.entries(value).map(([name, field]) => [cleanText(name), cleanField(name, field)]));
  };

  const isSecret = (name: string) => isSecretField(name) || SECRET_FIELD.test(name);
  return redactedCopy(clean(plain), (name, field) => typeof field === 'string' && isSecret(name)) as T;
}

export function sanitizeBundle<Bundle extends { storageSnapshot: { keys: string[] } }>(bundle: Bundle): Bundle {
  const { storageSnapshot } = bundle;
  const keys = Array.isArray(storageSnapshot?.keys) ? storageSnapshot.keys.map(maskStorageKey) : storageSnapshot?.keys;
  return sanitizeDiagnostics({ ...bundle, storageSnapshot: { ...storageSnapshot, keys } });
}
