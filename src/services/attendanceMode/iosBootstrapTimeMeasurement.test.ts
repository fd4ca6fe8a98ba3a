/*
 * Drives the measurement from the address to the reported result against a mocked native bridge.
 * `measure` asks for a handle, `response` builds a server answer that fits the mocked challenge
 * and owner, and `results` collects what the listener hears. The mocks and `results` are shared
 * and set afresh before each test, and fake timers let a test use up the request budget without
 * waiting.
 */
import { type BackendTimeMeasurementResult, createIosBootstrapTimeMeasurement } from './iosBootstrapTimeMeasurement';

const URL_OF_BOOTSTRAP = 'https://firma.example/api/mobile/bootstrap';
/**
 * Sixteen hex digits twice make the 32 lowercase ones that a challenge must have.
 */
const CHALLENGE = '0123456789abcdef'.repeat(2);
const owner = { companyId: 'c1', workerId: 'ana', sessionGeneration: 3 };

let results: BackendTimeMeasurementResult[];
const native = {
  beginBackendTimeMeasurement: jest.fn(),
  completeBackendTimeMeasurement: jest.fn(),
  cancelBackendTimeMeasurement: jest.fn(async () => undefined),
};
const begun = { version: 1, challenge: CHALLENGE, providerArmed: false };
const committed = {
  version: 1,
  calibrationCommitted: true,
  providerArmed: false,
  absoluteUtcAccuracyCertified: false,
  measurementID: 'm1',
  backendReference: 'b1',
  measurementSpanMs: 80,
  expiresAfterMs: 1000,
  backendTimeLowerAtReceiptMs: 100,
  backendTimeUpperAtReceiptMs: 180,
};

beforeEach(() => {
  jest.useFakeTimers();
  results = [];
  native.beginBackendTimeMeasurement.mockReset().mockResolvedValue(begun);
  native.completeBackendTimeMeasurement.mockReset().mockResolvedValue(committed);
  native.cancelBackendTimeMeasurement.mockClear();
});
afterEach(() => jest.useRealTimers());

const measure = (url = URL_OF_BOOTSTRAP, isIos = true) =>
  createIosBootstrapTimeMeasurement({
    requestBudgetMs: 4000,
    isIos: () => isIos,
    session: { ...owner, isCurrent: () => true },
    bridge: () => native,
    onResult: (result) => results.push(result),
  })(url);

/**
 * The values agree with one another as the check demands: the expiry 900 stands in both places and
 * lies after the execution time 100. `measured` overrides single fields of the measurement to
 * break that agreement.
 */
const response = (url: string, measured: object = {}) => ({
  status: 200,
  url,
  body: {
    success: true,
    config: {},
    bootstrap: { status: 'ok', session: { companyId: 'c1', workerId: 'ana', sessionId: 's1', expiresAt: 900 } },
    timeMeasurement: {
      version: 1,
      source: 'convex_bootstrap_http_action',
      challenge: CHALLENGE,
      companyId: 'c1',
      workerId: 'ana',
      sessionId: 's1',
      serverExecutionTimeMs: 100,
      sessionExpiresAtMs: 900,
      ...measured,
    },
  },
  configuration: { mode: 'manual', companyId: 'other' },
  sites: [],
});

// These cases are refused before the native side is asked, so no measurement is left open.
test.each([
  ['on Android', URL_OF_BOOTSTRAP, false],
  ['over an open connection', 'http://firma.example/api/mobile/bootstrap', true],
  ['for another path', 'https://firma.example/api/mobile/config', true],
  ['with a challenge already there', `${URL_OF_BOOTSTRAP}?timeMeasurementChallenge=x`, true],
])('nothing is measured %s', async (_, url, isIos) => {
  expect(await measure(url, isIos)).toBeNull();
  expect(native.beginBackendTimeMeasurement).not.toHaveBeenCalled();
});

// The last answer does not say `supported: false`, so it counts as unconfirmed rather than
// unavailable.
test.each<[object, BackendTimeMeasurementResult]>([
  [{ supported: false }, { status: 'unavailable' }],
  [
    { supported: false, reason: 'authenticated_native_binding_unavailable' },
    { status: 'unavailable', reason: 'native_binding_unavailable' },
  ],
  [{ ...begun, challenge: 'short' }, { status: 'unconfirmed' }],
])('a native side that answers %j leaves the request as it is', async (answer, result) => {
  native.beginBackendTimeMeasurement.mockResolvedValue(answer);
  expect(await measure()).toBeNull();
  expect(results).toEqual([result]);
});

test('a measured answer sets the clock of its owner', async () => {
  const handle = (await measure())!;
  expect(handle.url).toBe(`${URL_OF_BOOTSTRAP}?timeMeasurementChallenge=${CHALLENGE}`);
  await handle.complete(response(handle.url));
  // Completing has already finished the measurement, so this cancel must not reach the native
  // side.
  await handle.cancel();
  // The response's configuration names company 'other'; the owner's 'c1' has to replace it.
  expect(native.completeBackendTimeMeasurement).toHaveBeenCalledWith(
    expect.objectContaining({ configuration: { mode: 'manual', ...owner, currentWorkerId: 'ana' } }),
  );
  expect(results).toEqual([{ status: 'committed', measurementSpanMs: 80 }]);
  expect(native.cancelBackendTimeMeasurement).not.toHaveBeenCalled();
});

test('an answer of another worker, or one that comes too late, is not used', async () => {
  const handle = (await measure())!;
  // 'ion' is not the owner 'ana', so the measurement is cancelled without a report.
  await handle.complete(response(handle.url, { workerId: 'ion' }));
  const late = (await measure())!;
  // Exactly the budget of 4000 ms: the timer closes the measurement first, and `complete` then
  // returns at once.
  jest.advanceTimersByTime(4000);
  await late.complete(response(late.url));
  expect(native.completeBackendTimeMeasurement).not.toHaveBeenCalled();
  expect(native.cancelBackendTimeMeasurement).toHaveBeenCalledTimes(2);
  expect(results).toEqual([]);
});

test('a measurement that began too late is taken back', async () => {
  let begin: (answer: object) => void = () => undefined;
  native.beginBackendTimeMeasurement.mockReturnValue(
    new Promise((resolve) => {
      begin = resolve;
    }),
  );
  const measuring = measure();
  // At this point no challenge is known yet, so closing can send no cancel; the interruption alone
  // ends the wait and gives 'unconfirmed'.
  await jest.advanceTimersByTimeAsync(4000);
  expect(await measuring).toBeNull();
  begin(begun);
  // Lets the promise callbacks run, in which the late challenge is stored and cancelled.
  await jest.advanceTimersByTimeAsync(0);
  expect(native.cancelBackendTimeMeasurement).toHaveBeenCalledWith({ challenge: CHALLENGE });
  expect(results).toEqual([{ status: 'unconfirmed' }]);
});
