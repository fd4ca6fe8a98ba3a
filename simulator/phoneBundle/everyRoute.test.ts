/*
 * Signs a worker, a site chief and a manager in, each on a phone of their own, and then opens
 * every listed route by link in the one application that keeps running. A route has passed when
 * the router stands where it leads, no screen of the way there is left, and no text matches the
 * broken pattern.
 */
import { BROKEN, EMPTY_ROUTE, ON_THE_WAY, ROUTES, whereItLeads } from '../testing/routes';
import { DEMONSTRATION, PhoneWithBundle } from './phone';

const { ion, vasile, elena } = DEMONSTRATION.workers;

interface Router {
  store: { getRouteInfo(): { pathname: string } };
}

test.each([
  ['a worker', ion],
  ['a site chief', vasile],
  ['a manager', elena],
])('%s finds something on every route, and none ends the application', async (_, workerId) => {
  const phone = await PhoneWithBundle.switchOn();
  phone.allowEverything();
  await phone.signIn(workerId);
  await phone.consent();
  await phone.until(() => expect(phone.screen.has('home-ready-anchor')).toBe(true));

  const { store } = phone.require<Router>('/node_modules/expo-router/build/global-state/store.js');
  for (const route of ROUTES) {
    await phone.openLink(`kestrane://${route}`);
    await phone.until(() => {
      expect(store.getRouteInfo().pathname).toMatch(whereItLeads(route));
      expect(ON_THE_WAY.filter(phone.screen.has)).toEqual([]);
      if (route !== EMPTY_ROUTE) expect(phone.screen.texts()).not.toEqual([]);
    });
    // The route stands on both sides only so that a failure names it.
    expect([route, phone.screen.texts().filter((text) => BROKEN.test(text))]).toEqual([route, []]);
  }
  await phone.switchOff();
  expect([...phone.faults]).toEqual([]);
});
