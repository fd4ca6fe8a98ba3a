/*
 * Tries the native half of the phone from the application's side, through its ports and through
 * code evaluated in its engine, while `phone.control` plays the world outside: time, taps,
 * permissions, network and faults. Each test has a new phone, opened before it and switched off
 * after it. Tests about a new start either kill the process and open it again or reload the
 * JavaScript.
 */
import { MINUTE, PhoneWithBundle } from './phone';

let phone: PhoneWithBundle;

beforeEach(async () => {
  phone = await PhoneWithBundle.switchOn({ startsApplication: false });
  await phone.open();
});
afterEach(() => phone.switchOff());

test('in the background timers wait until the application is in front again', async () => {
  const { application, time } = phone.control;
  const fired = () => phone.evaluate('fired');
  application.setState('background');
  phone.evaluate(
    'globalThis.fired = 0; setTimeout(() => { fired += 1; }, 10); setInterval(() => { fired += 10; }, 1000)',
  );
  await time.advance(MINUTE);
  expect(fired()).toBe(0);
  application.setState('active');
  // 11 is one run of the timeout and one of the interval, 1 + 10. The sixty seconds in the
  // background are not made up for with sixty runs.
  await phone.until(() => expect(fired()).toBe(11));
});

test('a restart begins with a new engine, and keeps what was stored', async () => {
  await phone.ports.keyValue.setItem('kept', 'yes');
  phone.evaluate('globalThis.isOld = true');
  void phone.ports.updates.reload();
  // The mark sits on the old engine's global object, so it is missing only once `evaluate` reaches
  // a new engine.
  await phone.until(() => expect(phone.evaluate('globalThis.isOld')).toBeUndefined());
  await phone.until(async () => expect(await phone.ports.keyValue.getItem('kept')).toBe('yes'));
});

test('keys are derived by the phone, and not by its slow engine', async () => {
  const { total } = phone.effort;
  const before = total.nativeCalls;
  await phone.ports.crypto.pbkdf2Sha256({ password: '1234', salt: 'salt', iterations: 1, length: 32 });
  expect(total.nativeCalls).toBe(before + 1);
});

test('a key-value store that cannot be opened at first keeps what it has', async () => {
  await phone.ports.keyValue.setItem('kept', 'yes');
  await phone.control.application.kill();
  // The three failures have to be used up by the time the first read is refused, because the
  // second read is expected to find the value.
  phone.control.storage.setFaults([{ store: 'keyValue', operation: 'open', times: 3, effect: 'fail' }]);
  await phone.open();
  await expect(phone.ports.keyValue.getItem('kept')).rejects.toThrow('Database Error');
  expect(await phone.ports.keyValue.getItem('kept')).toBe('yes');
});

test('a notice whose tap has started the application does not come back when its JavaScript starts anew', async () => {
  const notices = () => phone.ports.notifications.service()!;
  phone.control.permissions.set('notifications', 'granted');
  phone.control.application.setState('background');
  await notices().post({ identifier: 'leave', content: { title: 'Pleci?', body: '' }, trigger: { type: 'now' } });
  await phone.control.application.kill();
  // The tap comes while no process runs, so it is what the next `open` starts from.
  phone.control.notifications.tap('leave', 'confirm');
  await phone.open();
  expect(await notices().launchTap()).toMatchObject({ actionIdentifier: 'confirm' });
  await notices().forgetLaunchTap();

  phone.evaluate('globalThis.isOld = true');
  void phone.ports.updates.reload();
  // Waiting for the new engine matters here: the old one has just forgotten the tap, and asking it
  // would prove nothing about the new one.
  await phone.until(() => expect(phone.evaluate('globalThis.isOld')).toBeUndefined());
  expect(await notices().launchTap()).toBeNull();
});

test('camera, gallery and saving work also after the worker has chosen larger letters', async () => {
  phone.control.permissions.set('camera', 'granted');
  await phone.enlargeLetters();
  expect(await phone.ports.camera.takePhoto({ quality: 0.6 })).toMatchObject({ mimeType: 'image/jpeg' });
  expect(await phone.ports.camera.pickPhotos({ quality: 0.6, limit: 1 })).toHaveLength(1);
  expect(await phone.ports.savedFiles.create('contract.pdf', 'application/pdf')).toMatch(/^content:/);
});

test('nobody hears of a missing network before the phone has read it, nor where it cannot tell what kind it has', async () => {
  const { network } = phone.ports;
  const reports: unknown[] = [];
  const stop = network.subscribe(({ isConnected }) => reports.push(isConnected));
  expect(await network.fetch()).toMatchObject({ isConnected: true, isInternetReachable: true, type: 'wifi' });
  // One report and no more: a `false` sent ahead of the first reading would stand before it in the
  // list.
  expect(reports).toEqual([true]);
  stop();

  await phone.control.application.kill();
  phone.control.network.set({ type: 'unknown', isConnected: false, isInternetReachable: false });
  await phone.open();
  // Asked before the minute and awaited after it, so that the time passes while the question is
  // still open.
  const answer = phone.ports.network.fetch();
  await phone.control.time.advance(MINUTE);
  expect(await answer).toMatchObject({ isConnected: null, isInternetReachable: null });
});

test('an error that nobody catches ends the application', async () => {
  phone.evaluate("setTimeout(() => { throw new Error('lost'); }, 0)");
  // No fault has this text, so the wait cannot succeed. It can end only by being refused, and that
  // has to happen with the error that was thrown.
  await expect(phone.until(() => expect(phone.faults).toContain('nothing else'))).rejects.toThrow('lost');
  expect(phone.control.application.isRunning()).toBe(false);
});

test('what the engine has to do is counted', () => {
  const { total } = phone.effort;
  // `total` goes on counting in the same object, so its numbers are copied out before anything is
  // done.
  const { modules, nativeCalls } = total;
  phone.require('/src/utils/attempt.ts');
  phone.evaluate('expo.modules.ExpoCrypto.randomUUID()');
  expect(total).toEqual({ modules: modules + 1, nativeCalls: nativeCalls + 1 });
});

test('a native module or member that nobody gives is a fault', () => {
  // Reading the names is enough to be noted; nothing is called.
  phone.evaluate('expo.modules.NoSuchModule; expo.modules.ExpoSQLite.noSuchMember');
  expect([...phone.faults]).toEqual(['Nobody gives NoSuchModule', 'Nobody gives ExpoSQLite.noSuchMember']);
});
