/*
 * Checks the error log both in memory and as it ends up in the simulated phone's key-value store.
 * Captures return before anything is written, so the tests poll the stored text with `untilStored`
 * instead of reading it once. The stored log is removed before each test, and storage faults,
 * services made by `start` and mocks are cleared after it. Services a test constructs itself are
 * not in `running`.
 */
import { phone } from '@simulator/testing/phone';
import { until } from '@simulator/testing/until';
import { keyValue } from '#platform/keyValue';
import { type ErrorLogEntry, ErrorReportingService } from '.';

const LOG = '@error_log';
const running: ErrorReportingService[] = [];

async function start(): Promise<ErrorReportingService> {
  const service = new ErrorReportingService();
  running.push(service);
  await service.initialize();
  return service;
}

const messages = (entries: ErrorLogEntry[]) => entries.map(({ message }) => message);
/**
 * A missing key reads as an empty list, so polling can begin before the first write.
 */
const storedMessages = async () => messages(JSON.parse((await keyValue.getItem(LOG)) ?? '[]'));
const untilStored = (...expected: string[]) => until(async () => expect(await storedMessages()).toEqual(expected));

beforeEach(() => keyValue.removeItem(LOG));

afterEach(() => {
  phone.storage.setFaults([]);
  // `splice(0)` empties the shared list while handing out its services, so the next test does not
  // destroy them again.
  for (const service of running.splice(0)) service.destroy();
  jest.restoreAllMocks();
});

test('the log survives a restart, newest first, also when something fails before it is read', async () => {
  (await start()).captureWarning('first');
  await untilStored('first');
  const service = new ErrorReportingService();
  // Captured before `initialize`, so this entry is only in memory; loading must then put the
  // stored 'first' behind it and not replace it.
  service.captureException(new Error('early'));
  await service.initialize();
  service.captureMessage('late');
  expect(messages(service.getErrorLog())).toEqual(['late', 'early', 'first']);
  expect(service.getErrorCount()).toEqual({ total: 3, errors: 1, warnings: 1, info: 1 });
  await untilStored('late', 'early', 'first');
  service.destroy();
});

test('the log keeps its newest hundred', async () => {
  const service = await start();
  // The texts all differ, so the repeat limit lets them through; with 101 entries 'message 1'
  // falls off the end.
  for (let index = 1; index <= 101; index += 1) service.captureMessage(`message ${index}`);
  await until(async () => {
    const stored = await storedMessages();
    expect([stored.length, stored[0], stored.at(-1)]).toEqual([100, 'message 101', 'message 2']);
  });
});

// Three kinds of damage: text that is no JSON, JSON that is no list, and a list whose items are no
// records.
test.each(['{broken', '{"a":1}', '[null,5]'])('a stored text %s counts as an empty log', async (text) => {
  await keyValue.setItem(LOG, text);
  const service = await start();
  service.captureMessage('new');
  await untilStored('new');
});

test('a log that cannot be read for a while is not written over', async () => {
  (await start()).captureMessage('kept');
  await untilStored('kept');
  phone.storage.setFaults([{ store: 'keyValue', operation: 'read', effect: 'fail' }]);
  const service = await start();
  service.captureMessage('during');
  // Long enough for it to be written, if it were.
  await new Promise((done) => setTimeout(done, 20));
  phone.storage.setFaults([]);
  expect(await storedMessages()).toEqual(['kept']);
  // This capture reads the store again, now with success, so the entry noted during the fault is
  // written together with the old one.
  service.captureMessage('after');
  await untilStored('after', 'during', 'kept');
});

test('a message repeats five times a minute, counted from its first', () => {
  const now = jest.spyOn(Date, 'now').mockReturnValue(1_800_000_000_000);
  const service = new ErrorReportingService();
  // Makes texts of 281 characters that differ only at position 140, outside the first and last
  // hundred, so they count as the same message.
  const long = (middle: string) => 'a'.repeat(140) + middle + 'b'.repeat(140);
  const ids = [1, 2, 3, 4, 5, 6].map((index) => service.captureMessage(long(`${index}`)));
  expect(ids.map(Boolean)).toEqual([true, true, true, true, true, false]);
  // Eight random bytes give one or two base-36 digits each, cut at eleven, hence 8 to 11
  // characters after the 13-digit time.
  expect(ids[0]).toMatch(/^err_\d{13}_[0-9a-z]{8,11}$/);
  // Exactly 60,000 ms after the first message the window still holds; one millisecond later it is
  // over.
  now.mockReturnValue(1_800_000_060_000);
  expect(service.captureWarning(long('7'))).toBe('');
  now.mockReturnValue(1_800_000_060_001);
  expect(service.captureWarning(long('8'))).not.toBe('');
  // Five accepted at first and one after the window; the two refused ones left no entry.
  expect(service.getErrorLog()).toHaveLength(6);
});

test('a context tells neither who the worker is nor where, and never keeps the log from being written', async () => {
  const service = await start();
  const context: Record<string, unknown> = {
    worker_id: 'w1',
    Phone_Number: 40700,
    rawLocation: { latitude: 44 },
    user: { email: 'a@b.ro', password: 'x', otp: 123456, companyId: 'c1' },
    note: 'see https://x.ro/?token=abc&tab=2',
    size: 5n,
  };
  // A reference to itself and the bigint in `size` would each make `JSON.stringify` throw, so the
  // copy has to replace both.
  context.self = context;
  service.captureException(new Error('with context'), context);
  service.captureMessage('with text', 'no record');
  await untilStored('with text', 'with context');
  const [withText, withContext] = JSON.parse((await keyValue.getItem(LOG))!) as ErrorLogEntry[];
  expect(withText).not.toHaveProperty('context');
  expect(withContext!.context).toEqual({
    worker_id: '[REDACTED]',
    Phone_Number: '[REDACTED]',
    rawLocation: '[REDACTED]',
    user: { email: '[REDACTED]', password: '[REDACTED]', otp: '[REDACTED]', companyId: 'c1' },
    note: 'see https://x.ro/?[REDACTED]',
    size: '5',
    self: '[Circular]',
  });
});
