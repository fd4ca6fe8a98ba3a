/*
 * Runs the news engine against a simulated phone and checks both places where its work shows: the
 * stored feed and the tray. A test gives tellNews one whole set of answers after another. The
 * first set is only a baseline, and a later one makes news where it differs from what was known
 * before. The order of the calls therefore matters, and most tests await one telling before they
 * start the next. The later tests break that calm on purpose, with a process that dies, answers
 * that overlap or are missing, a session that changes, and a network that is gone.
 */
import { phone } from '@simulator/testing/phone';
import { until } from '@simulator/testing/until';
import { mmkvStorage } from '@/database/mmkvStorage';
import { singleCalls } from '@/services/foundation/callNow';
import { useAuthStore } from '@/store/authStore';
import { useNotificationStore } from '@/store/notificationStore';
import { captureSession } from '@/store/signedIn';
import { getNotifications } from '@/utils/notifications';
import { tellNews } from './engine';
import { captureFeedOwner, notificationFeed } from './feed';
import { readFeedItem } from './readFeedItem';
import { BOGDAN, clearTray, idsInTray, QUIET_DAY, readStoredFeed, signInAs, startWithFeed } from './testing';
import { keepTrayTrue } from './tray';

/**
 * The answers of all sources together, in the shape that the engine takes them.
 */
type Answers = typeof QUIET_DAY;

const feed = () => notificationFeed.listNotifications();
/**
 * The session is captured when the telling starts. A test that renews the session afterwards thus
 * meets a telling that still holds the old one.
 */
const tell = (answers: Answers) => tellNews(answers, captureSession());
/**
 * One line for each item keeps the table below readable. A field that is undefined joins as
 * nothing, so an announcement, which has no route, shows two spaces between its last bars.
 */
const shownText = ({ type, title, body, route, accent }: Awaited<ReturnType<typeof feed>>[number]) =>
  [type, title, body, route, accent].join(' | ');

/** The same day with other rows in one source. */
function changed(source: string, rows: unknown): Answers {
  // A deep copy, because the rows are replaced in place and QUIET_DAY is shared by all tests.
  const day = structuredClone(QUIET_DAY) as never as Record<string, Record<string, unknown>>;
  // A source with a key of its own is replaced there. Any other name goes into the bootstrap
  // answer, which carries several sources at once.
  if (source in day) day[source] = rows as never;
  else Object.assign(day.bootstrap!, { [source]: rows });
  return day as never;
}

// Every test begins with an empty tray and with null for the stored feed, as on a phone where
// nothing was told yet. That is why the first telling in a test sets the baseline.
beforeEach(async () => {
  phone.permissions.set('notifications', 'granted');
  phone.application.setState('background');
  await clearTray();
  await startWithFeed(BOGDAN, null);
});

// The dispute is approved already in the first answer. Without a state to compare it with, it is
// taken as known and not as news.
test('who signs in for the first time is told nothing of what was there before', async () => {
  await tell(changed('disputes', [{ _id: 'd1', status: 'approved' }]));
  expect(await feed()).toEqual([]);
  expect(idsInTray()).toEqual([]);
});

/**
 * 21:00 UTC on 13 June is midnight of 14 June in Romania, three hours ahead in summer. The
 * expected titles say 14 June, so a label made from the UTC day would fail here.
 */
const entry = (payrollStatus: string, more = {}) => ({
  rows: [{ _id: 'e1', date: Date.UTC(2026, 5, 13, 21), payrollStatus, ...more }],
});
const schedules = (...each: object[]) => ({ allSchedules: each });
/**
 * The schedule that the cases vary: with another start time it counts as changed, and beside a
 * second project it must itself stay silent.
 */
const blocA = { projectName: 'Bloc A', scheduleType: 'fixed', fixedStartTime: '08:00' };
/**
 * The totals are in minutes and are told in whole hours, rounded to the nearest: 150 minutes are
 * 2.5 hours and read 3h, 89 minutes are 1.48 hours and read 1h.
 */
const month = (totals: object) => ({ periodMonthKey: '2026-06', month: totals });

// A row holds the source, its new rows and the texts expected from them. A row without a text,
// such as the entry with status none, expects silence. The month 2026-13 does not exist, so its
// title has to do without a name, and the missing totals leave the general body.
test.each<[source: string, rows: unknown, ...told: string[]]>([
  [
    'recentEntries',
    entry('approved'),
    'pontaj_approved | Orele de 14 iun. 2026 au fost aprobate | Intră la salariu. | /ore | green',
  ],
  [
    'recentEntries',
    entry('approved', { sourceCorrectionRevision: 1 }),
    'pontaj_approved | Orele de 14 iun. 2026 au fost aprobate | Firma a schimbat orele. Contestă dacă nu e corect. | /ore | amber',
  ],
  [
    'recentEntries',
    entry('rejected'),
    'pontaj_rejected | Orele de 14 iun. 2026 au fost respinse | Vezi detalii și contestă dacă nu e corect. | /ore | amber',
  ],
  ['recentEntries', entry('none')],
  [
    'disputes',
    [{ _id: 'd1', status: 'approved', type: 'missing_hours' }],
    'dispute_resolved | Contestația ta a fost acceptată | Ore lipsă · vezi detalii la Contestații | /contestatii | green',
  ],
  [
    'disputes',
    [{ _id: 'd1', status: 'rejected' }],
    'dispute_resolved | Răspuns la contestația ta | Responsabilul a răspuns — vezi detalii la Contestații. | /contestatii | neutral',
  ],
  [
    'materials',
    [{ _id: 'm1', status: 'ready', items: [{ materialName: 'Ciment' }] }],
    'material_status | Materialul tău e gata de ridicat | Ciment · la depozit | /materiale | blue',
  ],
  [
    'materials',
    [{ _id: 'm1', status: 'delivered', items: [] }],
    'material_status | Materialul a fost livrat | Vezi detalii la Materiale. | /materiale | blue',
  ],
  [
    'schedule',
    schedules({ ...blocA, fixedStartTime: '07:00' }),
    'schedule_changed | Programul tău la Bloc A s-a schimbat | Acum începe la 07:00. | / | indigo',
  ],
  [
    'schedule',
    schedules(blocA, { projectName: 'Bloc B' }),
    'schedule_new | Ai fost programat la Bloc B | Vezi programul tău. | / | indigo',
  ],
  [
    'leaves',
    { page: [{ _id: 'l1', status: 'approved', requestSource: 'worker_app' }] },
    'leave_resolved | Cererea ta de concediu a fost aprobată | Vezi detalii la Concedii. | /concedii | green',
  ],
  [
    'leaves',
    { page: [{ _id: 'l1', status: 'rejected', requestSource: 'office' }] },
    'leave_resolved | Concediul nu a fost aprobat | Vezi motivul la Concedii. | /concedii | neutral',
  ],
  [
    'tasks',
    {
      topRows: [
        { _id: 't1', status: 'done' },
        { _id: 't2', status: 'open', title: 'Tencuială' },
      ],
    },
    'task_new | Lucrare nouă: Tencuială | Vezi detalii. | /teren-detaliu | blue',
  ],
  [
    'payroll',
    month({ locked: true, workedMinutes: 150, payableMinutes: 89 }),
    'payroll_month | Pontajul lunii iunie e gata | 3h lucrate · 1h plătibile | /ore | green',
  ],
  [
    'payroll',
    { periodMonthKey: '2026-13', month: { status: 'finalized' } },
    'payroll_month | Pontajul lunii e gata | Vezi detalii la Ore. | /ore | green',
  ],
  [
    'announcements',
    [...QUIET_DAY.announcements, { _id: 'a2', title: '' }],
    'announcement | Anunț nou | Mesaj de la responsabil. |  | blue',
  ],
  [
    'documents',
    [{ id: 'x1', title: 'Fișa SSM', source: 'workerTraining', status: 'expired' }],
    'document_expiry | Fișa SSM a expirat | Reînnoiește-l cât mai curând. | /siguranta | amber',
  ],
  [
    'documents',
    [{ id: 'x1', title: 'Permis', source: 'driving', status: 'expiring' }],
    'document_expiry | Permis expiră curând | Reînnoiește-l din timp. | /documente-teren | amber',
  ],
])('a change in %s: %j', async (source, rows, ...told) => {
  // The quiet day has to come first. Without it the changed answer would itself be the baseline
  // and nothing would be told.
  await tell(QUIET_DAY);
  await tell(changed(source, rows));
  expect((await feed()).map(shownText)).toEqual(told);
  // The list, the tray and the unread count must agree, also when nothing was told.
  expect(idsInTray()).toHaveLength(told.length);
  expect(useNotificationStore.getState().unreadCount).toBe(told.length);
});

// Forty entries fall on twenty days, two on each, and both entries of a day share one notice. With
// the dispute that makes 21 items, of which the tray keeps 15.
test('of many news at once the newest stay in the tray, each once, and the list keeps all', async () => {
  // Watches the tray while the test runs. It has to be stopped at the end, or it would go on into
  // the tests that follow.
  const stop = keepTrayTrue();
  const month = (payrollStatus: string) =>
    changed('recentEntries', {
      rows: Array.from({ length: 40 }, (_, half) => ({
        ...{ _id: `e${half}`, payrollStatus },
        date: Date.UTC(2026, 4, 10 + Math.floor(half / 2)),
      })),
    });
  await tell(month('eligible'));
  await tell(changed('disputes', [{ _id: 'd1', status: 'approved', type: 'missing_hours' }]));
  await tell(month('approved'));
  const days = (await feed()).map(({ title }) => title);
  expect(days).toHaveLength(21);
  // The titles carry the day, so 21 different ones show that no day was told twice.
  expect(new Set(days).size).toBe(21);
  // The tray is cut down some time after the telling has ended, hence the wait. Both sides are
  // sorted because only the choice of items matters here, not their order.
  await until(async () =>
    expect(idsInTray().sort()).toEqual(
      (await feed())
        .slice(0, 15)
        .map(({ id }) => id)
        .sort(),
    ),
  );
  stop();
});

// Equal texts alone must not fold two notices into one. The id is made of the absence and its
// status, so l1 and l2 stay apart.
test('two requests for leave that are approved at once are told as two, though they read alike', async () => {
  const leaves = (status: string) =>
    changed('leaves', { page: ['l1', 'l2'].map((_id) => ({ _id, status, requestSource: 'worker_app' })) });
  await tell(leaves('pending'));
  await tell(leaves('approved'));
  expect((await feed()).map(({ id }) => id)).toEqual(['leave:l1#approved', 'leave:l2#approved']);
});

test('a leave that is taken back reads otherwise than one that was never granted', async () => {
  const leave = (status: string) => changed('leaves', { page: [{ _id: 'l1', status, requestSource: 'worker_app' }] });
  // One after the other, since the wording of the refusal depends on the approved state being
  // stored before it.
  for (const status of ['pending', 'approved', 'rejected']) await tell(leave(status));
  expect((await feed())[0]).toMatchObject({ title: 'Concediul tău nu mai este aprobat' });
});

test('a shift that is moved, moved back and moved again is told each time: the last notice is the one that holds', async () => {
  const at = (fixedStartTime: string) => changed('schedule', schedules({ ...blocA, fixedStartTime }));
  // Five answers make three notices: the first is the baseline, and the last repeats 07:00 and
  // changes nothing. The second move to 07:00 must not be taken for the first, though the two read
  // alike.
  for (const time of ['08:00', '07:00', '08:00', '07:00', '07:00']) await tell(at(time));
  expect((await feed()).map(({ body }) => body)).toEqual(
    ['07:00', '08:00', '07:00'].map((t) => `Acum începe la ${t}.`),
  );
  expect(idsInTray()).toHaveLength(3);
});

// The sources may list the same schedules in another order, which must not count as a change. One
// of the two falling away does count.
test('two schedules at one project are no news for as long as both stay as they are', async () => {
  const early = { ...blocA, fixedStartTime: '06:00' };
  await tell(changed('schedule', schedules(blocA, early)));
  await tell(changed('schedule', schedules(early, blocA)));
  expect(await feed()).toEqual([]);
  await tell(changed('schedule', schedules(blocA)));
  expect((await feed()).map(({ title }) => title)).toEqual(['Programul tău la Bloc A s-a schimbat']);
});

test('a worker without any schedule hears of the first one', async () => {
  // Null is an answer here: there is no schedule. It sets the baseline, so the schedule of the
  // quiet day is then told as new.
  await tell(changed('schedule', null));
  await tell(QUIET_DAY);
  expect((await feed()).map(({ title }) => title)).toEqual(['Ai fost programat la Bloc A']);
});

test('a process that dies while it tells news leaves them to the next one, which tells them once', async () => {
  await tell(QUIET_DAY);
  const service = getNotifications()!;
  const tray = () => phone.notifications.state().shown;
  const deaths: { stored: string | null; shown: ReturnType<typeof tray> }[] = [];
  // What a process that dies leaves is what was there before its next change.
  const remember = async () => void deaths.push({ stored: await readStoredFeed(), shown: tray() });
  // The real functions are taken before the spies replace them, so that the mocks can still do the
  // work after they have noted the state.
  const { setItem } = mmkvStorage;
  const { post } = service;
  jest.spyOn(mmkvStorage, 'setItem').mockImplementation((...args) => remember().then(() => setItem(...args)));
  jest.spyOn(service, 'post').mockImplementation((request) => remember().then(() => post(request)));
  const news = changed('disputes', [{ _id: 'd1', status: 'approved', type: 'missing_hours' }]);
  await tell(news);
  // The last state is that of a process that dies after everything was done.
  await remember();
  // The spies must go before the replay. Otherwise its own writes and posts would add to the list
  // of deaths while the loop below still walks through it.
  jest.restoreAllMocks();

  // Three changes and the end. The tray is still empty before the second change and holds the
  // notice before the third, so something is stored before the notice is shown.
  expect(deaths.map(({ shown }) => shown.length)).toEqual([0, 0, 1, 1]);
  // For each death the tray and the feed are put back as they were left, and the same news arrives
  // again. Whether it was already stored, shown or neither, one item must remain in both places.
  for (const { stored, shown } of deaths) {
    await clearTray();
    for (const { identifier, content } of shown) await post({ identifier, content, trigger: { type: 'now' } });
    await startWithFeed(BOGDAN, stored);
    await tell(news);
    expect((await feed()).map(({ id }) => id)).toEqual(['dispute:d1#approved']);
    expect(idsInTray()).toEqual(['dispute:d1#approved']);
  }
});

describe('whatever answers late, fails, or is cut off by a restart or a renewed session', () => {
  // These sources may be missing from an answer. Disputes and materials are not among them and
  // come every time.
  const LATE = ['leaves', 'announcements', 'documents', 'recentEntries', 'tasks', 'schedule', 'payroll'];
  /** One row in every source that becomes news, and one that was settled long ago. */
  const settled = {
    recentEntries: (status: string) => ({
      rows: [
        { _id: 'old', payrollStatus: 'approved' },
        { _id: 'new', payrollStatus: status },
      ],
    }),
    disputes: (status: string) => [
      { _id: 'old', status: 'approved' },
      { _id: 'new', status },
    ],
    materials: (status: string) => [
      { _id: 'old', status: 'approved' },
      { _id: 'new', status },
    ],
    leaves: (status: string) => ({
      page: [
        { _id: 'old', status: 'approved' },
        { _id: 'new', status },
      ],
    }),
    // A new announcement has no status to change. It becomes news by appearing, as does a new
    // task.
    announcements: (status: string) => [{ _id: 'old' }, ...(status === 'approved' ? [{ _id: 'new' }] : [])],
    tasks: (status: string) => ({ topRows: [{ _id: 'old' }, ...(status === 'approved' ? [{ _id: 'new' }] : [])] }),
    // The status is put in as the start time. Its text means nothing there, but a different one
    // makes the schedule a changed one.
    schedule: (status: string) => schedules({ projectName: 'old' }, { projectName: 'new', fixedStartTime: status }),
    documents: (status: string) => [
      { id: 'old', status: 'expired' },
      { id: 'new', status: status === 'approved' ? 'expired' : '' },
    ],
    // The only source with a single row: one month, which goes from open to finalized.
    payroll: (status: string) => month({ status: status === 'approved' ? 'finalized' : 'open' }),
  };
  const sources = Object.keys(settled) as (keyof typeof settled)[];

  // The order is drawn from the seed alone, so an order that fails can be run again by its number.
  test.each(Array.from({ length: 30 }, (_, seed) => seed + 1))('each news comes once, in order %d', async (seed) => {
    let state = seed * 2_654_435_761;
    // Gives a whole number from 0 up to, but not including, the given bound.
    const random = (below: number) => {
      state = (state * 1_103_515_245 + 12_345) % 2_147_483_648;
      return Math.floor((state / 2_147_483_648) * below);
    };
    // The sources whose news has happened by now. A source may be drawn twice, so twelve steps can
    // leave fewer than nine here.
    const told = new Set<string>();
    const answersOf = (silent: readonly string[]) => {
      const day: Record<string, unknown> = { bootstrap: { status: 'ok' } };
      for (const source of sources) {
        // Undefined stands for a source that has not answered. It must neither be read as empty
        // nor make the engine forget what it knew.
        const rows = silent.includes(source) ? undefined : settled[source](told.has(source) ? 'approved' : 'pending');
        if (source in QUIET_DAY) day[source] = rows;
        else (day.bootstrap as Record<string, unknown>)[source] = rows;
      }
      return day as never as Answers;
    };

    // All sources answer once with nothing settled, so that each has a baseline before its news
    // comes.
    await tell(answersOf([]));
    for (let step = 0; step < 12; step += 1) {
      told.add(sources[random(sources.length)]!);
      const silent = LATE.filter(() => random(2) === 0);
      // Answers follow one another faster than they are dealt with.
      const telling = [tell(answersOf(silent)), tell(answersOf(silent.slice(random(4))))];
      // Lets the tellings run for 0 to 59 turns of the microtask queue, so that the session
      // changes at a different point of their work each time.
      for (let turns = random(60); turns > 0; turns -= 1) await Promise.resolve();
      if (random(3) === 0) useAuthStore.setState({ sessionToken: `renewed-${step}` });
      if (random(3) === 0) signInAs(BOGDAN);
      // A telling that is cut off must still resolve: one that rejected would fail the test here.
      await Promise.all(telling);
    }
    // One full answer at the end, from which whatever was silent or cut off can still be told.
    await tell(answersOf([]));

    const ids = (await feed()).map(({ id }) => id);
    // One item for each source that had news, whatever was interrupted, and none for the rows that
    // were settled from the start.
    expect(ids).toHaveLength(told.size);
    expect(ids.filter((id) => id.includes('old'))).toEqual([]);
    expect(idsInTray().sort()).toEqual(ids.sort());
  });
});

test('an announcement that was read without a network is told to the office with the next news, once', async () => {
  await tell(QUIET_DAY);
  await tell(changed('announcements', [...QUIET_DAY.announcements, { _id: 'a2', title: 'Mâine', body: 'La 7' }]));
  const [item] = await feed();
  const confirm = jest.spyOn(singleCalls, 'mutation').mockResolvedValue(null);
  phone.network.disconnect();
  await readFeedItem(item!, captureFeedOwner()!);
  // News that comes while the network is away must not try to tell the office. Coming back online
  // does not do it by itself either.
  await tell(QUIET_DAY);
  phone.network.connect();
  expect(confirm).not.toHaveBeenCalled();
  // A slow server is not asked once more by each piece of news.
  let answer = (_: null) => {};
  // The promise stays open until the test answers it, so both tellings below run while the first
  // confirmation is still under way.
  confirm.mockReturnValue(new Promise((resolve) => (answer = resolve)));
  const telling = [tell(QUIET_DAY), tell(QUIET_DAY)];
  await until(() => expect(confirm).toHaveBeenCalled());
  await feed();
  answer(null);
  await Promise.all(telling);
  // Once more after the office has answered: a confirmation that went through is not sent again.
  await tell(QUIET_DAY);
  expect(confirm.mock.calls.map(([, args]) => args.announcementId)).toEqual(['a2']);
  confirm.mockRestore();
});
