/*
 * Checks how captured sign-in events are normalised, ordered, limited and cleared. The tests
 * create their own services, but all of these share one storage key, which is therefore emptied
 * before each test.
 */
import { keyValue } from '#platform/keyValue';
import { AuthTransitionTelemetryService } from './authTransitionTelemetryService';

/**
 * Has to equal the key inside the service, which does not export it; otherwise the seeded events
 * would not be found.
 */
const KEY = '@auth_transition_timeline_v1';

beforeEach(() => keyValue.removeItem(KEY));

// 'token_expiring_soon' holds 'expiring', not 'expired', and so is a warning, while a given
// severity beats the inferred one. The last code has 82 characters and is cut to 80.
test.each([
  ['Login With Token -- Rejected!', undefined, 'login_with_token_rejected', 'error'],
  ['expired_queue_replay_started', undefined, 'expired_queue_replay_started', 'error'],
  ['token_expiring_soon', undefined, 'token_expiring_soon', 'warning'],
  ['auth_resume_refresh_noop', undefined, 'auth_resume_refresh_noop', 'info'],
  ['auth_resume_refresh_failed', 'warning', 'auth_resume_refresh_failed', 'warning'],
  ['  ', undefined, 'auth_unknown', 'info'],
  [undefined as never, undefined, 'auth_unknown', 'info'],
  [`${'a'.repeat(79)}__b`, undefined, `${'a'.repeat(79)}_`, 'info'],
] as const)('the code %p, given as %p, is kept as %s, %s', async (eventCode, severity, code, kept) => {
  const event = await new AuthTransitionTelemetryService().captureEvent({ eventCode, severity });
  expect(event).toMatchObject({ eventCode: code, severity: kept, source: 'mobile' });
});

test('owners are trimmed, and details that cannot be written are dropped', async () => {
  const cycle: Record<string, unknown> = {};
  // JSON cannot express an object that contains itself.
  cycle.self = cycle;
  const input = { eventCode: 'x', workerId: ' w1 ', companyId: ' ', metadata: cycle };
  const event = await new AuthTransitionTelemetryService().captureEvent(input);
  expect([event.workerId, event.companyId, event.metadata]).toEqual(['w1', undefined, undefined]);
});

test('events captured while the stored ones are read keep their order behind them', async () => {
  await keyValue.setItem(KEY, JSON.stringify([{ eventCode: 'old', timestamp: 1 }, 'junk']));
  const service = new AuthTransitionTelemetryService();
  // All three calls start before the stored events have arrived, so new events must end up behind
  // 'old' and none may be lost. 'junk' is no event and is dropped.
  await Promise.all(['a', 'b', 'c'].map((eventCode) => service.captureEvent({ eventCode, timestamp: 2 })));
  const stored: { eventCode: string }[] = JSON.parse((await keyValue.getItem(KEY))!);
  expect(stored.map((event) => event.eventCode)).toEqual(['old', 'a', 'b', 'c']);
});

test('the newest 500 are kept, and read within limits', async () => {
  const events = Array.from({ length: 500 }, (_, timestamp) => ({ eventCode: 'x', severity: 'error', timestamp }));
  await keyValue.setItem(KEY, JSON.stringify(events));
  const service = new AuthTransitionTelemetryService();
  // This is the 501st event, so the one with timestamp 0 falls out: 499 errors stay, and 'retry'
  // counts as a warning by its code.
  await service.captureEvent({ eventCode: 'retry' });
  expect(service.getStats()).toEqual({ total: 500, errors: 499, warnings: 1 });
  // 0 and undefined give the default of 200, -5 is raised to 1, 2.9 is cut to 2, and 5000 gets the
  // 500 there are.
  expect([0, -5, 5000, 2.9, undefined].map((limit) => service.getRecentEvents(limit).length)).toEqual([
    200, 1, 500, 2, 200,
  ]);
  expect(service.getRecentEvents(2).map((event) => event.eventCode)).toEqual(['retry', 'x']);

  await service.clearAll();
  expect([service.getStats().total, await keyValue.getItem(KEY)]).toEqual([0, null]);
});
