/*
 * Checks the removal of secrets from single texts, from JSON text nested in JSON text, and from
 * whole records. The expected values also fix what must survive, since logs have to stay readable
 * and parseable.
 */
import { redactSecretsDeep, redactSecretsInString } from './redaction';

// Near misses stand beside the hits: 'mytoken' and 'reinvite' merely end in a known word and stay.
// The unquoted number after 'otp' stays too, because the patterns for fields look for a quoted
// value.
test.each([
  ['kestrane://login?token=abc&lang=ro', 'kestrane://login?token=[REDACTED]&lang=ro'],
  ['{"url":"HTTPS://f.ro/a.jpg?sig=a\\u0026e=1","n":1}', '{"url":"HTTPS://f.ro/a.jpg?[REDACTED]","n":1}'],
  [
    'GET https://f.ro/a.jpg?sig=a%20b&e=1 and http://f.ro/b?c',
    'GET https://f.ro/a.jpg?[REDACTED] and http://f.ro/b?[REDACTED]',
  ],
  ['https://f.ro/a.jpg - gone? yes', 'https://f.ro/a.jpg - gone? yes'],
  ['(session_token=abc; mytoken=kept', '(session_token=[REDACTED] mytoken=kept'],
  ['kestrane://invite/abc?x=1', 'kestrane://invite/[REDACTED]?x=1'],
  ['https://orvanta.ro/Magic-Link/abc#top', 'https://orvanta.ro/Magic-Link/[REDACTED]#top'],
  ['invite/abc', 'invite/[REDACTED]'],
  ['reinvite/abc', 'reinvite/abc'],
  ['{"password":"pa\\"ss","name":"Ion"}', '{"password":"[REDACTED]","name":"Ion"}'],
  ['{"password" : ""}', '{"password" : "[REDACTED]"}'],
  ['{"accessToken":"abc","otp":123}', '{"accessToken":"[REDACTED]","otp":123}'],
  ['Object: {sessionToken: "abc", mytoken: "kept"}', 'Object: {sessionToken: "[REDACTED]", mytoken: "kept"}'],
  ['{"message":"Object: {otp: \\"abc\\", n: 1}"}', '{"message":"Object: {otp: \\"[REDACTED]\\", n: 1}"}'],
  ['{"id_token":"cut of', '{"id_token":"[REDACTED]'],
  ['Authorization: Bearer ab.c-d_e~f+g/h=, next', 'Authorization: Bearer [REDACTED], next'],
  ['nothing secret', 'nothing secret'],
  ['', ''],
])('%s', (text, redacted) => {
  expect(redactSecretsInString(text)).toBe(redacted);
});

// The inner quotes are escaped twice here. A pattern that took a closing quote or left half an
// escape behind would make one of the two parses throw.
test('JSON text within JSON text stays well-formed', () => {
  const body = JSON.stringify({ sessionToken: 'a"b\\c', note: 'kept "so"' });
  const redacted = JSON.parse(redactSecretsInString(JSON.stringify({ body, status: 401 })));
  expect(redacted.status).toBe(401);
  expect(JSON.parse(redacted.body)).toEqual({ sessionToken: '[REDACTED]', note: 'kept "so"' });
});

// A field is replaced by its name only when it holds text, so the number under 'token' stays and
// the record under 'secret' is copied with its contents.
test('records lose their secret texts and nothing else, and the input stays as it was', () => {
  const input = {
    sessionToken: 'abc',
    'Refresh-Token': 'abc',
    token: 7,
    secret: { inner: 'kept' },
    list: ['Bearer abc', null, undefined, true],
    at: new Date(0),
  };
  // Cloned beforehand, as a changed input would still equal itself.
  const before = structuredClone(input);
  expect(redactSecretsDeep(input)).toEqual({
    ...input,
    sessionToken: '[REDACTED]',
    'Refresh-Token': '[REDACTED]',
    list: ['Bearer [REDACTED]', null, undefined, true],
  });
  expect(input).toEqual(before);
});

// Only records that enclose the current one count as a cycle. The shared record has been left
// again before its second appearance, whereas the parent is still being copied when it meets
// itself.
test('a cycle ends, while a record that merely appears twice is copied twice', () => {
  const shared = { note: 'x' };
  const parent: Record<string, unknown> = { first: shared, second: [shared] };
  parent.self = parent;
  expect(redactSecretsDeep(parent)).toEqual({ first: shared, second: [shared], self: '[Circular]' });
});
