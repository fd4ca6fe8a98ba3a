/*
 * Checks that generated ids carry the cleaned type and pass the validator, even with an odd clock
 * or failing randomness, and that a valid id is kept while anything else is replaced.
 */
import { crypto } from '#platform/crypto';
import { ensureOperationId, generateOperationId, isValidOperationId } from './operationId';

afterEach(() => {
  jest.useRealTimers();
  jest.restoreAllMocks();
});

/**
 * Demands the 8-character tail of generated ids, where the validator takes 6 to 12.
 */
const typeOf = (id: string) => /^op_(.+)_\d{13}_[a-z0-9]{8}$/.exec(id)?.[1];

// Undefined triggers the default parameter while null and an empty string become "generic". The
// last type has 25 characters and loses its final one.
test.each([
  [undefined, 'sync_push'],
  ['', 'generic'],
  [null, 'generic'],
  ['QR-check 2', 'qr_check__'],
  ['pauză', 'pauz_'],
  ['attendance_runtime_health', 'attendance_runtime_healt'],
])('an id for %p names the type %p', (type, expected) => {
  const id = generateOperationId(type);
  expect(typeOf(id)).toBe(expected);
  expect(isValidOperationId(id)).toBe(true);
});

// The first two times have fewer than 13 digits, so they pass only when padded.
test.each([0, 999_999_999_999, 1_718_000_000_000])('an id made at %i, without secure randomness, is valid', (now) => {
  jest.useFakeTimers({ now });
  jest.spyOn(crypto, 'randomBytes').mockImplementation(() => {
    throw new Error('no entropy');
  });
  // Zero in base 36 has no digits after the point, which leaves the tail to the padding.
  jest.spyOn(crypto, 'random').mockReturnValue(0);
  expect(isValidOperationId(generateOperationId('checkin'))).toBe(true);
});

test.each([
  ['op_checkin_1718000000000_abc123', true],
  ['op_checkin_1718000000000_abc123abc123', true],
  [`op_${'a'.repeat(30)}_1718000000000_abc12345`, true],
  ['op_checkin_1718000000000_abc12', false],
  ['op_checkin_1718000000000_abc123abc1234', false],
  ['op_checkin_171800000000_abc12345', false],
  ['op_Checkin_1718000000000_abc12345', false],
  ['op_checkin_1718000000000_ABC12345', false],
  ['op_checkin_1718000000000_abc12345\n', false],
  [' op_checkin_1718000000000_abc12345', false],
  [1718000000000, false],
  [null, false],
])('%p as an id: %p', (value, valid) => {
  expect(isValidOperationId(value)).toBe(valid);
  const ensured = ensureOperationId(value, 'checkout');
  expect(ensured === value).toBe(valid);
  // The replacement takes the type passed by the caller, not one read from the rejected id.
  if (!valid) expect(typeOf(ensured)).toBe('checkout');
});
