/*
 * Runs the automation service against the preset list, the key-value storage and the shared time
 * tracker, from links down to the timing given to the native core. Tracker and storage outlive a
 * single test, so both are put back before each one, while the service is made new. A second
 * service on the same storage stands for a restarted process. The harness setting is switched in
 * mid-test, since the service asks for it at every use.
 */
import { keyValue } from '#platform/keyValue';
import { attendanceCoreModule } from '@/services/attendanceCore/module';
import { seamlessTracking } from '@/services/autoTracking/seamlessTimeTracking';
import { AUTOMATION_PRESETS, AutomationSimulationService, isAutomationDeepLink, parseAutomationPath } from '.';

/**
 * Must equal the key in index.ts, which is not exported. With another key, stored state would leak
 * between tests and the check that nothing was written would prove nothing.
 */
const STATE_KEY = '@automation_simulation/state_v1';
const HARNESS = 'EXPO_PUBLIC_AUTOMATION_HARNESS';
const RUN = 'kestrane://automation/run?preset=';
const SITE = { id: 'a', latitude: 60, longitude: 25 };
const OTHER = { id: 'b', latitude: 62, longitude: 27, radius: 50 };

const usual = seamlessTracking.getRuntimeProfile();
let service: AutomationSimulationService;

beforeEach(async () => {
  process.env[HARNESS] = 'on';
  // A leftover baseline would win over the one this test captures, because the service keeps the
  // first it has.
  await keyValue.removeItem(STATE_KEY);
  seamlessTracking.setRuntimeProfile(usual);
  service = new AutomationSimulationService();
});
afterAll(() => delete process.env[HARNESS]);

// The word automation counts as host or as first path segment, in lower case, and the action must
// follow it directly. In the last row run is itself the host, so nothing follows.
test.each([
  ['kestrane://automation/run', 'run'],
  ['kestrane:///automation/status', 'status'],
  ['https://kestrane.example/automation/reset', 'reset'],
  ['kestrane://automation/automation/run', 'run'],
  ['kestrane://Automation/run', null],
  ['kestrane://automation/delete', null],
  ['kestrane://run', null],
])('%s asks for %s', (url, action) => {
  expect(parseAutomationPath(url).action).toBe(action);
  expect(isAutomationDeepLink(url)).toBe(action !== null);
});

test('a run shortens the timing, outlives the process and gives the first timing back', async () => {
  expect(await service.maybeHandleUrl(`${RUN}PREFIELD-TIME-WARP&runId=%20r1%20`)).toEqual({
    handled: true,
    action: 'run',
    runId: 'r1',
    presetId: 'PREFIELD-TIME-WARP',
    route: '/automation-status?runId=r1',
  });
  expect(seamlessTracking.getRuntimeProfile()).toMatchObject({
    checkInDwellMs: 10_000,
    outsideConsecutiveThreshold: 1,
  });
  const { syntheticNow, activeRun } = await service.getSnapshot();
  expect(syntheticNow! - activeRun!.activatedAt).toBeGreaterThanOrEqual(14_400_000);
  await service.activatePreset('PREFIELD-REBOOT-PENDING-EXIT', 'r2');

  // A restart loses the tracker's timing in memory but not the stored state. The two snapshots
  // asked for together must both wait for the load, which applies the preset again.
  seamlessTracking.setRuntimeProfile(usual);
  const next = new AutomationSimulationService();
  const [snapshot] = await Promise.all([next.getSnapshot(), next.getSnapshot()]);
  expect(snapshot.activeRun).toMatchObject({ runId: 'r2', callCount: 0 });
  expect(seamlessTracking.getRuntimeProfile().postCheckoutConfirmationMs).toBe(30_000);

  await next.maybeHandleUrl('kestrane://automation/reset?runId=r1');
  expect((await next.getSnapshot()).activeRun?.runId).toBe('r2');
  await next.maybeHandleUrl('kestrane://automation/reset?runId=r2');
  expect((await next.getSnapshot()).activeRun).toBeNull();
  expect(seamlessTracking.getRuntimeProfile()).toEqual(usual);
});

test('the native core hears of each timing at once, and of none that an earlier preset left', async () => {
  await seamlessTracking.setWorkSites([{ ...SITE, name: 'A' }]);
  // Spied on after the sites are set, so that the list holds the calls of the two activations and
  // the reset alone.
  const configure = jest.spyOn(attendanceCoreModule, 'configure');
  await service.activatePreset('PREFIELD-REBOOT-PENDING-EXIT', 'r1');
  await service.activatePreset('PREFIELD-ENTRY-BASE', 'r2');
  await service.reset();
  const { checkInDwellMs, postCheckoutConfirmationMs } = usual;
  expect(configure.mock.calls).toMatchObject([
    [{ runtimeProfile: { checkInDwellMs: 10_000, postCheckoutConfirmationMs: 30_000 } }, [SITE]],
    [{ runtimeProfile: { checkInDwellMs: 10_000, postCheckoutConfirmationMs } }, [SITE]],
    [{ runtimeProfile: { checkInDwellMs, postCheckoutConfirmationMs } }, [SITE]],
  ]);
});

test('a build without the harness starts nothing and shows no stored run', async () => {
  await service.activatePreset('PREFIELD-ENTRY-BASE', 'r1');
  // Undoes the activation in the tracker, so that the last check would notice a load that applies
  // the stored preset.
  seamlessTracking.setRuntimeProfile(usual);
  delete process.env[HARNESS];
  const next = new AutomationSimulationService();
  expect(await next.maybeHandleUrl(`${RUN}PREFIELD-TIME-WARP`)).toEqual({ handled: false });
  expect(await next.getSnapshot()).toMatchObject({ harnessEnabled: false, activeRun: null, expectedSurface: null });
  expect(await next.getSyntheticLocationOverride([SITE])).toBeNull();
  expect(seamlessTracking.getRuntimeProfile()).toEqual(usual);
});

test('a link without a preset, or with an unknown one, changes nothing', async () => {
  await expect(service.maybeHandleUrl(`${RUN}%20`)).rejects.toThrow('automation_run_missing_preset');
  await expect(service.maybeHandleUrl(`${RUN}NONE`)).rejects.toThrow('Unknown automation simulation preset: NONE');
  expect(await keyValue.getItem(STATE_KEY)).toBeNull();
});

test('positions follow the strategy and the phase', async () => {
  // The cosine of 60 degrees is 0.5 and SITE has no radius, so 100 metres apply: 0.65 radii are 65
  // metres, or about 0.00117 degrees.
  const eastOf = (radii: number) => 25 + (100 * radii) / (111_320 * 0.5);
  // A lone site also serves as the second, and toString, an inherited object property, must fall
  // back to the first site.
  const places = [
    ['inside_second_site', [SITE], 60, 25, ['a']],
    ['midpoint_first_two', [SITE], 60, 25, ['a', 'a']],
    ['midpoint_first_two', [SITE, OTHER], 61, 26, ['a', 'b']],
    ['boundary_inside_first', [SITE], 60, eastOf(0.65), ['a']],
    ['boundary_outside_first', [SITE], 60, eastOf(1.18), ['a']],
    ['outside_all', [SITE], 60.02, 25.02, []],
    ['toString', [SITE], 60, 25, ['a']],
  ] as const;
  for (const [strategy, sites, latitude, longitude, targetSiteIds] of places) {
    const place = service.buildSyntheticLocationForStrategy(strategy, sites)!;
    expect(place).toMatchObject({ targetSiteIds });
    expect(place.latitude).toBeCloseTo(latitude, 6);
    expect(place.longitude).toBeCloseTo(longitude, 6);
  }

  const { activeRun, preset } = await service.activatePreset('PREFIELD-DRIVEBY-CANCEL', 'r1');
  const phaseAfter = (ms: number) => service.getResolvedPhase(preset!, activeRun!.activatedAt + ms)?.strategy;
  // A clock set back counts as no time elapsed; 4000 is the first millisecond of the second phase.
  expect([-5000, 3999, 4000].map(phaseAfter)).toEqual([
    'boundary_inside_first',
    'boundary_inside_first',
    'outside_all',
  ]);
  // Gives no position and so does not count, which leaves one call below.
  expect(await service.getSyntheticLocationOverride([])).toBeNull();
  const fix = await service.getSyntheticLocationOverride([SITE]);
  expect(fix?.location.coords).toMatchObject({ accuracy: 24, speed: 6.5, heading: 120 });
  expect((await service.getIntentOverrides())?.callCount).toBe(1);
});

test('every preset has its own name', () => {
  const ids = AUTOMATION_PRESETS.presets.map(({ presetId }) => presetId);
  // The lookup takes the first match, so a repeated name would hide a preset. The number changes
  // with the list.
  expect(new Set(ids).size).toBe(12);
});
