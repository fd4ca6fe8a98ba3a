/*
 * Runs the startup effects as a whole against a made-up view of the router and the session. Each
 * test calls start, then changes the view with show or goTo and moves fake time forward. What
 * happened is read from the opened tokens, the startup trace or spies on the services. The tests
 * share the view, the effects and a position in the trace, which the hooks and start renew.
 */
import { phone } from '@simulator/testing/phone';
import { appState } from '#platform/appState';
import { links } from '#platform/links';
import { routeVisibilityService } from '@/services/foundation/routeVisibilityService';
import { getStartupTraceSnapshot } from '@/services/foundation/startupCrashLogger';
import { offlineSyncService } from '@/services/offlineSync/offlineSyncService';
import { authTransitionTelemetryService } from '@/services/workerSession/authTransitionTelemetryService';
import { useAuthStore } from '@/store/authStore';
import { getNotifications } from '@/utils/notifications';
import { holdEarlyLinks } from '../earlyLinks';
import type { NavigationState } from '../navigation';
import { beginStartupHandoff, getPendingStartupHandoff } from '../startupHandoff';
import { createStartupEffects, type ShellView, type StartupEffects } from '.';

const TOKEN = 'secret-token';

let effects: StartupEffects;
/**
 * The listener that subscribed last: the early holder before start, the intake after it.
 */
let openLink: (url: string) => void;
let openedTokens: string[];
let view: ShellView;
/**
 * The trace grows across tests, so this position is carried on and not reset.
 */
let seenEntries = 0;

/**
 * Builds the nested state from the innermost name outwards: '__root', '(tabs)', 'index' gives a
 * root route that holds the tabs, which hold the index. Without names only the key remains.
 */
function navigationTo(...names: string[]): NavigationState {
  const nested = names.reduceRight<NavigationState | undefined>(
    (state, name) => ({ index: 0, routes: [{ name, state }] }),
    undefined,
  );
  return { key: 'root', ...nested };
}

/**
 * Merges the change into the last view and reads the pending hand-off anew, so show({}) is enough
 * to tell the effects of one that has just begun.
 */
function show(next: Partial<ShellView>): void {
  view = { ...view, ...next, handoff: getPendingStartupHandoff() };
  effects.show(view);
}

const goTo = (pathname: string, ...names: string[]) =>
  show({ pathname, hasScreens: true, navigation: navigationTo('__root', ...names) });

/**
 * Returns the entries since the last call and moves the position on, so a second call does not see
 * them again.
 */
async function stagesSince() {
  const { recentEntries } = await getStartupTraceSnapshot();
  const fresh = recentEntries.slice(seenEntries);
  seenEntries = recentEntries.length;
  return fresh;
}

/**
 * Begins like a cold start: session loading, nobody signed in, no screens and no route.
 */
async function start(initialUrl: string | null = null): Promise<void> {
  jest.spyOn(links, 'initialUrl').mockResolvedValue(initialUrl);
  openedTokens = [];
  effects = createStartupEffects((token) => openedTokens.push(token));
  const session = { ...useAuthStore.getState(), isLoading: true, isAuthenticated: false };
  view = { session, hasScreens: false, pathname: null, navigation: null, handoff: null };
  show({});
  // Moves no time, but lets the promise of the initial URL and what follows it settle.
  await jest.advanceTimersByTimeAsync(0);
}

beforeEach(async () => {
  jest.useFakeTimers();
  jest.spyOn(links, 'subscribe').mockImplementation((listener) => {
    openLink = listener;
    return () => undefined;
  });
  // Skips what earlier tests left in the trace.
  await stagesSince();
});

afterEach(() => {
  // Ends the effects of this test, so that they do not carry on into the next one.
  effects.stop();
  jest.restoreAllMocks();
});

describe('a sign-in link', () => {
  const afterwards = (ms: number) => jest.advanceTimersByTimeAsync(ms);

  test.each([
    ['kestrane://login?token=secret-token'],
    ['kestrane:///login?token=secret-token'],
    ['kestrane://invite/secret-token'],
    ['https://orvanta.ro/invite/secret-token'],
  ])('%s opens the magic-link screen when the router did not, and leaves its token in no log', async (url) => {
    // Console output is caught too, because a token could leak there as well as into the trace.
    const printed = ['log', 'warn', 'error'].map((level) => jest.spyOn(console, level as 'log').mockImplementation());
    await start();
    goTo('/', '(tabs)', 'index');
    openLink(url);
    // An event link waits 175 ms: at 174 nothing may be open, and one more millisecond opens the
    // screen.
    await afterwards(174);
    expect(openedTokens).toEqual([]);
    await afterwards(1);
    expect(openedTokens).toEqual([TOKEN]);

    // The same link again, with more than its wait allowed: the token has been settled, so the
    // list stays at one.
    openLink(url);
    await afterwards(1_000);
    expect(openedTokens).toEqual([TOKEN]);

    // Puts the token into the path itself, so that the logs of route changes are tested for it as
    // well.
    goTo(`/invite/${TOKEN}`, 'invite/[token]');
    const entries = await stagesSince();
    expect(entries.map(({ stage }) => stage)).toEqual(
      expect.arrayContaining(['deep_link_magic_link_fallback_route', 'deep_link_magic_link_duplicate_token_ignored']),
    );
    // The token is looked for in the trace, the console, the telemetry events and the visibility
    // snapshot.
    const kept = [entries, printed.map(({ mock }) => mock.calls), authTransitionTelemetryService.getRecentEvents()];
    expect(JSON.stringify([...kept, routeVisibilityService.getSnapshot()])).not.toContain(TOKEN);
  });

  test('without its token opens nothing, and is noted for support', async () => {
    await start();
    goTo('/', '(tabs)', 'index');
    openLink('kestrane://login?token=');
    // Far longer than the 175 ms wait, so an empty list means that no opening was planned.
    await afterwards(1_000);
    expect(openedTokens).toEqual([]);
    expect((await stagesSince()).map(({ stage }) => stage)).toContain('deep_link_magic_link_ignored_empty_token');
  });

  test('that started the application waits for the screens', async () => {
    await start(`kestrane://invite/${TOKEN}`);
    // However long the start takes, the wait does not run without screens. It begins with the goTo
    // below and lasts 325 ms for an initial link, hence 324 and 1.
    await afterwards(5_000);
    expect(openedTokens).toEqual([]);
    goTo('/', 'index');
    await afterwards(324);
    expect(openedTokens).toEqual([]);
    await afterwards(1);
    expect(openedTokens).toEqual([TOKEN]);
    expect(JSON.stringify(await stagesSince())).not.toContain(TOKEN);
  });

  // The three rows differ in what started the application: nothing, an older link, or the same
  // link. In the second the router already shows the magic-link screen, but for the old token, so
  // the new one must still be opened. In the third that screen is the right one, and nothing more
  // is opened.
  test.each([
    ['is not lost', null, '/login', [TOKEN]],
    ['wins over the older one that started the application', 'kestrane://login?token=old', '/magic-link', [TOKEN]],
    ['is used once when it also started the application', `kestrane://login?token=${TOKEN}`, '/magic-link', []],
  ])('that comes before the first screen %s', async (_what, initialUrl, pathname, opened) => {
    // Must come before openLink, which then reaches the early holder instead of an intake that
    // does not exist yet.
    holdEarlyLinks();
    openLink(`kestrane://login?token=${TOKEN}`);
    await start(initialUrl);
    goTo(pathname, pathname.slice(1));
    await afterwards(1_000);
    expect(openedTokens).toEqual(opened);
  });

  test('that started the application on the magic-link screen is used once', async () => {
    let tellUrl: (url: string) => void = () => undefined;
    await start();
    effects.stop();
    jest.spyOn(links, 'initialUrl').mockReturnValue(
      new Promise((told) => {
        tellUrl = told;
      }),
    );
    goTo('/magic-link', 'magic-link');
    // The URL is told only when the magic-link screen is already showing. No change of route can
    // mark the link as routed any more, so the intake has to look at the current path when the
    // link arrives.
    tellUrl(`kestrane://login?token=${TOKEN}`);
    await afterwards(50);
    // The router leaves the screen before the 325 ms are over, so at the end of the wait only the
    // mark tells that the link was routed.
    goTo('/', '(tabs)', 'index');
    await afterwards(1_000);
    expect(openedTokens).toEqual([]);
  });

  test('that the router opened is used once, however fast the sign-in was', async () => {
    await start();
    goTo('/', '(tabs)', 'index');
    openLink(`kestrane://login?token=${TOKEN}`);
    // The router asks first, too, whether the link may open anything.
    await afterwards(0);
    goTo('/magic-link', 'magic-link');
    // The screen is left after 50 of the 175 ms, as after a very fast sign-in. The path at the end
    // of the wait is '/', and only the mark prevents a second opening.
    await afterwards(50);
    goTo('/', '(tabs)', 'index');
    await afterwards(1_000);
    // A token that the router used is remembered too, so the repeated link is a duplicate.
    openLink(`kestrane://login?token=${TOKEN}`);
    await afterwards(1_000);
    expect(openedTokens).toEqual([]);
  });

  test('gives way to a later one', async () => {
    await start();
    goTo('/', '(tabs)', 'index');
    openLink('kestrane://login?token=first');
    // The second link comes while the first still waits, replaces it and starts a wait of its own.
    await afterwards(100);
    openLink('kestrane://login?token=second');
    await afterwards(1_000);
    expect(openedTokens).toEqual(['second']);
  });

  test.each([
    'kestrane://login',
    'kestrane://login?token=%20',
    'kestrane://login?token=a&token=b',
    'kestrane://invite',
    'kestrane://invite/a%2Fb',
    'kestrane://invite/%E0%A',
    'kestrane://invite/a/b',
    'kestrane://ore',
    'kestrane://',
    '%',
  ])('without a usable token is left to the router: %s', async (url) => {
    await start();
    goTo('/', '(tabs)', 'index');
    // The route stays at '/', so a link that yielded a token would have opened the screen within
    // the second.
    openLink(url);
    await afterwards(1_000);
    expect(openedTokens).toEqual([]);
  });
});

describe('the hand-off of the entry route', () => {
  // Keeps only the stages of the hand-off, so that the exact lists below do not depend on the rest
  // of the trace.
  const handoffStages = async () =>
    (await stagesSince()).filter(({ stage }) => stage.startsWith('entry_route_handoff')).map(({ stage }) => stage);

  test('is completed by the screen that it names', async () => {
    await start();
    goTo('/', 'index');
    beginStartupHandoff({ targetRoute: '/(tabs)', details: { reason: 'signed_in' } });
    // The hand-off is kept outside the view, so the effects learn of it only with the next show.
    show({});
    // The path is /pontaj, yet it lies within the (tabs) group that the hand-off names, and this
    // completes it.
    goTo('/pontaj', '(tabs)', 'pontaj');
    expect(getPendingStartupHandoff()).toBeNull();
    show({});
    // Twice the 2.5 s limit: a timer left running would add a stalled stage to the list.
    await jest.advanceTimersByTimeAsync(5_000);
    expect(await handoffStages()).toEqual(['entry_route_handoff_completed']);
  });

  test('is given up 2.5 s after the last change of the route', async () => {
    await start();
    goTo('/', 'index');
    beginStartupHandoff({ targetRoute: '/(tabs)' });
    show({});
    await jest.advanceTimersByTimeAsync(2_000);
    // Changes the route at 2,000 ms without reaching the target, which starts the 2,500 ms again.
    // Had it not, the hand-off would be gone 500 ms later, well before the 2,499 checked below.
    goTo('/terms', 'terms');
    await jest.advanceTimersByTimeAsync(2_499);
    expect(getPendingStartupHandoff()).not.toBeNull();
    await jest.advanceTimersByTimeAsync(1);
    expect(getPendingStartupHandoff()).toBeNull();
    expect(await handoffStages()).toEqual(['entry_route_handoff_stalled']);
  });
});

test('the trail of a start names what happened, in order', async () => {
  await start();
  goTo('/', 'index');
  show({ session: { ...view.session, isLoading: false } });
  // Three views are shown, and each leaves a state change. The initial URL resolves between the
  // first and the second, because start lets promises settle before it returns.
  expect((await stagesSince()).map(({ stage }) => stage)).toEqual([
    'root_layout_nav_mounted',
    'root_layout_nav_state_change',
    'startup_initial_url_resolved',
    'root_layout_nav_state_change',
    'root_layout_nav_state_change',
    'root_layout_ready_to_render_stack',
  ]);
});

test('a signed-in worker on a route that nobody planned for leaves a warning, on the main tabs none', async () => {
  const capture = jest.spyOn(authTransitionTelemetryService, 'captureEvent');
  await start();
  const warnings = () => capture.mock.calls.filter(([{ severity }]) => severity === 'warning');
  goTo('/kiosk', 'kiosk');
  // The route stays the same and only the sign-in is new, so the warning must come from the change
  // of session.
  show({ session: { ...view.session, isAuthenticated: true } });
  expect(warnings()).toHaveLength(1);
  goTo('/pontaj', '(tabs)', 'pontaj');
  goTo('/concedii', 'concedii');
  // The calls are counted from the beginning, so a count still at one means that neither of the
  // two later routes added a warning.
  expect(warnings()).toHaveLength(1);
});

test('what runs beside the screens goes on under a renewed token, and begins anew for the next worker', async () => {
  await start();
  const signedIn = (workerId: string, sessionToken: string, sessionGeneration: number) => {
    const user = { id: workerId, workerId, companyId: 'firma' } as never;
    const session = {
      isLoading: false,
      isAuthenticated: true,
      hasTrackingConsent: true,
      trackingConsentAccepted: false,
    };
    // The token and the generation vary separately: a renewed token keeps generation 1, while the
    // next worker brings generation 2.
    return { ...view.session, ...session, user, workerId, sessionToken, sessionGeneration };
  };
  show({ session: signedIn('ion', 'first', 1) });
  // Spied on only after the first sign-in, so the subscriptions of that one are not counted.
  const begun = jest.spyOn(appState, 'subscribe');
  show({ session: signedIn('ion', 'renewed', 1) });
  expect(begun).not.toHaveBeenCalled();
  show({ session: signedIn('ana', 'of Ana', 2) });
  expect(begun).toHaveBeenCalled();
});

test('consent is asked for once it is needed, and never again once it is known', async () => {
  await start();
  const loadTrackingConsent = jest.fn(async () => undefined);
  const session = { ...view.session, isAuthenticated: true, hasTrackingConsent: null, loadTrackingConsent };
  show({ session });
  // A new object with the same content: consent is still unknown, but it must not be asked for
  // again.
  show({ session: { ...session } });
  // False is an answer as well; only null means that it is not known yet.
  show({ session: { ...session, hasTrackingConsent: false } });
  expect(loadTrackingConsent).toHaveBeenCalledTimes(1);
});

test('attendance is sent by itself from the sign-in on, unless the worker has left meanwhile', async () => {
  // Replaced at each call of initialize, so it finishes the newest one.
  let finish = () => {};
  const initialize = () =>
    new Promise<void>((done) => {
      finish = done;
    });
  jest.spyOn(offlineSyncService, 'initialize').mockImplementation(initialize);
  const startAutoSync = jest.spyOn(offlineSyncService, 'startAutoSync').mockImplementation();
  const stopAutoSync = jest.spyOn(offlineSyncService, 'stopAutoSync').mockImplementation();
  await start();
  const signedIn = { ...view.session, isAuthenticated: true, hasTrackingConsent: true };
  const signedOut = { ...signedIn, isAuthenticated: false };

  show({ session: signedIn });
  // Forgets the calls made so far, so that the count below belongs to the sign-out alone.
  stopAutoSync.mockClear();
  show({ session: signedOut });
  expect(stopAutoSync).toHaveBeenCalledTimes(1);
  // The initialisation that began for the signed-in worker ends only after he has left; its
  // continuation must not start the sending.
  finish();
  await jest.advanceTimersByTimeAsync(0);
  expect(startAutoSync).not.toHaveBeenCalled();

  // Signing in again shows that the earlier sign-out does not block the sending for good.
  show({ session: signedIn });
  finish();
  await jest.advanceTimersByTimeAsync(0);
  expect(startAutoSync).toHaveBeenCalledTimes(1);
});

test.each([
  ['synchronises at once when the background’s pass is long past', false, 1],
  ['leaves it at what the background has just brought', true, 0],
])('an application that is opened in a process of the background %s', async (_what, isUpToDate, passes) => {
  // Stands for a process in which the background has already initialised the service;
  // restoreAllMocks puts the property back.
  jest.replaceProperty(offlineSyncService, 'initialized', true);
  jest.spyOn(offlineSyncService, 'isUpToDate').mockResolvedValue(isUpToDate);
  jest.spyOn(offlineSyncService, 'startAutoSync').mockImplementation();
  // The pass fails on purpose: only the number of calls matters, and the effect has to bear the
  // rejection.
  const sync = jest.spyOn(offlineSyncService, 'sync').mockRejectedValue(new Error('It is asked, and no more'));
  await start();
  show({ session: { ...view.session, isAuthenticated: true, hasTrackingConsent: true } });
  await jest.advanceTimersByTimeAsync(0);
  expect(sync).toHaveBeenCalledTimes(passes);
});

test('the alarms for the next working day go with the worker, however he left', async () => {
  const scheduled = () => phone.notifications.state().scheduled.map(({ identifier }) => identifier);
  // Posts an alarm one hour ahead, which stays scheduled because the test moves time by
  // milliseconds only.
  const plan = () =>
    getNotifications()!.post({
      identifier: 'schedule-alarm-2026-06-16',
      content: { title: 'Mâine lucrezi', body: '' },
      trigger: { type: 'date', at: Date.now() + 3_600_000 },
    });
  const settle = () => jest.advanceTimersByTimeAsync(10);

  await plan();
  await start();
  await settle();
  // While the session is loading, nobody knows yet whether the worker is signed in, so the alarm
  // has to stay.
  expect(scheduled()).toHaveLength(1);
  // Loading has ended with nobody signed in, and now the alarm must go.
  show({ session: { ...view.session, isLoading: false } });
  await settle();
  expect(scheduled()).toEqual([]);

  const worker = (id: string) => ({ user: { id, workerId: id, companyId: 'c' } as never, workerId: id });
  // From here the store itself changes, not the view. The settle that follows lets the effects of
  // this sign-in finish before the new alarm is planned.
  useAuthStore.setState({ isAuthenticated: true, ...worker('ion') });
  await settle();
  await plan();
  // One worker follows another without a sign-out between them, and the alarm of the first must
  // still go.
  useAuthStore.setState(worker('ana'));
  await settle();
  expect(scheduled()).toEqual([]);
  // The store outlives the test, so the worker is taken out of it again.
  useAuthStore.setState({ isAuthenticated: false, user: null, workerId: null });
});
