/*
 * Checks how the service picks the surface on top from competing slots, and when it takes a route
 * for a new one. Each test has a service of its own, so no claims carry over.
 */
import { RouteVisibilityService } from './routeVisibilityService';

test('the highest claim is on top, and of two equal ones the one written last', () => {
  const service = new RouteVisibilityService();
  const topDialog = () => service.getSnapshot().topDialogId;

  service.setDialog('session_expired_modal', ' session_expired ', 400);
  service.setDialog('tabs_compliance_alert', 'alert', 450);
  expect(topDialog()).toBe('alert');
  // Null gives up the claim of this slot, and the lower one at 400 shows again.
  service.setDialog('tabs_compliance_alert', null, 450);
  expect(topDialog()).toBe('session_expired');

  service.setDialog('other', 'other', 400);
  expect(topDialog()).toBe('other');
  // The same values written again still count as the later write, which decides between two claims
  // of 400.
  service.setDialog('session_expired_modal', 'session_expired', 400);
  expect(topDialog()).toBe('session_expired');
  // A blank id is no claim, so even 900 does not put it on top.
  service.setDialog('blank', '  ', 900);
  expect(topDialog()).toBe('session_expired');
  expect(service.getSnapshot()).toMatchObject({ bannerId: null, topModalId: null });
});

test('the route changes only when it differs', () => {
  jest.useFakeTimers({ now: 1_000 });
  const service = new RouteVisibilityService();
  service.setRoute({ routeId: '/ore', screenId: 'ore' });
  jest.setSystemTime(2_000);
  // Equal once trimmed, so the time stays at 1000; the blank screen below becomes null, which is a
  // change.
  service.setRoute({ routeId: ' /ore ', screenId: 'ore' });
  expect(service.getSnapshot()).toMatchObject({ routeId: '/ore', screenId: 'ore', timestamp: 1_000 });
  service.setRoute({ routeId: '/ore', screenId: '  ' });
  expect(service.getSnapshot()).toMatchObject({ routeId: '/ore', screenId: null, timestamp: 2_000 });
});
