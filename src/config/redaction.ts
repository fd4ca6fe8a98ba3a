/** What stands in the place of a removed secret or personal value. */
export const REDACTED = '[REDACTED]';
const CIRCULAR = '[Circular]';

const SECRET_NAMES = [
  'token',
  'access_token',
  'refresh_token',
  'id_token',
  'session_token',
  'auth_token',
  'secret',
  'password',
  'pwd',
  'jwt',
  'api_key',
  'otp',
];

const secretName = SECRET_NAMES.map((name) => name.replace('_', '[_-]?')).join('|');

/** The crash client notes the query of a request in a field of its own. */
const SECRET_FIELD = new RegExp(`^(?:${secretName}|http\\.query|query_string)$`, 'i');

/** The backend's errors repeat a record without quotes around its names. */
const nameWithin = (quote: string) =>
  `(?:${quote}(?:${secretName})${quote}|(?<![\\w".-])(?:${secretName}))\\s*:\\s*${quote}`;

/**
 * In this order. The marker replaces what stands after the first group and before the second.
 * A quoted value may miss its end, because long texts are cut before they get here.
 */
const SECRETS_IN_TEXT = [
  // Whoever has a signed address has the file, and each storage names its signature differently.
  /(\bhttps?:\/\/[^\s"'<>\\?]+\?)(?:[^\s"'<>\\]|\\u[\da-f]{4})+()/gi,
  // Invite and magic links sign a worker in with the part of the path that follows.
  /((?:^|\/)(?:invite|magic-link|magiclink|magic)\/)[^/?#\s"'\\]+()/gi,
  new RegExp(`((?:^|[?&#;\\s"'(])(?:${secretName})=)[^&#\\s"'\\\\]+()`, 'gi'),
  new RegExp(`(${nameWithin('"')})(?:[^"\\\\]|\\\\[^]?)*("?)`, 'gi'),
  // The same field where the JSON text is itself a value in JSON text.
  new RegExp(`(${nameWithin('\\\\"')})(?:[^"\\\\]|\\\\\\\\(?:\\\\["\\\\]|[^"\\\\]))*((?:\\\\")?)`, 'gi'),
  /(bearer\s+)[\w.~+/=-]+()/gi,
];

/** What each of them needs: most texts have none of it. */
const MAY_HOLD_SECRET = /[=/"]|bearer\s/i;

export function redactSecretsInString<T>(value: T): T;
export function redactSecretsInString(value: unknown): unknown {
  if (typeof value !== 'string' || !MAY_HOLD_SECRET.test(value)) return value;
  return SECRETS_IN_TEXT.reduce((text, secret) => text.replace(secret, `$1${REDACTED}$2`), value);
}

export function isSecretField(name: string): boolean {
  return SECRET_FIELD.test(name);
}

/** A copy of plain data with every text redacted, and the marker in place of each field that `isHidden` names. */
export function redactedCopy(value: unknown, isHidden: (name: string, value: unknown) => boolean): unknown {
  const enclosing: object[] = [];
  const copyFields = (current: object) => {
    const copied: Record<string, unknown> = { ...current };
    for (const name of Object.keys(copied)) {
      const field = copied[name];
      const next = isHidden(name, field) ? REDACTED : copy(field);
      if (next !== field) copied[name] = next;
    }
    return copied;
  };
  const copy = (current: unknown): unknown => {
    // Such a number would keep the copy from being written as JSON.
    if (typeof current === 'bigint') return String(current);
    if (typeof current !== 'object' || current === null || current instanceof Date)
      return redactSecretsInString(current);
    if (enclosing.includes(current)) return CIRCULAR;
    enclosing.push(current);
    const copied = Array.isArray(current) ? current.map(copy) : copyFields(current);
    enclosing.pop();
    return copied;
  };
  return copy(value);
}

export function redactSecretsDeep<T>(value: T): T {
  return redactedCopy(value, (name, field) => typeof field === 'string' && isSecretField(name)) as T;
}
