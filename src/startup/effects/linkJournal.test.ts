/*
 * Sends links through a DeepLinkIntake as the platform would and reads back what the diagnostics
 * journal kept of them. open does the common work: it replaces the platform's link source, starts
 * both halves of the intake, delivers one URL and waits for the expected number of new records.
 * The tests then compare kind, route and outcome, and look beyond the journal at incidents, the
 * run manifest and the startup trace.
 */
import '@simulator/testing/phone';
import { until } from '@simulator/testing/until';
import { links } from '#platform/links';
import { diagnosticsIncidentStore } from '@/services/diagnostics/incidents/store';
import { qaRunStore } from '@/services/diagnostics/qaRunStore';
import { runtimeDiagnosticsService } from '@/services/diagnostics/runtimeDiagnosticsService';
import { getStartupTraceSnapshot } from '@/services/foundation/startupCrashLogger';
import { useAuthStore } from '@/store/authStore';
import { DeepLinkIntake } from './deepLinks';
import { qaLinks as onDuty, type QaLinks } from './qaLinks';

const session = useAuthStore.getState();
const view = { session, hasScreens: false, pathname: '/ore', navigation: null, handoff: null };
const recorded = async () =>
  (await runtimeDiagnosticsService.getRecent({ source: 'root_layout', limit: 400 })).filter(
    ({ event }) => event === 'deep_link_transport',
  );

/** What the journal tells of a link that comes while the hours are shown. */
async function open(url: string, records = 1, ofTest: Partial<QaLinks> = {}) {
  const qaLinks = { ...onDuty, ...ofTest };
  // The journal outlives each test, so new records are told from old ones by their count.
  const earlier = (await recorded()).length;
  // No initial link, so whatever is recorded comes from the event below.
  jest.spyOn(links, 'initialUrl').mockResolvedValue(null);
  const subscribe = jest.spyOn(links, 'subscribe').mockReturnValue(() => undefined);
  const deepLinks = new DeepLinkIntake(() => undefined, qaLinks);
  deepLinks.followRoute.start(view);
  const stop = deepLinks.intake.start(view);
  // Spying again within one test returns the same mock with its earlier calls, so the listener of
  // this intake is the last one.
  subscribe.mock.calls.at(-1)![0](url);
  await until(async () => expect(await recorded()).toHaveLength(earlier + records));
  stop?.();
  return (await recorded()).slice(earlier);
}

afterEach(() => jest.restoreAllMocks());

// A path goes before the host as the route: automation/run gives "run", and an invitation in the
// app's own scheme gives just its redacted token, while over https the word "invite" is part of
// the path and stays.
test.each([
  ['kestrane://ore', 'ordinary', { unmatchedRoute: 'ore', matchedRoute: null }],
  ['kestrane://login', 'ordinary', { unmatchedRoute: 'login' }],
  ['kestrane://login?token=the-secret', 'auth', { matchedRoute: 'login' }],
  ['kestrane://invite/the-secret', 'auth', { parsedHostname: 'invite', matchedRoute: '[REDACTED]' }],
  ['https://orvanta.ro/invite/the-secret', 'auth', { matchedRoute: 'invite/[REDACTED]' }],
  ['kestrane://automation/run?preset=x', 'automation', { matchedRoute: 'run' }],
  ['kestrane://qa?qa_scenario=x', 'qa_disabled', { unmatchedRoute: 'qa' }],
])('%s leaves a record of the kind "%s", without its token', async (url, deepLinkKind, details) => {
  const [record] = await open(url);
  const shown = { activeRouteBefore: '/ore', deliverySource: 'event', maybeHandleInvoked: false };
  expect(record).toMatchObject({ routeId: '/ore', details: { deepLinkKind, ...shown, ...details } });
  // The whole record is searched, because describe also passes on the URL as it was received.
  expect(JSON.stringify(record)).not.toContain('the-secret');
});

test('a QA link begins its run; one that nobody could run becomes an incident', async () => {
  const run = jest.fn(async () => false);
  const capture = jest.spyOn(diagnosticsIncidentStore, 'captureIncident');
  const url = 'kestrane://pontaj?qa_scenario=x&runId=r1';
  const records = await open(url, 2, { isAllowed: () => true, asksFirst: () => false, run });
  // The first record is written before the scenario runs, with no result yet, and the second
  // carries the false that run returned.
  expect(records.map(({ runId, details }) => [runId, details?.runId, details?.maybeHandleResult])).toEqual([
    ['r1', 'r1', null],
    ['r1', 'r1', false],
  ]);
  await until(() =>
    expect(capture.mock.calls).toMatchObject([
      [{ class: 'route_handoff_failed', entityId: 'pontaj', sessionId: 'r1' }],
    ]),
  );
  expect(await qaRunStore.readManifest('r1')).toMatchObject({ status: 'active', scenarioId: 'x' });
});

// The two spellings put "qa" in the host and in the path; both must lead to the same screen.
test.each(['kestrane://qa?', 'kestrane:///qa/?'])('%s is left to its screen, which asks once', async (place) => {
  const run = jest.fn(async () => false);
  const [record] = await open(`${place}qa_scenario=x`, 1, { isAllowed: () => true, asksFirst: () => true, run });
  expect(record?.details).toMatchObject({ matchedRoute: 'qa', maybeHandleInvoked: false });
  expect(run).not.toHaveBeenCalled();
});

test('a link that cannot be followed is noted, and the next one is', async () => {
  const complain = jest.spyOn(console, 'error').mockImplementation();
  const run = () => Promise.reject(new Error('the scenario broke'));
  // Just one record is awaited: run rejects, so there is no result for a second one.
  await open('kestrane://pontaj?qa_scenario=x', 1, { isAllowed: () => true, asksFirst: () => false, run });
  await until(async () =>
    expect((await getStartupTraceSnapshot()).recentEntries.at(-1)).toMatchObject({ stage: 'deep_link_event_failed' }),
  );
  expect(complain).toHaveBeenCalled();
  // open resolves only when a further record has appeared, so awaiting it is the check.
  await open('kestrane://ore');
});
