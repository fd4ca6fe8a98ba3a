import { functions } from '@simulator/backend/functions';
import { timeOf } from '@simulator/panel/page/format';
import { ON_THE_WAY, ROUTES, whereItLeads } from '@simulator/testing/routes';
import { until } from '@simulator/testing/until';
import { monthOfDay } from '@/utils/calendarMonth';
import { toRomaniaDateKey } from '@/utils/romaniaDay';
import { DEMONSTRATION, HOUR, MINUTE, phoneInBrowser } from './phone';
import { followWhatIsSaid, readWhatIsSaid, wordsOf } from './said';

/** The chief of a site has a worker's lists, and some of his own. */
const { vasile } = DEMONSTRATION.workers;
const phone = phoneInBrowser();

/** How a page says that there is none, or nothing left to do. */
const NONE = [
  /^0\b(?!:)|\(0\)|· 0$/,
  /^Nici(o|un|una) |^Nimic |^Încă (nu ai|nicio) |^Nu (ai|sunt|există|s-au găsit|apar|ești trecut) |fără nicio/,
  /nu are (încă )?un |vor apărea aici|este liberă|nu mai e(ste)? (activ|disponibil)|\bsunt la zi\b/,
];

/** Said of what the phone itself keeps, and has read; or of no list at all. */
const KNOWN = [
  // His own attendance: the ledger has no visit of today.
  '0 min',
  'Nu sunt pontaje blocate',
  'Nu apar înregistrări blocate în lista disponibilă. Starea trimiterii se vede în Ore.',
  'Nimic în afara programului tău',
  'Nu ești conectat la internet acum.',
  'Nicio conversație disponibilă aici',
  // Nobody has named any: the route is opened without one.
  'Elementul nu mai este activ',
];

const loseAll = (targets: readonly string[]) => {
  for (const target of targets) phone.office.addFault({ target, fault: { do: 'drop', lost: 'request' } });
};

const NETWORKS = {
  'without a network': { cut: () => phone.control.network.disconnect(), waitMs: 1000 },
  'on a network that lets nothing through': { cut: () => loseAll(['*']), waitMs: 20_000 },
};

async function openEveryPage(network: keyof typeof NETWORKS): Promise<string[]> {
  const { cut, waitMs } = NETWORKS[network];
  await phone.kill();
  cut();
  await phone.open();
  await phone.part('home-ready-anchor').waitFor();
  for (const route of ROUTES) {
    await until(async () => {
      await phone.openLink(`kestrane://${route}`);
      await phone.page.waitForURL(({ pathname }) => whereItLeads(route).test(pathname), { timeout: 15_000 });
    });
    for (const screen of ON_THE_WAY) await phone.part(screen).waitFor({ state: 'detached' });
    await phone.pass(waitMs);
  }
  return (await readWhatIsSaid(phone.page)).ever;
}

/** Of "8h 4m" or "52 min". */
const minutesIn = (words = '') =>
  Number(/(\d+)h/.exec(words)?.[1] ?? 0) * 60 + Number(/(\d+) ?m/.exec(words)?.[1] ?? 0);

/** By the day of the month. */
function sumByDay(visits: [day: string | undefined, minutes: number][]): Record<number, number> {
  const days: Record<number, number> = {};
  for (const [day, minutes] of visits) if (minutes > 0) days[Number(day)] = (days[Number(day)] ?? 0) + minutes;
  return days;
}

/** Since when he is at work, and how many minutes he has worked on each day before, as each page tells it. */
async function readHours() {
  const read = async (page: string, id: string | RegExp) => {
    await phone.openLink(`kestrane://${page}`);
    const parts = phone.page.getByTestId(id).filter({ visible: true });
    await parts.first().waitFor();
    return parts.evaluateAll((all) =>
      (all as HTMLElement[]).map((part) => ({
        id: part.dataset.testid!,
        label: part.ariaLabel!,
        lines: part.innerText.split(/\n+/),
      })),
    );
  };
  const [hero] = await read('', 'home-hero');
  const [week] = await read('', 'rhythm-card');
  const [shift] = await read('pontaj', /^checked-(in|out)-status$/);
  const rows = await read('ore', 'hours-row');
  const dayOf = ({ lines: [, day] }: (typeof rows)[number]) => Number(day);
  // The newest stand first, and behind them those of the month before, as far as the phone has them.
  const monthBefore = rows.findIndex((row, at) => at > 0 && dayOf(row) > dayOf(rows[at - 1]!));
  const ofMonth = monthBefore < 0 ? rows : rows.slice(0, monthBefore);
  const cells = await read('calendar', /^day-/);
  const sinceOf = (part: typeof hero) => /\b(?:din|de la) (\d\d:\d\d)/.exec(part!.lines.join())?.[1];
  return {
    since: { home: sinceOf(hero), attendance: sinceOf(shift), hours: sinceOf(rows[0]) },
    isOpenInCalendar: cells.some(({ id }) => id.endsWith('-open')),
    monday: minutesIn(/luni ([^,.]+)/.exec(week!.label)?.[1]),
    daysOfMonth: Number(/(\d+) (?:de )?zi/.exec(week!.label)?.[1]),
    hours: sumByDay(ofMonth.map(({ lines: [, day, , worked] }) => [day, minutesIn(worked)])),
    calendar: sumByDay(
      cells
        .filter(({ id }) => !id.endsWith('-open'))
        .map(({ id, label }) => [id.split('-')[3], minutesIn(label.split('. ')[2])]),
    ),
  };
}

/** What all of them have to say. */
function hoursOfOffice() {
  const entries = phone.office.listEntries({ workerId: vasile });
  const since = timeOf(entries.find(({ checkOut }) => !checkOut)!.checkIn);
  const today = toRomaniaDateKey(phone.control.time.now());
  const worked = sumByDay(
    entries.flatMap(({ checkIn, checkOut }) => {
      const [day, minutes] = [toRomaniaDateKey(checkIn), ((checkOut ?? checkIn) - checkIn) / MINUTE];
      return monthOfDay(day) === monthOfDay(today) ? [[day.split('-')[2], minutes]] : [];
    }),
  );
  return {
    since: { home: since, attendance: since, hours: since },
    isOpenInCalendar: true,
    monday: worked[Number(today.split('-')[2]) - 1],
    daysOfMonth: Object.keys(worked).length,
    hours: worked,
    calendar: worked,
  };
}

beforeAll(async () => {
  phone.allowEverything();
  await followWhatIsSaid(phone.page);
  // Nothing but his sign-in comes through.
  loseAll(Object.keys(functions));
  await phone.handTo(vasile);
  await phone.consent();
  await phone.part('home-ready-anchor').waitFor();
});

afterEach(() => {
  phone.control.network.connect();
  phone.office.liftFault();
});

function testEveryPage(claim: string, known: readonly string[], hold?: () => Promise<unknown>): void {
  test.each(Object.keys(NETWORKS) as (keyof typeof NETWORKS)[])(`${claim}, %s`, async (network) => {
    const said = await openEveryPage(network);
    expect(said.length).toBeGreaterThan(300);
    const isFalse = (line: string) => {
      const words = wordsOf(line);
      return NONE.some((none) => none.test(words)) && !known.includes(words);
    };
    expect(said.filter(isFalse)).toEqual([]);
    await hold?.();
  });
}

describe('a phone that has none of his data', () => testEveryPage('says "none" only of what it has read', KNOWN));

describe('a phone that has a week of his data', () => {
  beforeAll(async () => {
    phone.office.liftFault();
    // He has come by the kiosk, and to each of the days before: his phone has recorded none of it.
    const cameAt = phone.control.time.now() - 2 * HOUR;
    phone.office.openEntry({ workerId: vasile, projectId: DEMONSTRATION.sites.aviatiei, checkIn: cameAt });
    await phone.kill();
    await phone.open();
    await phone.part('home-ready-anchor').waitFor();
    await phone.openPath('/ore');
    await phone.part('hours-row').nth(4).waitFor();
    await phone.pass(60_000);
  });

  // The office has told him of everything that there is, and the phone remembers.
  testEveryPage(
    'says "none" only of what it has read, and the same of his hours on each page',
    [...KNOWN, 'Nicio notificare nouă'],
    () => until(async () => expect(await readHours()).toEqual(hoursOfOffice())),
  );

  test('lets him name his sites in a dispute without a network', async () => {
    await phone.kill();
    phone.control.network.disconnect();
    await phone.openLink('kestrane://ore');
    await phone.part('hours-row').first().click();
    await phone.press('Contestă această zi');
    await phone.press(/^Locație greșită\./);
    await phone.page.getByRole('radio', { name: /Aviației/ }).waitFor();
  });

  test.each([
    ['/calendar', 'Actualizează istoricul', 'secureTimeEntries:getMyMonthEntriesPageForSession'],
    ['/verificare', 'Încearcă din nou', 'tasks:listSiteReviewQueueForSession'],
  ])('asks again at a press on %s when nobody has answered', async (path, button, name) => {
    loseAll(['*']);
    await phone.openPath(path);
    await phone.pass(25_000);
    await phone.button(button).waitFor();
    const lastAsked = () => phone.office.readJournal().findLast((entry) => entry.name === name)?.number ?? 0;
    const before = lastAsked();
    await phone.press(button);
    await until(() => expect(lastAsked()).toBeGreaterThan(before));
  });
});
