/*
 * Checks when a worker is asked to exempt the application from battery saving, what is remembered
 * of it and which settings page opens. The decision is tested alone with a table; the service runs
 * against the simulated phone, with a fixed clock and a mocked answer about the exemption. What
 * the service remembers lies in the key-value storage, so each test starts by resetting it. The
 * last tests replace or watch the settings pages to see which are tried, and in what order.
 */
import { phone } from '@simulator/testing/phone';
import { keyValue } from '#platform/keyValue';
import { phoneSettings } from '#platform/phoneSettings';
import { attendanceCoreModule } from '@/services/attendanceCore/module';
import { BatteryOptimizationService, decideBatteryPrompt } from '.';

const HOUR = 3_600_000;
const NOW = 1_800_000_000_000;
const service = new BatteryOptimizationService();
/**
 * What the mocked core reports as the exemption; 'silent' makes the call fail instead.
 */
let isExempt: unknown;

beforeEach(async () => {
  jest.useFakeTimers({ now: NOW });
  jest.spyOn(attendanceCoreModule, 'getSystemPermissionStatus').mockImplementation(async () => {
    if (isExempt === 'silent') throw new Error('core silent');
    return { isIgnoringBatteryOptimizations: isExempt } as never;
  });
  // Faults set by an earlier test are lifted before the reset, which needs the storage.
  phone.storage.setFaults([]);
  // The spaces and capitals are deliberate: the instructions must still come out as those for
  // 'Samsung'.
  phone.device.set({ hardware: { ...phone.device.state().hardware, manufacturer: ' SAMSUNG ' } });
  await service.reset();
});
afterEach(() => {
  jest.restoreAllMocks();
  jest.useRealTimers();
});

// After the name come the phone's answer, the stored confirmation, the number of refusals and the
// hours since the last one, then the expected action and whether the confirmation is to be
// cleared. The third refusal lengthens the pause from 24 to 72 hours.
test.each([
  ['the phone says that it is exempt', true, false, 3, 1, 'auto_confirm', false],
  ['the phone does not tell', null, false, 0, null, 'skip', false],
  ['the exemption is gone', false, true, 0, null, 'show', true],
  ['refused 23 hours ago', false, false, 1, 23, 'snooze', false],
  ['refused 24 hours ago', false, false, 2, 24, 'show', false],
  ['refused three times, 71 hours ago', false, false, 3, 71, 'snooze', false],
  ['refused three times, 72 hours ago', false, true, 3, 72, 'show', true],
  ['refused at a time that is not known', false, false, 2, null, 'show', false],
  ['refused in the future, as the clock went back', false, false, 1, -5, 'snooze', false],
  ['refused two days ahead, before the clock was set right', false, false, 1, -48, 'show', false],
])('%s', (_name, isActuallyWhitelisted, whitelistConfirmed, dismissCount, hoursAgo, action, clearStaleConfirmation) => {
  // Negative hours put the refusal in the future. Five hours ahead still snoozes, but 48 hours
  // ahead is more than the 24-hour pause and no longer holds the question back.
  const lastDismissedAt = hoursAgo === null ? null : NOW - hoursAgo * HOUR;
  const input = { isActuallyWhitelisted, whitelistConfirmed, dismissCount, lastDismissedAt, now: NOW };
  expect(decideBatteryPrompt(input)).toEqual({ action, clearStaleConfirmation });
});

test('a worker is sent again a day after he was, until the phone reports the exemption, and once it is gone', async () => {
  isExempt = false;
  expect(await service.shouldPromptVerified()).toMatchObject({ oem: 'Samsung', steps: expect.any(Array) });
  // Both refusals are made at once and both must count, so neither may overwrite the other's
  // number.
  await Promise.all([service.recordPromptShown(), service.recordDismissal(), service.recordDismissal()]);
  expect(await service.getTelemetrySnapshot()).toMatchObject({
    promptState: 'dismissed',
    shownCount: 1,
    dismissCount: 2,
    lastDismissedAt: NOW,
  });
  expect(await service.shouldPromptVerified()).toBeNull();
  // Two refusals call for the short pause, which is over after exactly 24 hours.
  jest.setSystemTime(NOW + 24 * HOUR);
  expect(await service.shouldPromptVerified()).not.toBeNull();

  isExempt = true;
  expect(await service.shouldPromptVerified()).toBeNull();
  expect(await service.getTelemetrySnapshot()).toMatchObject({
    promptState: 'confirmed',
    lastConfirmedAt: NOW + 24 * HOUR,
  });
  // A phone that does not answer is no proof that the exemption is gone, so nobody is asked and
  // the confirmation stays.
  isExempt = 'silent';
  expect(await service.shouldPromptVerified()).toBeNull();
  isExempt = false;
  expect(await service.shouldPromptVerified()).not.toBeNull();
  // Asking again has cleared the stale confirmation, while the earlier refusals remain and decide
  // the state.
  expect(await service.getTelemetrySnapshot()).toMatchObject({ promptState: 'dismissed', whitelistConfirmed: false });
});

test('without storage nobody is asked, and nothing fails', async () => {
  // With these reads failing, the verified question falls back to the unverified one, which fails
  // as well and gives null. The snapshot falls back to its empty form.
  phone.storage.setFaults([{ store: 'keyValue', operation: 'read', matching: '@battery', effect: 'full' }]);
  await jest.advanceTimersByTimeAsync(10);
  expect(await service.shouldPromptVerified()).toBeNull();
  await service.recordDismissal();
  expect(await service.getTelemetrySnapshot()).toMatchObject({ promptState: 'never_prompted', dismissCount: 0 });
});

test('the confirmation holds for as long as attendance runs free of restrictions', async () => {
  const clean = { eligible: true };
  await service.confirmWhitelisted();
  expect(await service.recordEligibilityOutcome(clean)).toMatchObject({ lastEligibilityRecoveredAt: NOW });
  jest.setSystemTime(NOW + HOUR);
  // An hour later the outcome is still clean, and the time of the first clean one must stay.
  expect(await service.recordEligibilityOutcome(clean)).toMatchObject({ lastEligibilityRecoveredAt: NOW });
  await service.recordDismissal();
  // One restriction is enough to withdraw the confirmation, even though attendance is still
  // reported as eligible.
  const restricted = await service.recordEligibilityOutcome({ ...clean, backgroundRestricted: true });
  expect(restricted).toMatchObject({ promptState: 'never_prompted', whitelistConfirmed: false });
  expect(await keyValue.getItem('@battery_whitelist_confirmed')).toBeNull();
});

test.each([
  ['vivo', 'com.vivo.abe'],
  ['Asus', 'com.asus.mobilemanager'],
])('a phone by %s shows its maker’s own page', async (manufacturer, makersPackage) => {
  phone.permissions.answerRequestsWith('ask');
  phone.device.set({ hardware: { ...phone.device.state().hardware, manufacturer } });
  // Not awaited yet, so that the open page can be examined before the worker leaves it.
  const visit = service.openBatterySettings();
  await jest.advanceTimersByTimeAsync(10);
  expect(phone.settings.page()?.action).toMatch(`${makersPackage}/`);
  phone.settings.leave();
  await visit;
});

const OWN_PAGE = 'android.settings.REQUEST_IGNORE_BATTERY_OPTIMIZATIONS package:ro.orvanta.worker';
const LIST = 'android.settings.IGNORE_BATTERY_OPTIMIZATION_SETTINGS';

// Each row gives the maker, parts of page names that the phone lacks, and the pages expected to be
// tried in order. For HMD Global 'REQUEST' rules out the application's own page but not the list,
// so the attempts end there. In the last row every page fails and the call must still resolve.
test.each([
  ['vivo', ['vivo'], ['com.vivo.abe', OWN_PAGE]],
  ['Sony', [], [OWN_PAGE]],
  ['HMD Global', ['REQUEST'], [OWN_PAGE, LIST]],
  ['Motorola', ['REQUEST', 'IGNORE'], [OWN_PAGE, LIST, 'application page']],
  [null, ['REQUEST', 'IGNORE', 'application'], [OWN_PAGE, LIST, 'application page']],
])('the settings of a phone by %s without %j', async (manufacturer, missing, expected) => {
  const tried: string[] = [];
  const open = async (page: string) => {
    // Noted before the failure, so pages that do not open are listed too.
    tried.push(page);
    if (missing.some((part) => page.includes(part))) throw new Error('no such page');
  };
  jest.spyOn(console, 'warn').mockImplementation();
  jest.spyOn(phoneSettings, 'openMakersPage').mockImplementation(open);
  jest.spyOn(phoneSettings, 'openApplicationPage').mockImplementation(() => open('application page'));
  jest
    .spyOn(phoneSettings, 'openActivity')
    .mockImplementation((action, data) => open([action, data].filter(Boolean).join(' ')));
  phone.device.set({ hardware: { ...phone.device.state().hardware, manufacturer } });
  await service.openBatterySettings();
  expect(tried).toEqual(expected);
  // Counted once for each visit, however many pages were tried.
  expect(await service.getTelemetrySnapshot()).toMatchObject({ settingsOpenedCount: 1 });
});
