/*
 * Tests the home screen as a whole, through the texts, labels and buttons a worker meets. The
 * outside world is a few variables and fakes: now is the time, answer.current is what the server
 * says, and ledger holds the attendance rows. A test sets these before it shows the screen, then
 * changes them to see what the open screen does. The setup before each test puts the shared values
 * back, so tests do not lean on each other's order.
 */
import { phone } from '@simulator/testing/phone';
import { act, screen, waitFor } from '@testing-library/react-native';
import { router } from 'expo-router';
import { isValidElement, Profiler } from 'react';
import { clock } from '#platform/clock';
import { keyValue } from '#platform/keyValue';
import { press, showSignedIn, waitUntilGone } from '@/components/testing';
import { offlineDb } from '@/database/asyncStorageDb';
import { findOfflineV2Store } from '@/database/findLedger';
import * as officialCopy from '@/database/offlineV2/officialAttendanceMirrorRepository';
import { singleCalls } from '@/services/foundation/callNow';
import { convex } from '@/services/foundation/convex';
import { keepHomeDashboard } from '@/services/hours/homeDashboard';
import { phoneRow } from '@/services/hours/testing';
import * as bridge from '@/services/mobileAgent/bridge';
import { notificationFeed } from '@/services/notifications/feed';
import { BOGDAN, CARMEN, signInAs } from '@/services/notifications/testing';
import { offlineSyncService } from '@/services/offlineSync/offlineSyncService';
import { giveUpRefused } from '@/services/refusals';
import { pendingSubmissionsService } from '@/services/submissions';
import { BOOTSTRAP_QUERY } from '@/services/workerSession/mobileSessionBootstrap';
import { clearBootstrapCache } from '@/services/workerSession/mobileSessionBootstrapCache';
import { replaceOfficeFollowers } from '@/services/workerSession/officeAnswer';
import { useAuthStore } from '@/store/authStore';
import { romaniaWallTimeToInstant } from '@/utils/romaniaDay';
import { officeTime } from '@/utils/time';
import { HomeScreen } from './HomeScreen';

// Nothing really navigates; the tests read from push which route was asked for.
jest.mock('expo-router', () => ({ router: { push: jest.fn() } }));
// Only the search for the store is replaced. The bare mock returns undefined until the setup
// before each test makes it return the ledger.
jest.mock('@/database/findLedger', () => ({
  ...jest.requireActual('@/database/findLedger'),
  findOfflineV2Store: jest.fn(),
}));

// The exports are the real ones, copied into a plain object so that jest.spyOn can replace one of
// them later. The __esModule mark lets the namespace import hand out this same object, so the spy
// and the screen's code meet on it.
jest.mock('@/database/offlineV2/officialAttendanceMirrorRepository', () => ({
  __esModule: true,
  ...jest.requireActual('@/database/offlineV2/officialAttendanceMirrorRepository'),
}));
// Copied for the same reason: the setup and the last test spy on the bridge's calls.
jest.mock('@/services/mobileAgent/bridge', () => ({
  __esModule: true,
  ...jest.requireActual('@/services/mobileAgent/bridge'),
}));

// The cards of pay and rhythm tell when they are drawn.
const mockDrawn = jest.fn();
// Jest lifts this call above the imports and lets the factory use an outer variable only if its
// name begins with mock. The variable is touched when a card is drawn, by which time it has been
// set.
jest.mock('@/components/hours/CardButton', () => {
  const { CardButton } = jest.requireActual('@/components/hours/CardButton');
  return {
    CardButton(props: { testID: string }) {
      mockDrawn(props.testID);
      return <CardButton {...props} />;
    },
  };
});

/**
 * The 10th is a Wednesday, so yesterday and the 8th, used further down, fall in the same week.
 */
const [YESTERDAY, TODAY] = ['2026-06-09', '2026-06-10'];
/**
 * Noon on the Romanian clock, whatever the time zone of the machine that runs the tests.
 */
const NOON = romaniaWallTimeToInstant(TODAY, 12);
/**
 * The tests look for 90h 0m, which is payableMinutes: 5400 / 60 = 90. The 6000 worked minutes
 * would read 100h, so the two cannot be mistaken for each other.
 */
const ANSWER = {
  status: 'ok',
  generatedAt: NOON,
  dashboardStats: { todayHours: 0 },
  payroll: { periodMonthKey: '2026-06', month: { workedMinutes: 6000, payableMinutes: 5400, paidDays: 11 }, days: [] },
};
/**
 * The answer sits in a holder so that the faked query finds the current one at each call, and a
 * test can swap it with replaceProperty.
 */
const answer: { current: object } = { current: ANSWER };
const NO_MESSAGES = { messages: [], remoteAvailable: true };

let now: number;
let isServerHeard: boolean;
const ledger = {
  listAttendanceHistory: jest.fn(),
  getLatestAttendanceHistoryEntry: async () => null,
  getOpenEntryForWorker: jest.fn(),
};

beforeAll(() => replaceOfficeFollowers({ home: keepHomeDashboard }));
beforeEach(() => {
  // The clock's fake reads now at each call, so a test moves time simply by assigning to it; that
  // is why it must be set back here.
  [now, isServerHeard] = [NOON, true];
  answer.current = ANSWER;
  clearBootstrapCache();
  jest.spyOn(clock, 'now').mockImplementation(() => now);
  // Only the bootstrap query under Bogdan's token gets the answer. Any other token or query gets
  // undefined, which stands for a server that has not answered yet. The listener is never called,
  // so a changed answer is noticed only when the result is asked for again.
  jest.spyOn(convex, 'watchQuery').mockImplementation((name, args) => ({
    localQueryResult: () =>
      (isServerHeard && name === BOOTSTRAP_QUERY && args?.sessionToken === 'token-of-bogdan'
        ? answer.current
        : undefined) as never,
    onUpdate: () => () => undefined,
  }));
  // A real wake or read would outlive its test, and reach for a server after the last one.
  jest.spyOn(bridge, 'handleMobileAgentRelease1Wake').mockResolvedValue({ status: 'disabled' } as never);
  jest.spyOn(bridge, 'getMobileAgentRelease1Conversation').mockResolvedValue(NO_MESSAGES as never);
  jest.mocked(findOfflineV2Store).mockReturnValue(ledger as never);
  ledger.listAttendanceHistory.mockResolvedValue({ rows: [], nextCursor: null });
  ledger.getOpenEntryForWorker.mockResolvedValue(null);
});

// Takes off the spies and replaced properties; the setup puts the common ones on again.
afterEach(() => jest.restoreAllMocks());

// The read fails until the test replaces the fake, so the later figure of 4h 0m can come only from
// a new read after the press.
test('an unreadable ledger is not a free day, and a press reads it again', async () => {
  ledger.listAttendanceHistory.mockRejectedValue(new Error('database is locked'));
  await showSignedIn(<HomeScreen />);
  await screen.findByText('PONTAJ INDISPONIBIL');
  ledger.listAttendanceHistory.mockResolvedValue({ rows: [phoneRow(TODAY, 7, 4)], nextCursor: null });
  await press(/PONTAJ INDISPONIBIL/);
  await screen.findByLabelText('ZI ÎNCHEIATĂ. Ore azi: 4h 0m');
});

// Not all rows of this table are arrays, so Jest passes each one whole, as a single argument. The
// last case therefore reaches the test as a list that holds one null.
test.each([{}, 'none', [null]])('home opens though the office has sent %j for the days of the month', async (days) => {
  answer.current = { ...ANSWER, payroll: { ...ANSWER.payroll, days } };
  await showSignedIn(<HomeScreen />);
  await screen.findByLabelText(/^Ritmul tău\./);
});

// The same word labels two buttons, told apart by the sign after it: a full stop for the row of
// refused work, a comma for the quick access tile with a count. No comma label means that the
// refused item was not counted as a task.
test('what the office has refused is told before all work, and is no open task, until it is corrected or given up', async () => {
  await showSignedIn(<HomeScreen />);
  const dispute = { type: 'missing_hours', date: officeTime.now(), message: 'Lipsesc ore' } as const;
  const refused = await pendingSubmissionsService.enqueue('dispute', dispute, BOGDAN);
  act(() => pendingSubmissionsService.noteRefused(refused));
  await press('Lucrări. 1 nu s-a trimis');
  expect(screen.queryByRole('button', { name: /^Lucrări, / })).toBeNull();
  expect(router.push).toHaveBeenCalledWith('/teren?open=refused');
  await act(() => giveUpRefused(refused.id));
  await waitUntilGone(() => screen.queryAllByRole('button', { name: /^Lucrări\. / }));
});

test('hours that wait for a newer version say so', async () => {
  // The status object is changed in place, so the listeners must be told afterwards for the screen
  // to notice.
  const show = (waitingForUpdateCount: number) =>
    act(() => {
      Object.assign(offlineSyncService.status, { waitingForUpdateCount });
      offlineSyncService.notifyListeners();
    });
  await showSignedIn(<HomeScreen />);
  expect(screen.queryByText('Actualizare necesară')).toBeNull();
  show(2);
  expect(screen.getByText(/^Actualizează aplicația la ultima versiune/)).toBeTruthy();
  // Every tab says it then, over its own page.
  act(() => useAuthStore.setState({ upgradeRequired: true }));
  expect(screen.queryByText('Actualizare necesară')).toBeNull();
  act(() => useAuthStore.setState({ upgradeRequired: false }));
  // The service outlives the test, so its count is set back to zero for the next ones.
  show(0);
});

// The finished visit gives 4 hours and the one open since ten gives 2 at noon, hence 6h 0m. Ten
// seconds later the screen has ticked but neither card is drawn again; a full minute after noon
// both figures read 6h 1m.
test('the seconds of a second visit store nothing and draw no card again; its minutes reach card and week alike', async () => {
  const running = phoneRow(TODAY, 10, null);
  ledger.listAttendanceHistory.mockResolvedValue({ rows: [running, phoneRow(TODAY, 5, 4)], nextCursor: null });
  const { localEntryId: entryId, checkIn: checkInTs } = running;
  ledger.getOpenEntryForWorker.mockResolvedValue({ ...running, entryId, checkInTs, checkOutTs: null });
  // Keeps hold of the promise's resolver, so that the test itself decides when the read of the
  // official copy ends.
  let readCopy = () => {};
  const copy = jest.spyOn(officialCopy, 'listOfficialAttendanceMirror').mockReturnValue(
    new Promise((read) => {
      readCopy = () => read({ rows: [], nextCursor: null, complete: true, verifiedAt: NOON });
    }),
  );
  const ticked = jest.fn();
  await showSignedIn(
    <Profiler id="home" onRender={ticked}>
      <HomeScreen />
    </Profiler>,
  );
  await screen.findByLabelText('ÎN TURĂ · BLOC A. Ore azi: 6h 0m');
  await screen.findByLabelText(/^Ritmul tău. Săptămâna asta: 6h 0m/);
  await waitFor(() => expect(copy).toHaveBeenCalled());

  const stored = jest.spyOn(keyValue, 'setItem');
  mockDrawn.mockClear();
  // It comes last, and has nothing to add.
  await act(async () => readCopy());
  // Forgets the renders so far. The wait below then proves that a new tick took place; without it,
  // the check that no card was drawn could pass because nothing had happened yet.
  ticked.mockClear();
  now += 10_000;
  await waitFor(() => expect(ticked).toHaveBeenCalled());
  expect(mockDrawn).not.toHaveBeenCalled();

  // With the ten seconds before, this makes 60,000 milliseconds, the first full minute.
  now += 50_000;
  await screen.findByLabelText(/^Ritmul tău. Săptămâna asta: 6h 1m/);
  screen.getByLabelText('ÎN TURĂ · BLOC A. Ore azi: 6h 1m');
  // Only the pay card is checked here, since the rhythm card has to be drawn again for its new
  // minute.
  expect(mockDrawn).not.toHaveBeenCalledWith('salary-card');
  expect(stored.mock.calls.filter(([key]) => key.startsWith('@home_dashboard'))).toEqual([]);
});

// The plan covers today alone, with one shift from 13:00 to 16:30. It is shown at noon and must be
// gone at 17:00, with no new answer from the server.
test('nobody is sent any longer to a shift that has ended while he looked at the screen', async () => {
  const shift = {
    ...{ projectId: 'bloc', assignmentId: 'a', projectName: 'Bloc A' },
    startTime: '13:00',
    endTime: '16:30',
  };
  const days = [{ dayKey: TODAY, status: 'scheduled', shifts: [shift] }];
  const datedPlan = { version: 1, coverage: 'complete', fromDayKey: TODAY, throughDayKey: TODAY, days };
  const projects = { rows: [{ _id: 'bloc', name: 'Bloc A' }] };
  jest.replaceProperty(answer, 'current', { ...ANSWER, schedule: { datedPlan }, projects });
  await showSignedIn(<HomeScreen />);
  await screen.findByText('13:00–16:30');
  // Whoever does not answer has then been given up.
  await act(() => phone.time.advance(60_000));
  screen.getByText('13:00–16:30');
  // Moving now changes only what the clock says; advancing the timers is what makes the open
  // screen look at it. The earlier advance left the clock at noon, so the shift stayed.
  now = romaniaWallTimeToInstant(TODAY, 17);
  await act(() => phone.time.advance(60_000));
  expect(screen.queryByText('13:00–16:30')).toBeNull();
});

// The sites share one name and differ only in _id, so a count that merged equal names would not
// reach sixty.
test('whoever manages sixty sites reads that he has sixty', async () => {
  const rows = Array.from({ length: 60 }, (_, index) => ({
    _id: `site-${index}`,
    name: 'Bloc',
    status: 'in_executie',
  }));
  jest.replaceProperty(answer, 'current', { ...ANSWER, projects: { rows } });
  await showSignedIn(<HomeScreen />);
  await screen.findByRole('button', { name: 'Locații, 60' });
});

/**
 * Gives each of two days 24 location stamps, five minutes apart from 08:00 to 09:55, while the
 * ledger has no attendance for them. The stored snooze is removed before the screen is shown,
 * since a day put off by an earlier test would be missing from the two.
 */
async function showTwoSuspectDays(): Promise<void> {
  const stamps = [YESTERDAY, '2026-06-08'].flatMap((day) =>
    Array.from({ length: 24 }, (_, index) => ({
      timestamp: romaniaWallTimeToInstant(day, 8, index * 5),
      projectId: 'bloc',
    })),
  );
  jest.spyOn(offlineDb, 'listLocationSampleStampsInRange').mockResolvedValue(stamps);
  await keyValue.removeItem('@discrepancy_snooze_v1:firma-1:bogdan');
  await showSignedIn(<HomeScreen />);
  await screen.findByText('2 zile incomplete');
}

// The later day is offered first. Once its complaint has been sent, the card moves on to Monday
// without a press on the put-off button.
test('a day that he has complained of is not asked for again', async () => {
  jest.spyOn(singleCalls, 'mutation').mockResolvedValue({ success: true });
  await showTwoSuspectDays();
  await press('marți, 9 iunie · reclamă orele');
  await press(/^Ore lipsă/);
  await press('Trimite contestația');
  await screen.findByText('Contestație trimisă');
  await screen.findByText('luni, 8 iunie · reclamă orele');
});

test('pay, suspect days and what was put off belong to one worker', async () => {
  await showTwoSuspectDays();
  await press('Nu acum');
  await screen.findByText('luni, 8 iunie · reclamă orele');
  // Only the day that was put off is stored, with the time until which it rests: 86,400,000
  // milliseconds, or 24 hours, after noon.
  expect(JSON.parse((await keyValue.getItem('@discrepancy_snooze_v1:firma-1:bogdan'))!)).toEqual({
    [YESTERDAY]: NOON + 86_400_000,
  });

  // The server has not answered for her: without its entries every day would look unrecorded.
  act(() => signInAs(CARMEN));
  // Matches the pay figure or the label of a suspect day. It is a function so that each check
  // searches the screen as it is at that moment.
  const traces = () => screen.queryAllByLabelText(/90h 0m|incomplet[ăe]:/);
  expect(traces()).toEqual([]);
  // The first check catches anything left over right after the switch. This wait lets her own
  // state settle, and the second check shows that nothing of his came back with it.
  await screen.findByText('LIBER');
  expect(traces()).toEqual([]);

  // With the server silent and the bootstrap cache emptied, his pay can come only from what the
  // phone has kept. The single trace below is that pay, so no suspect day is shown beside it.
  isServerHeard = false;
  clearBootstrapCache();
  act(() => signInAs(BOGDAN));
  await screen.findByLabelText(/90h 0m aprobate pentru salariu/);
  expect(traces()).toHaveLength(1);
});

/** What moves still changes its style. */
const drawn = () =>
  JSON.stringify(screen.toJSON(), (name, value) => (name === 'style' || isValidElement(value) ? null : value));

// The faked server knows only the old token, so under the renewed one it stays silent. The screen
// must hold on to what it shows.
test('a renewed token changes and reads nothing, and every door still opens', async () => {
  ledger.listAttendanceHistory.mockResolvedValue({ rows: [phoneRow(TODAY, 7, 4)], nextCursor: null });
  await showSignedIn(<HomeScreen />);
  await screen.findByLabelText('ZI ÎNCHEIATĂ. Ore azi: 4h 0m');
  await screen.findByLabelText(/90h 0m aprobate pentru salariu/);
  // The picture for comparison may be taken only when nothing is loading any more; a part that
  // arrived later would look like a change made by the token.
  await waitUntilGone(() => screen.queryAllByLabelText(/^Se încarcă/));
  const shown = drawn();
  ledger.listAttendanceHistory.mockClear();
  // The server has not answered under it yet.
  act(() => useAuthStore.setState({ sessionToken: 'renewed' }));
  expect(drawn()).toBe(shown);
  expect(ledger.listAttendanceHistory).not.toHaveBeenCalled();
  await press('Toate mesajele');
  expect(router.push).toHaveBeenLastCalledWith('/conversatii');
});

// Three reads fail and each has its own note. Only conversations and notifications are then
// repaired, while the field subjects go on failing, which is why the last pattern leaves out the
// note on works.
test('news that cannot be read is said to be so, and a retry that succeeds takes the notes away', async () => {
  const failure = new Error('database is locked');
  const office = jest.spyOn(bridge, 'getMobileAgentRelease1Conversation').mockRejectedValue(failure);
  jest.spyOn(bridge, 'listMobileAgentRelease1FieldSubjects').mockRejectedValue(failure);
  const feed = jest.spyOn(notificationFeed, 'listNotifications').mockRejectedValue(failure);
  await showSignedIn(<HomeScreen />);
  await screen.findByText('Conversațiile nu pot fi actualizate acum.');
  await screen.findByText('Notificările nu pot fi actualizate acum.');
  await screen.findByText(/^Lucrările nu pot fi actualizate acum/);

  office.mockResolvedValue(NO_MESSAGES as never);
  feed.mockResolvedValue([]);
  await press('Încearcă din nou');
  await waitUntilGone(() => screen.queryAllByText(/^(Conversațiile|Notificările) nu pot|^Se încarcă/));
});
