/*
 * Checks how a worker's attendance settings are settled from two sources, when the native core may
 * go on without them, and which settings let the schedule check in and out. The cases are tables
 * of plain inputs run through pure functions, so no row depends on another. The retention cases
 * share one state that passes, and each refusal changes a single field of it.
 */
import { publishedPolicy } from '@/services/attendanceCore/testing';
import { scheduledAutoEligible } from '@/services/attendanceMode/scheduledAutoEligible';
import {
  canRetainNativeRuntimeDuringHydration,
  type RuntimeConfigSource,
  resolveSeamlessTrackingRuntimeConfig,
} from './seamlessRuntimeConfig';

/**
 * Has to be readable: as the fallback beside an unreadable policy, it shows that the result is
 * null and not this one.
 */
const policy = publishedPolicy([{ from: 1, to: 2 }]);

// Each row gives the view, the fallback and the fields expected. Only undefined falls through to
// the fallback: a null mode in a settled view stays null although the fallback says 'full_auto'.
// An unsettled view is dropped whole, so its 'manual' loses.
test.each<[string, RuntimeConfigSource | null, RuntimeConfigSource | null, object]>([
  [
    'an unsettled view',
    { runtimeConfigHydration: 'unavailable', mode: 'manual' },
    { mode: 'full_auto' },
    { mode: 'full_auto' },
  ],
  ['a settled null', { mode: null as never }, { mode: 'full_auto' }, { mode: null }],
  ['a missing field', { mode: 'manual' }, { outsideScheduleBehavior: 'block' }, { outsideScheduleBehavior: 'block' }],
  ['an unknown word', { outsideScheduleBehavior: 'x' as never }, null, { outsideScheduleBehavior: 'flag_not_block' }],
  ['a stop known to the view alone', { privacyDutyStop: { invalid: true } }, {}, { privacyDutyStop: null }],
  ['an unreadable stop', null, { privacyDutyStop: { stoppedAt: -1 } as never }, { privacyDutyStop: { invalid: true } }],
  ['an unreadable policy', { privacyPolicy: {} as never }, { privacyPolicy: policy }, { privacyPolicy: null }],
  ['nothing', null, null, { mode: null, canSelfClock: true, requiresSupervisorApproval: false, privacyPolicy: null }],
])('the settings settle %s', (_name, reactiveConfig, fallbackConfig, expected) => {
  expect(resolveSeamlessTrackingRuntimeConfig({ reactiveConfig, fallbackConfig })).toMatchObject(expected);
});

describe('the core goes on with what it had accepted', () => {
  // Generation 0 is a known session; only null counts as unknown.
  const owner = { companyId: 'firm', workerId: 'ana', sessionGeneration: 0 };
  const state = {
    unavailableForOwner: true,
    owner,
    captureScope: { version: 1, status: 'consistent', ...owner },
    consentEnabled: true,
    confirmedEmpty: false,
    privacyPolicy: null,
    privacyDutyStop: null,
    mode: 'full_auto',
  };
  // Rows spread this because the change is merged shallowly: a captureScope given there replaces
  // the whole one.
  const scope = state.captureScope;

  test('while nothing speaks against it', () => expect(canRetainNativeRuntimeDuringHydration(state)).toBe(true));

  test.each<[string, Partial<Parameters<typeof canRetainNativeRuntimeDuringHydration>[0]>]>([
    ['the settings are known', { unavailableForOwner: false }],
    ['consent is missing', { consentEnabled: false }],
    ['the worker has no sites', { confirmedEmpty: true }],
    ['hours are published', { privacyPolicy: policy }],
    ['the worker has stopped', { privacyDutyStop: { invalid: true } }],
    ['attendance is by hand', { mode: 'manual' }],
    ['the core serves nobody', { captureScope: null }],
    ['the core serves an earlier session', { captureScope: { ...scope, sessionGeneration: 1 } }],
    ['the core serves somebody else', { captureScope: { ...scope, workerId: 'ion' } }],
    ['the core is newer', { captureScope: { ...scope, version: 2 } }],
    ['the session is unknown', { owner: { ...owner, sessionGeneration: null } }],
  ])('but not when %s', (_reason, change) =>
    expect(canRetainNativeRuntimeDuringHydration({ ...state, ...change })).toBe(false),
  );
});

// The mode alone is not enough: a 'manual_only' lifecycle overrides 'scheduled_auto', while a
// missing lifecycle does not.
test.each([
  [{ mode: 'scheduled_auto' }, true],
  [{ mode: 'scheduled_auto', automationLifecycle: { kind: 'manual_only' as const } }, false],
  [{ mode: 'full_auto' }, false],
])('the schedule checks in and out: %j', (config, expected) => expect(scheduledAutoEligible(config)).toBe(expected));
