/*
 * Runs the orchestrator on fake timers and checks both what the caller receives and the events
 * sent to the sink. Each test builds its request from small succeeding or failing actions, and run
 * collects the outcome in one object so that failures can be inspected like results.
 */
import { crypto } from '#platform/crypto';
import { OperationOrchestrator, type OperationRequest } from './orchestrator';
import type { ReliabilityEvent } from './vocabulary';

/**
 * One attempt means no retry wait, so a failing primary goes straight to the fallbacks.
 */
const ONCE = { maxAttempts: 1, baseDelayMs: 250, maxDelayMs: 250, jitterMs: 0 };
/**
 * The rejection is created on each call, so none exists before the orchestrator is there to handle
 * it.
 */
const fails = (error: unknown) => jest.fn(() => Promise.reject(error));
const gives = <T>(value: T) => jest.fn(() => Promise.resolve(value));

let events: ReliabilityEvent[];

beforeEach(() => {
  events = [];
  jest.useFakeTimers();
  // Fixes the jitter at its largest whole value, for example floor(0.999 * 500) = 499, so that
  // waits can be compared exactly.
  jest.spyOn(crypto, 'random').mockReturnValue(0.999);
});

afterEach(() => {
  jest.useRealTimers();
  jest.restoreAllMocks();
});

/** The run's result or error, and its events in short. */
async function run<T>(request: OperationRequest<T>) {
  // Both handlers are attached before the timers run, so a rejection during the run is already
  // handled.
  const started = new OperationOrchestrator((event) => events.push(event)).execute(request).then(
    (result) => ({ result, error: undefined }),
    (error) => ({ result: undefined, error }),
  );
  // Also fires the timers that later attempts schedule while earlier ones are being run.
  await jest.runAllTimersAsync();
  return started;
}

const story = () =>
  events.map(({ stage, attempt, fallbackStep = '' }) => [stage, attempt, fallbackStep].join(' ').trim());

test('a primary that succeeds at once', async () => {
  const { result } = await run({ type: 'checkin', operationId: 'not an id', primary: gives('in') });
  // The result must carry the same replacement id as the events.
  expect(result).toEqual({ value: 'in', operationId: events[0]!.operationId, attempts: 1 });
  expect(result!.operationId).toMatch(/^op_checkin_/);
  expect(story()).toEqual(['start 0', 'attempt 1 A', 'success 1 A']);
});

test('fallbacks run in their order until one succeeds', async () => {
  const operationId = 'op_checkin_1718000000000_abc12345';
  const { result } = await run({
    type: 'checkin',
    operationId,
    retryPolicy: ONCE,
    metadata: { workerId: 'w1' },
    primary: fails(new Error('no fix')),
    fallbacks: { B: fails('no'), C: gives('queued'), D: gives('review') },
  });
  expect(result).toEqual({ value: 'queued', operationId, attempts: 1, fallbackUsed: 'C' });
  expect(story()).toEqual(['start 0', 'attempt 1 A', 'fallback 1 B', 'fallback 1 C', 'success 1 C']);
  expect(events.map((event) => event.metadata)).toEqual([
    { workerId: 'w1' },
    { workerId: 'w1' },
    { workerId: 'w1', fallbackAction: 'gps_recheck' },
    { workerId: 'w1', fallbackAction: 'wifi_schedule_fallback' },
    { workerId: 'w1' },
  ]);
});

test('a lasting failure is tried again with growing waits, then reported with its code', async () => {
  const { error } = await run({ type: 'sync_push', primary: fails(new Error('connection lost')) });
  const attempts = events.filter((event) => event.stage === 'attempt').map((event) => event.timestamp);
  // The sync_push waits start at 1000 and double, each with 499 of jitter: 1000 + 499, 2000 + 499,
  // 4000 + 499 and 8000 + 499.
  expect(attempts.slice(1).map((time, index) => time - attempts[index]!)).toEqual([1499, 2499, 4499, 8499]);
  expect(events.at(-1)).toMatchObject({ stage: 'failed', attempt: 5, errorCode: 'NETWORK_OFFLINE', retryable: true });
  expect(error).toMatchObject({
    message: 'connection lost',
    errorCode: 'NETWORK_OFFLINE',
    operationId: events[0]!.operationId,
  });
});

test.each([
  ['an error that trying again cannot cure', new Error('Location permission denied')],
  ['an action that aborts itself', Object.assign(new Error('stopped'), { name: 'AbortError' })],
])('%s ends the attempts, but not the fallbacks', async (_name, error) => {
  const primary = fails(error);
  const { result } = await run({ type: 'checkin', primary, fallbacks: { D: gives('by hand') } });
  expect(primary).toHaveBeenCalledTimes(1);
  // Reports 4, the checkin maximum, although the primary ran once. Steps B and C have no action
  // here and are passed over.
  expect(result).toMatchObject({ value: 'by hand', attempts: 4, fallbackUsed: 'D' });
});

test('aborting during a wait ends the run at once, without fallbacks', async () => {
  const controller = new AbortController();
  const fallback = gives('queued');
  // Falls inside the first wait, which would last 600 + 299 = 899 ms.
  setTimeout(() => controller.abort(), 100);
  const { error } = await run({
    type: 'checkin',
    primary: fails(new Error('no fix')),
    fallbacks: { B: fallback },
    abortSignal: controller.signal,
  });
  expect(error).toMatchObject({ name: 'AbortError', message: 'Operation aborted', errorCode: 'UNKNOWN_ERROR' });
  expect(fallback).not.toHaveBeenCalled();
  // The run ends at the abort itself, not when the wait would have run out.
  expect(events.at(-1)!.timestamp - events[0]!.timestamp).toBe(100);
});

test('an operation without attempts and fallbacks fails with an error of its own', async () => {
  // With zero attempts the primary is never called and no error is recorded, which brings out the
  // generic message.
  const { error } = await run({ type: 'checkin', retryPolicy: { maxAttempts: 0 }, primary: gives(1) });
  expect(error).toMatchObject({ message: 'Unknown reliability execution error', errorCode: 'UNKNOWN_ERROR' });
  expect(story()).toEqual(['start 0', 'failed 0']);
});
