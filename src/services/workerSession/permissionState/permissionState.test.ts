/*
 * Runs the reading and the asking of permissions against a simulated phone whose clock moves only
 * when a test advances it. The first table feeds the pure resolver directly; the other tests go
 * through askForPermission, readPermissionSnapshot and waitForAppReturn. The phone is shared, so
 * what one test grants or sets is still there for the next, and several tests put its state back
 * for that reason.
 */
import { phone } from '@simulator/testing/phone';
import { phoneSettings } from '#platform/phoneSettings';
import { attendanceCoreModule } from '@/services/attendanceCore';
import { alertService } from '@/services/feedback/alertService';
import {
  askForPermission,
  hasRequiredAndroidPermissions,
  type PermissionKey,
  readPermissionSnapshot,
  waitForAppReturn,
} from '.';
import { resolveAndroidBackgroundPermissions } from './backgroundStates';

/**
 * The two baselines give "granted" three times together; each row below changes one thing in them,
 * so the difference in the result has one cause.
 */
const examined = { batteryOptimizationCheckedAt: 1, reasonCodes: [] as string[], restrictedState: 'not_restricted' };
const free = { sdkInt: 34, isIgnoringBatteryOptimizations: true, canScheduleExactAlarms: true };

// The expected words stand in the order exactAlarms, batteryOptimization, unusedAppPause.
test.each<[string, object | null, object | null, string]>([
  ['a core that tells nothing', { ...free, sdkInt: 0 }, examined, 'undetermined undetermined undetermined'],
  ['no core', null, examined, 'undetermined undetermined undetermined'],
  ['a free phone', free, examined, 'granted granted granted'],
  ['a battery not examined yet', free, null, 'granted undetermined undetermined'],
  [
    'battery saving, examined or not',
    { ...free, isIgnoringBatteryOptimizations: false },
    null,
    'granted denied undetermined',
  ],
  [
    'a restriction in the codes',
    free,
    { ...examined, reasonCodes: ['background_restricted'] },
    'granted denied granted',
  ],
  ['a restricted bucket', free, { ...examined, restrictedState: 'rare_bucket' }, 'granted denied granted'],
  ['an unknown restriction', free, { ...examined, restrictedState: 'unknown' }, 'granted undetermined granted'],
  [
    'one on an old phone',
    { ...free, sdkInt: 27 },
    { ...examined, restrictedState: 'unknown' },
    'granted granted granted',
  ],
  [
    'a phone that pauses',
    free,
    { ...examined, reasonCodes: ['unused_app_auto_revoke_risk'] },
    'granted granted denied',
  ],
  ['one that cannot pause', { ...free, sdkInt: 29 }, null, 'granted undetermined granted'],
  ['no exact alarms', { ...free, canScheduleExactAlarms: false }, examined, 'denied granted granted'],
])('%s', (_what, system, health, expected) => {
  // The casts let rows pass partial objects and states that the types would not allow.
  const { exactAlarms, batteryOptimization, unusedAppPause } = resolveAndroidBackgroundPermissions(
    system as never,
    health as never,
  );
  expect([exactAlarms, batteryOptimization, unusedAppPause].join(' ')).toBe(expected);
});

test('a worker who allows everything, one thing after the other, has what automatic attendance needs', async () => {
  phone.permissions.setExactLocation(false);
  phone.permissions.setLocationServices(false);
  phone.application.setState('active');
  expect(await readPermissionSnapshot()).toMatchObject({
    location: 'undetermined',
    locationBackground: 'undetermined',
    locationPrecise: 'denied',
    locationServices: 'denied',
    activityRecognition: 'undetermined',
  });
  // Location comes before background location, whose request looks at whether the first is
  // granted.
  const keys: PermissionKey[] = [
    'location',
    'locationBackground',
    'locationPrecise',
    'locationServices',
    'exactAlarms',
    'batteryOptimization',
    'activityRecognition',
    'notifications',
    'camera',
  ];
  const answers: string[] = [];
  for (const key of keys) {
    const answer = askForPermission(key);
    // The request is awaited only after the clock has moved: a visit to the settings that nobody
    // leaves for ends after 2000 ms, so awaiting it first would never finish. 3000 ms is past that
    // limit.
    await phone.time.advance(3000);
    answers.push(await answer);
  }
  expect(new Set(answers)).toEqual(new Set(['granted']));
  const unusedAppPause = askForPermission('unusedAppPause');
  await phone.time.advance(3000);
  // Asking for this one answers "undetermined" whatever the worker did on the page; the snapshot
  // read next is what tells the result.
  expect(await unusedAppPause).toBe('undetermined');

  const permissions = await readPermissionSnapshot();
  // Filtering rather than comparing makes a failure name the permissions that are not granted.
  expect(Object.entries(permissions).filter(([, status]) => status !== 'granted')).toEqual([]);
  expect(hasRequiredAndroidPermissions(permissions)).toBe(true);
  expect(hasRequiredAndroidPermissions({ ...permissions, locationPrecise: 'denied' })).toBe(false);
});

test.each(['notifications', 'locationBackground', 'activityRecognition', 'camera'] as const)(
  'who has refused %s for good is led to the settings, where alone he can still allow it',
  async (key) => {
    phone.permissions.set(key, 'undetermined');
    phone.permissions.answerRequestsWith('denied');
    phone.application.setState('active');
    // 1 is the index of "Permite", so activityRecognition gets past its own explanation to the
    // phone's question.
    const explain = jest.spyOn(alertService, 'show').mockResolvedValue(1);
    const settings = jest.spyOn(phoneSettings, 'openApplicationPage');
    const ask = async () => {
      const asking = askForPermission(key);
      await phone.time.advance(3000);
      return asking;
    };
    expect(await ask()).toBe('denied');
    // A first refusal still leaves a question open, so nobody is sent to the settings yet.
    expect(settings).not.toHaveBeenCalled();
    // The settings are not checked here, because the keys differ: askOrLead can open them in the
    // same call as the final refusal, while notifications and locationBackground look at
    // canAskAgain before they ask.
    expect(await ask()).toBe('denied');
    phone.permissions.answerRequestsWith('granted');
    expect(await ask()).toBe('granted');
    expect(settings).toHaveBeenCalled();
    // Without this the next key would get the same spy back, with the calls of this one already
    // counted.
    settings.mockRestore();
    explain.mockRestore();
  },
);

test('"Nu acum" is no answer to Android, whose next question is the last', async () => {
  phone.permissions.set('activityRecognition', 'undetermined');
  phone.permissions.answerRequestsWith('denied');
  phone.application.setState('active');
  const refusals = () => phone.permissions.state().refusals.activityRecognition;
  // 0 is the index of "Nu acum".
  const explain = jest.spyOn(alertService, 'show').mockResolvedValue(0);
  await askForPermission('activityRecognition');
  // Nothing had been refused before, so the phone's question came at once, without an explanation,
  // and its refusal is the first.
  expect([explain.mock.calls.length, refusals()]).toEqual([0, 1]);
  expect(await askForPermission('activityRecognition')).toBe('denied');
  // The explanation was shown this time, and the count stays at 1 because declining it returns
  // before the phone is asked.
  expect([explain.mock.calls[0]![0].buttons, refusals()]).toEqual([['Nu acum', 'Permite'], 1]);
  explain.mockRestore();
  phone.permissions.answerRequestsWith('granted');
});

describe('waiting for the worker', () => {
  // A promise cannot be asked whether it is settled, so a flag records it while the clock moves.
  // Advancing by 0 only lets pending callbacks run.
  const isOver = async (waiting: Promise<void>, ms: number) => {
    let done = false;
    void waiting.then(() => {
      done = true;
    });
    await phone.time.advance(ms);
    return done;
  };
  // The wait reads the state as it starts, and a phone already in the background would count as
  // having left.
  beforeEach(() => phone.application.setState('active'));

  test('ends soon when no page opened, and with the return when one did', async () => {
    const waiting = waitForAppReturn();
    expect(await isOver(waiting, 1900)).toBe(false);
    // 1900 and 200 make 2100 ms, past the 2000 ms allowed for leaving.
    expect(await isOver(waiting, 200)).toBe(true);

    const away = waitForAppReturn();
    phone.application.setState('background');
    // The departure was seen, so the limit of 2000 ms passes without effect and only the return or
    // the longer limit ends the wait.
    expect(await isOver(away, 60_000)).toBe(false);
    phone.application.setState('active');
    expect(await isOver(away, 0)).toBe(true);
  });

  test('does not last for ever', async () => {
    const waiting = waitForAppReturn();
    phone.application.setState('background');
    expect(await isOver(waiting, 179_000)).toBe(false);
    // 179,000 and 1500 make 180,500 ms, past the limit of 180,000, though the worker is still
    // away.
    expect(await isOver(waiting, 1500)).toBe(true);
    phone.application.setState('active');
  });
});

test('a core that fails leaves the rest of the reading as it is', async () => {
  // The rejected reading becomes null, which the resolver answers with "undetermined". Location is
  // still granted from the earlier test in which the worker allows everything.
  jest.spyOn(attendanceCoreModule, 'getSystemPermissionStatus').mockRejectedValue(new Error('gone'));
  expect(await readPermissionSnapshot()).toMatchObject({ location: 'granted', exactAlarms: 'undetermined' });
});
