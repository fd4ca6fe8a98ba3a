/*
 * Checks how the phone's wall clock is put right by the server's. Most service tests build a
 * service over two hand-moved clocks, set an anchor with setServerTime or by a request, then move
 * the clocks and read the offset back. The request tests run against a local HTTP server or a fake
 * client, so a Date header takes the whole path into the anchor. The tables at the end feed
 * offsets to applyClockOffset and to applyCaptureSkewToPayload, which changes the payload it is
 * given.
 */
import { createServer, type Server } from 'node:http';
import type { AddressInfo } from 'node:net';
import type { HttpClient } from '#platform/http';
import { applyCaptureSkewToPayload, applyClockOffset, ServerTimeOffsetService } from './serverTimeOffsetService';

const NOON = Date.UTC(2026, 5, 15, 12);
const MINUTE = 60_000;

/**
 * The service reads both clocks through closures over this one object, so a test moves time by
 * assigning to its fields. The wall clock starts one minute behind NOON, which makes the offset
 * 60,000 ms once NOON is set as the server's time.
 */
function phoneWithCore() {
  const clocks: { wall: number; elapsed: number | null } = { wall: NOON - MINUTE, elapsed: 1_000_000 };
  const service = new ServerTimeOffsetService({ now: () => clocks.wall, elapsedRealtimeMs: () => clocks.elapsed });
  return { clocks, service };
}

test('knows the difference however the worker sets the clock, until the phone restarts', () => {
  const { clocks, service } = phoneWithCore();
  expect(service.setServerTime(NOON)).toBe(true);
  clocks.elapsed! += 30_000;
  clocks.wall += 30_000;
  expect(service.currentOffsetMs()).toBe(MINUTE);
  // Setting the wall clock back leaves the elapsed clock alone. The server's time is still NOON +
  // 30 s, while the wall shows NOON - 10 min 30 s, so the offset grows to 11 minutes and the
  // corrected time does not move.
  clocks.wall -= 10 * MINUTE;
  expect(service.currentOffsetMs()).toBe(11 * MINUTE);
  expect(service.correctedNow()).toBe(NOON + 30_000);
  expect(service.getAnchorForNativePush()).toEqual({ serverWallMs: NOON, elapsedRealtimeMs: 1_000_000 });

  // 5000 lies below the anchor's 1,000,000, which the service takes for a restart. The reading on
  // the next line drops the anchor for good. Without it, the later 2,000,000 would pass for an
  // ordinary 1000 s after the anchor.
  clocks.elapsed = 5000;
  expect(service.getAnchorForNativePush()).toBeNull();
  clocks.elapsed = 2_000_000;
  expect(service.hasAnchor()).toBe(false);
});

test('started again without a network, it goes by what the core has kept, and still asks the server', () => {
  const keptServerTime = jest.fn<number | null, []>(() => NOON);
  const service = new ServerTimeOffsetService({ now: () => NOON - 64 * MINUTE, keptServerTime });
  expect(service.correctedNow()).toBe(NOON);
  // A kept time corrects the clock by 64 minutes but is no anchor, so hasAnchor stays false and a
  // caller can tell that the server has yet to be asked.
  expect([service.hasAnchor(), service.currentOffsetMs()]).toEqual([false, null]);
  keptServerTime.mockReturnValue(null);
  expect(service.correctedNow()).toBe(NOON - 64 * MINUTE);
});

test('without the steady clock nothing is ever corrected', () => {
  const { clocks, service } = phoneWithCore();
  clocks.elapsed = null;
  expect(service.setServerTime(NOON)).toBe(false);
  expect(service.correctedNow()).toBe(clocks.wall);
});

describe('the time of a real server', () => {
  let server: Server;
  let url: string;
  let answer: { status: number; headers: Record<string, string>; delayMs?: number };

  beforeAll(async () => {
    server = createServer((_, response) => {
      // Node adds a Date header by itself. The case without one would then learn the real time and
      // fail.
      response.sendDate = false;
      setTimeout(() => response.writeHead(answer.status, answer.headers).end(), answer.delayMs ?? 0);
    });
    await new Promise<void>((ready) => {
      server.listen(0, '127.0.0.1', ready);
    });
    url = `http://127.0.0.1:${(server.address() as AddressInfo).port}`;
  });
  afterAll(() => {
    // close() only stops new connections; those still open, such as the one of the delayed answer,
    // have to be ended as well.
    server.close();
    server.closeAllConnections();
  });

  test.each([
    ['is taken from any answer', { status: 404, headers: { Date: new Date(NOON).toUTCString() } }, true],
    ['is not taken from an answer without it', { status: 200, headers: {} }, false],
    ['is not taken from nonsense', { status: 200, headers: { Date: 'soon' } }, false],
    [
      'is not waited for beyond the limit',
      { status: 200, headers: { Date: new Date(NOON).toUTCString() }, delayMs: 400 },
      false,
    ],
  ])('%s', async (_, given, learned) => {
    answer = given;
    const { service } = phoneWithCore();
    // The delayed case gets 200 ms for an answer that takes 400. The phone's elapsed clock stands
    // still here, so the service's own check for sleep sees 0 ms, and the refusal has to come from
    // the request failing.
    const limitMs = answer.delayMs ? answer.delayMs / 2 : 20_000;
    expect(await service.refreshFromServerDateHeader(url, undefined, limitMs)).toBe(learned);
    expect(service.hasAnchor()).toBe(learned);
  });
});

test('the server’s time is not taken from an answer over which the phone has slept', async () => {
  const { clocks, service } = phoneWithCore();
  // The elapsed clock jumps while the request is under way, as it would if the phone slept.
  // Against the default limit of 15,000 ms, 120,000 is refused although the header is valid, and
  // 1000 is accepted.
  const client = (sleepsMs: number) =>
    ({
      request: async () => {
        clocks.elapsed! += sleepsMs;
        return { headers: { date: new Date(NOON).toUTCString() } };
      },
    }) as unknown as HttpClient;
  expect(await service.refreshFromServerDateHeader('https://server', client(2 * MINUTE))).toBe(false);
  expect(await service.refreshFromServerDateHeader('https://server', client(1000))).toBe(true);
});

// Both limits are tested at their edge: one minute exactly is already corrected, in either
// direction, and twelve hours exactly still is, while one millisecond more is refused. NaN counts
// as unknown, like null.
test.each([
  [59_999, 'within_tolerance'],
  [-59_999, 'within_tolerance'],
  [60_000, 'corrected'],
  [-60_000, 'corrected'],
  [43_200_000, 'corrected'],
  [43_200_001, 'skew_too_large'],
  [null, 'no_anchor'],
  [Number.NaN, 'no_anchor'],
])('an offset of %s ms is %s', (offset, reason) => {
  const result = applyClockOffset(NOON, offset);
  expect(result).toMatchObject({ reason, applied: reason === 'corrected', original: NOON });
  expect(result.corrected).toBe(reason === 'corrected' ? NOON + offset! : NOON);
});

// The reason decides whether interruptedAt is shifted: 1,000,000 + 120,000 gives 1,120,000 for the
// timeout, while the time of a recovery stays as it came.
test.each([
  ['max_shift_timeout', 1_120_000],
  ['recovered_on_new_device', 1_000_000],
])('an interruption for "%s" is told by the server’s clock', (interruptionReason, told) => {
  const payload = { interruptedAt: 1_000_000, interruptionReason, device_clock_offset_ms: 120_000 };
  applyCaptureSkewToPayload(payload);
  expect(payload.interruptedAt).toBe(told);
});

// Only the numeric check_in is moved, and its old value is kept under a key of its own. The
// check_out given as text stays untouched and is missing from correctedKeys.
test('captured times are corrected beside the times of the phone', () => {
  const payload = { check_in: 1_000_000, check_out: '1000000', device_clock_offset_ms: 120_000 };
  expect(applyCaptureSkewToPayload(payload)).toEqual({ applied: true, offsetMs: 120_000, correctedKeys: ['check_in'] });
  expect(payload).toEqual({
    check_in: 1_120_000,
    check_in_device_original: 1_000_000,
    check_out: '1000000',
    device_clock_offset_ms: 120_000,
  });
  // With no time to correct, applied is false, yet the offset is still reported. An offset given
  // as text, as in the last check, counts as 0.
  expect(applyCaptureSkewToPayload({ device_clock_offset_ms: 120_000 })).toMatchObject({
    applied: false,
    offsetMs: 120_000,
  });
  expect(applyCaptureSkewToPayload({ check_in: 1, device_clock_offset_ms: '120000' })).toMatchObject({ offsetMs: 0 });
});
