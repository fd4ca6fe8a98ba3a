/*
 * Takes app state and notifications through the simulated phone: a change of state reaches its
 * subscriber at once, and a dated notification is shown only after the phone's time has moved on
 * to it.
 */
import { appState } from '#platform/appState';
import { clock } from '#platform/clock';
import { notifications } from '#platform/notifications';
import { phone } from '../../simulator/testing/phone';

test('smoke', async () => {
  const seen: string[] = [];
  appState.subscribe((s) => seen.push(s));
  phone.application.setState('background');
  expect(seen).toEqual(['background']);
  phone.permissions.set('notifications', 'granted');
  const service = notifications.service()!;
  await service.post({ content: { title: 'a', body: 'b' }, trigger: { type: 'date', at: clock.now() + 60_000 } });
  expect(await service.shown()).toEqual([]);
  phone.time.advance(60_000);
  // The advance is not awaited, so 20 ms of real time let its effects settle before the list is
  // read.
  await new Promise((r) => setTimeout(r, 20));
  expect(await service.shown()).toMatchObject([{ content: { title: 'a' } }]);
});
