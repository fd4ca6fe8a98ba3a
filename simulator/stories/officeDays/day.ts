import type { EntryVerdict } from '../../backend/controls/payroll';
import type { DEMONSTRATION } from '../../backend/demonstration/ids';
import { createDice } from '../../testing/dice';

/**
 * Who records a worker's attendance: the phone's core, the core by his published hours, he himself, the site's kiosk, or
 * both that and the core.
 */
const KINDS = ['automatic', 'scheduled', 'byHand', 'atKiosk', 'noticedAtKiosk'] as const;
/** From this day on all that is told below can happen. The days before it stay as they were, to be played again. */
const FIRST_FULL_DAY = 301;
/** And from this one on the core watches whoever comes by the kiosk, and either phone loses the net for itself. */
const FIRST_DAY_SEEN_TWICE = 1001;
/** From this one on the office thinks again: it decides reviews during the day, and takes back what it has ordered. */
const FIRST_DAY_OF_SECOND_THOUGHTS = 3001;
/** And from this one on the clock of one of the phones is wrong, for the whole day or a part of it. */
const FIRST_DAY_OF_WRONG_CLOCKS = 4001;
/** From this one on whoever comes by the kiosk, and is noticed by his phone, often passes it on his way in or out. */
const FIRST_DAY_OF_PASSING_BY = 9001;
/** From this one on nobody opens the application before he has to: what the office changes, the phone learns by itself. */
const FIRST_DAY_IN_POCKET = 10_001;
/** From this one on the firm grants a lunch break, and whoever is still needed after his hours stays on. */
const FIRST_DAY_WITH_LUNCH = 20_001;
/** From this one on every other worker works by night, and a month may end meanwhile. */
const FIRST_DAY_OR_NIGHT = 100_001;
/** And from this one on it is told from the evening before, and the office changes whether he works at all. */
const FIRST_DAY_OF_PLANS = 200_001;
/** From this one on it changes a plan twice in an evening. */
const FIRST_DAY_OF_TWO_PLANS = 300_001;
/** And from this one on as many work otherwise: at several sites, in two shifts, for twelve hours. */
const FIRST_DAY_OF_OTHER_WORK = 400_001;
export type Kind = (typeof KINDS)[number];
export type Site = keyof typeof DEMONSTRATION.sites;

/** Whose day it is, and the hours that the office has published for him. */
export const WORKERS = {
  automatic: { name: 'ion', site: 'aviatiei', from: 8 * 60, until: 17 * 60 },
  scheduled: { name: 'andrei', site: 'titan', from: 7 * 60, until: 15 * 60 + 30 },
  byHand: { name: 'mihai', site: 'aviatiei', from: 7 * 60, until: 16 * 60 },
  atKiosk: { name: 'mihai', site: 'aviatiei', from: 7 * 60, until: 16 * 60 },
  noticedAtKiosk: { name: 'ion', site: 'aviatiei', from: 8 * 60, until: 17 * 60 },
} as const satisfies Record<
  Kind,
  { name: keyof typeof DEMONSTRATION.workers; site: Site; from: number; until: number }
>;

/** When he is to work, in minutes of the date on which it begins. They count on over midnight: "26:10" is ten past two. */
export interface Shift {
  dayKey: string;
  from: number;
  until: number;
}

type WorkersAct =
  | { do: 'come'; to: Site; passesKiosk?: true }
  | { do: 'go'; passesKiosk?: true; isNear?: true }
  | { do: 'look' }
  /** After his hours he says that he works on. */
  | { do: 'stayOn' }
  /** On his way home he says that he has finished. */
  | { do: 'finish' }
  /** He writes what he has done of his task, and leaves its hours as they are proposed or types his own. */
  | { do: 'beginReport'; hours?: string }
  | { do: 'sendReport' }
  /** He has something to fetch from the site, and does not work. */
  | { do: 'fetchTools' };

/**
 * Android may end the application while it is in the background, or the worker does. It may also die while it writes: at
 * one of its next writes, and what happens just then is tried again by the next process. The kiosk has the same net.
 */
type PhonesAct =
  | { do: 'loseSignal' | 'findSignal'; phone?: 'own' | 'kiosk' }
  | { do: 'setClock'; wrongByMinutes: number; phone: 'own' | 'kiosk' }
  | { do: 'endApplication' }
  | { do: 'dieWriting'; afterWrites: number; phone: 'own' | 'kiosk' };

/** All that the office can do from its panel, but for its decisions on reviews. What needs a visit takes the worker's latest. */
export type OfficesAct =
  | { do: 'bookArrival'; minutesAgo: number }
  | { do: 'bookVisit'; minutesAgo: number; minutes: number }
  | { do: 'correctArrival' | 'correctDeparture'; byMinutes: number }
  | { do: 'endVisit' }
  | { do: 'withdrawVisit' }
  | { do: 'moveToOtherSite' }
  | { do: 'judge'; verdict: EntryVerdict }
  | { do: 'deductBreak'; minutes: number }
  | { do: 'withdrawHours' }
  | { do: 'makeManual' | 'makeAutomatic' }
  | { do: 'moveArea' }
  | { do: 'publishHours'; from: string; until: string; isElsewhere?: true }
  | { do: 'takeOffSite' }
  | { do: 'takeOutOfFirm' | 'takeBackIntoFirm' }
  | { do: 'forbidOwnCheckIn' | 'allowOwnCheckIn' }
  | { do: 'giveLeaveDay' | 'takeBackLeave' | 'cancelShift' }
  | { do: 'endSession' }
  | { do: 'changePin'; pin: string };

export type Happening = { at: string } & (WorkersAct | PhonesAct | OfficesAct | { do: 'decideReviews' });

/** One day of one worker. What is in review, the office decides in the one way or the other, in the evening at the latest. */
export interface Day {
  kind: Kind;
  shift: Shift;
  happenings: Happening[];
  decision: 'adopt_phone' | 'keep_official';
  /** So many minutes after he has left for lunch his phone still awaits him. */
  lunchBreak?: number;
  /** The shift before, with an hour outside. He works from Monday to Friday. */
  hasWorkedBefore?: boolean;
  /** Where it is other than `WORKERS` has it. */
  plan?: PlannedStay[];
}

export interface PlannedStay {
  site: Site;
  from: number;
  until: number;
}

const LUNCH = 12 * 60;
const EVENING = 20 * 60;
export const DAY_MINUTES = 24 * 60;
/** A night is lived as a day is, so much later. */
const NIGHT_IS_LATER_BY = 14 * 60;

export const isByNight = ({ until }: Shift) => until > DAY_MINUTES;

export const clockTime = (minute: number) =>
  [Math.floor(minute / 60), minute % 60].map((part) => String(part).padStart(2, '0')).join(':');

function kindOf(number: number): Kind {
  if (number >= FIRST_DAY_IN_POCKET) return KINDS[number % 2]!;
  if (number >= FIRST_DAY_OF_PASSING_BY) return 'noticedAtKiosk';
  if (number >= FIRST_DAY_OF_SECOND_THOUGHTS) return KINDS[number % KINDS.length]!;
  if (number >= FIRST_DAY_SEEN_TWICE) return 'noticedAtKiosk';
  return KINDS[number % (number >= FIRST_FULL_DAY ? 4 : 3)]!;
}

function shiftOf(number: number, kind: Kind): Shift {
  const { from, until } = WORKERS[kind];
  if (number < FIRST_DAY_OR_NIGHT) return { dayKey: '2026-06-16', from, until };
  const dayKey = number % 3 === 0 ? '2026-06-30' : '2026-06-16';
  return number % 2 === 0 ? { dayKey, from: 22 * 60, until: 30 * 60 } : { dayKey, from, until };
}

/** The same number always tells the same day. */
export function tell(number: number): Day {
  if (number >= FIRST_DAY_OF_OTHER_WORK && number % OTHER_WORK.length > 0) return tellOtherWork(number);
  if (number >= FIRST_DAY_OF_PLANS) return tellPlanned(number);
  const told = number >= FIRST_DAY_WITH_LUNCH ? tellWithLunch(number) : tellUsual(number);
  const shift = shiftOf(number, told.kind);
  if (number < FIRST_DAY_OR_NIGHT) return { shift, ...told };
  return { shift, ...told, happenings: withReport(told.happenings, shift, number), hasWorkedBefore: true };
}

/** Of some days he reports his work: at once, or just before he goes to work again. */
function withReport(happenings: Happening[], { from, until }: Shift, number: number): Happening[] {
  const { below, oneIn } = createDice(number + 2 ** 24);
  if (oneIn(2)) return happenings;
  const began = from + 60 + below(until - from);
  const sent = oneIn(2) ? began + 20 + below(120) : from + DAY_MINUTES - 180 + below(90);
  return inOrder([
    ...happenings,
    { at: clockTime(began), do: 'beginReport', ...(oneIn(3) && { hours: '2:30' }) },
    { at: clockTime(sent), do: 'sendReport' },
  ]);
}

function tellUsual(number: number): Omit<Day, 'shift'> {
  const { below, oneIn, anyOf } = createDice(number);
  const isFull = number >= FIRST_FULL_DAY;
  const kind = kindOf(number);
  const { site, from, until } = WORKERS[kind];
  const between = (earliest: number, latest: number) => earliest + below(latest - earliest);
  const happenings: Happening[] = [];
  const note = (minute: number, act: WorkersAct | PhonesAct | OfficesAct) =>
    happenings.push({ at: clockTime(minute), ...act });

  note(between(from - 5, from + 20), { do: 'come', to: site });
  if (oneIn(3)) {
    note(between(LUNCH - 15, LUNCH), { do: 'go' });
    note(between(LUNCH + 35, LUNCH + 60), { do: 'come', to: site });
  }
  note(between(until - 30, until + 15), { do: 'go' });

  for (let looks = 1 + below(3); looks > 0; looks -= 1) note(between(from, EVENING), { do: 'look' });
  for (let ends = below(3); ends > 0; ends -= 1) note(between(from, EVENING), { do: 'endApplication' });
  if (oneIn(2)) {
    const lost = between(from - 30, until);
    note(lost, { do: 'loseSignal' });
    note(lost + 20 + below(300), { do: 'findSignal' });
  }

  const officeActs: (() => OfficesAct)[] = [
    () => ({ do: 'bookArrival', minutesAgo: below(90) }),
    () => ({ do: 'bookVisit', minutesAgo: 120 + below(240), minutes: 60 + below(240) }),
    () => ({ do: 'correctArrival', byMinutes: anyOf([-30, -15, 15, 30]) }),
    () => ({ do: 'correctDeparture', byMinutes: anyOf([-60, -30, 30]) }),
    () => ({ do: 'endVisit' }),
    () => ({ do: 'withdrawVisit' }),
    () => ({ do: 'moveToOtherSite' }),
    () => ({ do: 'judge', verdict: anyOf(['approved', 'rejected', 'blocked_review', 'locked_paid'] as const) }),
    () => ({ do: 'deductBreak', minutes: 30 }),
    () => ({ do: 'withdrawHours' }),
    () => ({ do: 'makeManual' }),
  ];
  if (isFull) {
    const moved = (minute: number) => clockTime(minute + anyOf([-60, 0, 60]));
    officeActs.push(
      () => ({ do: 'publishHours', from: moved(from), until: moved(until) }),
      () => ({ do: 'takeOffSite' }),
      () => ({ do: kind === 'atKiosk' ? 'takeOutOfFirm' : 'takeOffSite' }),
      () => ({ do: 'forbidOwnCheckIn' }),
      () => ({ do: 'giveLeaveDay' }),
    );
  }
  const mostActs = kind === 'noticedAtKiosk' ? below(2) : 1 + below(2);
  for (let acts = mostActs; acts > 0; acts -= 1) note(between(from, EVENING), anyOf(officeActs)());

  const decision = anyOf(['adopt_phone', 'keep_official'] as const);
  const withNet = kind === 'noticedAtKiosk' ? withTwoNets : withoutNet;
  const isOfficeRestless = number >= FIRST_DAY_OF_SECOND_THOUGHTS && number < FIRST_DAY_OF_PASSING_BY;
  if (isOfficeRestless) happenings.push(...secondThoughts(kind, number));
  const day = inOrder(withNet(happenings, kind, number));
  const livedThrough = isFull ? withDeath(day, kind, number) : day;
  if (number >= FIRST_DAY_IN_POCKET) return { kind, happenings: inPocket(livedThrough, kind, number), decision };
  if (number >= FIRST_DAY_OF_PASSING_BY) return { kind, happenings: passingBy(livedThrough, number), decision };
  const areClocksWrong = number >= FIRST_DAY_OF_WRONG_CLOCKS;
  return { kind, happenings: areClocksWrong ? withWrongClock(livedThrough, kind, number) : livedThrough, decision };
}

function tellWithLunch(number: number): Omit<Day, 'shift'> {
  const { below, oneIn, anyOf } = createDice(number);
  const kind = KINDS[number % KINDS.length]!;
  const { site } = WORKERS[kind];
  const shift = shiftOf(number, kind);
  const { from, until } = shift;
  const later = isByNight(shift) ? NIGHT_IS_LATER_BY : 0;
  const [noon, evening] = [LUNCH + later, EVENING + later];
  const lunchBreak = anyOf([0, 30, 45]);
  const between = (earliest: number, latest: number) => earliest + below(latest - earliest);
  const happenings: Happening[] = [];
  const note = (minute: number, act: WorkersAct | PhonesAct | OfficesAct) =>
    happenings.push({ at: clockTime(minute), ...act });
  const leaveFor = (minute: number, minutes: number, away: { isNear?: true; passesKiosk?: true }) => {
    note(minute, { do: 'go', ...away });
    note(minute + minutes, { do: 'come', to: site, ...(away.passesKiosk && { passesKiosk: true }) });
  };
  const passesKiosk = kind === 'noticedAtKiosk' ? { passesKiosk: true as const } : {};

  note(between(from - 5, from + 20), { do: 'come', to: site });
  const lunch = anyOf(['at the site', 'away', 'at home'] as const);
  const wished = lunch === 'away' ? between(10, 35) : between(30, 75);
  // Whoever comes back just as his break is over may have come in time or not.
  const minutes = Math.abs(wished - lunchBreak) < 8 ? lunchBreak + 12 : wished;
  const saysNothing = oneIn(2) ? passesKiosk : {};
  if (lunch !== 'at the site') {
    leaveFor(between(noon - 15, noon + 30), minutes, { ...saysNothing, ...(lunch === 'away' && { isNear: true }) });
  }

  const isNeeded = oneIn(2);
  const end = isNeeded ? until + between(70, 200) : between(until - 60, until + 15);
  if (isNeeded && kind !== 'atKiosk') note(between(until + 2, until + 30), { do: 'stayOn' });
  const isSeen = kind !== 'byHand' && kind !== 'atKiosk';
  if (isNeeded && isSeen && oneIn(2)) {
    leaveFor(between(until + 35, end - 25), between(8, 16), { ...passesKiosk, isNear: true });
  }
  note(end, { do: 'go' });
  if (!isNeeded && isSeen && oneIn(2)) note(end + between(5, 30), { do: 'finish' });

  for (let looks = 1 + below(2); looks > 0; looks -= 1) note(between(from, evening), { do: 'look' });
  for (let ends = below(3); ends > 0; ends -= 1) note(between(from, evening), { do: 'endApplication' });
  if (oneIn(3)) {
    const lost = between(from - 30, until);
    note(lost, { do: 'loseSignal' });
    note(lost + between(20, 200), { do: 'findSignal' });
  }
  if (oneIn(3)) {
    const acts: OfficesAct[] = [
      { do: 'correctArrival', byMinutes: anyOf([-30, -15, 15, 30]) },
      { do: 'judge', verdict: anyOf(['approved', 'rejected', 'blocked_review'] as const) },
      { do: 'deductBreak', minutes: 30 },
    ];
    note(between(from, evening), anyOf(acts));
  }
  const decision = anyOf(['adopt_phone', 'keep_official'] as const);
  return { kind, happenings: inOrder(happenings), decision, lunchBreak };
}

const OTHER_WORK = ['plain', 'atSites', 'inTwoShifts', 'forTwelveHours'] as const;
/** Those of a day at several sites, each with its way to the next. */
const STAYS = [
  { from: 8 * 60, until: 11 * 60 },
  { from: 11 * 60 + 45, until: 14 * 60 },
  { from: 14 * 60 + 45, until: 17 * 60 },
];

function tellOtherWork(number: number): Day {
  const { below, oneIn, anyOf } = createDice(number);
  const work = OTHER_WORK[number % OTHER_WORK.length]!;
  const between = (earliest: number, latest: number) => earliest + below(latest - earliest);
  const happenings: Happening[] = [];
  const note = (minute: number, act: WorkersAct | PhonesAct | OfficesAct) =>
    happenings.push({ at: clockTime(minute), ...act });
  const stay = (site: Site, came: number, left: number) => {
    note(came, { do: 'come', to: site });
    note(left, { do: 'go' });
  };

  const seen = ['automatic', 'noticedAtKiosk', 'byHand'] as const;
  const kind: Kind = work === 'forTwelveHours' ? anyOf(['atKiosk', 'noticedAtKiosk']) : anyOf(seen);
  const site: Site = WORKERS[kind].site;
  const plan: PlannedStay[] = [];
  if (work === 'atSites') {
    const other: Site = 'titan';
    const sites = anyOf([
      [site, other],
      [other, site],
      [site, other, site],
    ] as const);
    plan.push(...sites.map((one, place) => ({ site: one, ...STAYS[place]! })));
    // In any order: nobody looks before the hours of a site at which he was to be later.
    const visited = oneIn(2) ? sites : sites.toReversed();
    for (const [place, one] of visited.entries()) {
      const { from, until } = STAYS[place]!;
      stay(one, between(from + 1, from + 15), between(until - 20, until));
    }
  } else if (work === 'inTwoShifts') {
    plan.push({ site, from: 10 * 60, until: 14 * 60 }, { site, from: 18 * 60, until: 23 * 60 });
    for (const { from, until } of plan) stay(site, between(from - 15, from + 10), between(until - 15, until + 20));
  } else {
    const from = anyOf([6, 18]) * 60;
    plan.push({ site, from, until: from + 12 * 60 });
    // His relief is late.
    stay(site, between(from - 15, from), between(from + 12 * 60, from + 12 * 60 + 50));
  }

  const [from, until] = [plan[0]!.from, plan.at(-1)!.until];
  for (let looks = 1 + below(3); looks > 0; looks -= 1) note(between(from, until), { do: 'look' });
  for (let ends = below(3); ends > 0; ends -= 1) note(between(from, until), { do: 'endApplication' });
  if (oneIn(3)) {
    const lost = between(from - 30, until);
    note(lost, { do: 'loseSignal' });
    note(lost + between(20, 200), { do: 'findSignal' });
  }
  if (oneIn(4)) note(between(from, until), { do: 'correctArrival', byMinutes: anyOf([-30, -15, 15, 30]) });
  const decision = anyOf(['adopt_phone', 'keep_official'] as const);
  return { kind, shift: { dayKey: '2026-06-16', from, until }, happenings: inOrder(happenings), decision, plan };
}

const PLANS = ['leave', 'leaveTakenBack', 'leaveAtNoon', 'cancelledBefore', 'cancelledAtTen', 'freeSaturday'] as const;

/** Of an evening. He reads each before the next comes. */
function changesOfMind({ from, until }: Pick<Shift, 'from' | 'until'>): [OfficesAct, OfficesAct][] {
  const publish = (later: number): OfficesAct => {
    const [begins, ends] = [from, until].map((minute) => clockTime((minute + later) % DAY_MINUTES)) as [string, string];
    return { do: 'publishHours', from: begins, until: ends };
  };
  return [
    [{ do: 'takeOffSite' }, publish(0)],
    [{ do: 'cancelShift' }, publish(0)],
    [publish(60), { do: 'cancelShift' }],
  ];
}

function tellPlanned(number: number): Day {
  const { below, oneIn, anyOf } = createDice(number);
  const kind = KINDS[number % KINDS.length]!;
  const changesTwice = number >= FIRST_DAY_OF_TWO_PLANS && number < FIRST_DAY_OF_OTHER_WORK;
  const plan = changesTwice ? 'changedTwice' : anyOf(PLANS);
  const isNight = number % 2 === 0;
  const { site } = WORKERS[kind];
  const [from, until] = isNight
    ? [22 * 60, 30 * 60]
    : [WORKERS[kind].from + DAY_MINUTES, WORKERS[kind].until + DAY_MINUTES];
  const evenings = plan === 'freeSaturday' ? [isNight ? '2026-06-20' : '2026-06-19'] : ['2026-06-16', '2026-06-30'];
  const between = (earliest: number, latest: number) => earliest + below(latest - earliest);
  const happenings: Happening[] = [];
  const note = (minute: number, act: WorkersAct | PhonesAct | OfficesAct) =>
    happenings.push({ at: clockTime(minute), ...act });

  const before = between(18 * 60 + 20, 21 * 60 + 30);
  const meanwhile = from + between(120, 300);
  if (plan === 'leave' || plan === 'leaveTakenBack') note(before, { do: 'giveLeaveDay' });
  if (plan === 'leaveTakenBack') note(between(before + 5, 21 * 60 + 40), { do: 'takeBackLeave' });
  if (plan === 'cancelledBefore') note(before, { do: 'cancelShift' });
  const [first, second] = changesTwice ? anyOf(changesOfMind({ from, until })) : [];
  if (first && second) {
    note(before, first);
    note(before + 3, { do: 'look' });
    note(between(before + 6, 21 * 60 + 40), second);
  }
  if (plan === 'leaveAtNoon') note(meanwhile, { do: 'giveLeaveDay' });
  if (plan === 'cancelledAtTen') note(meanwhile, { do: 'cancelShift' });

  const isOff = plan === 'leave' || plan === 'cancelledBefore' || second?.do === 'cancelShift';
  const does = isOff ? anyOf(['comes', 'fetchesTools', 'staysAway'] as const) : 'comes';
  if (does === 'fetchesTools') note(between(from + 60, until - 60), { do: 'fetchTools' });
  if (does === 'comes') {
    const isSentHome = plan === 'leaveAtNoon' || plan === 'cancelledAtTen';
    note(between(from - 5, from + 20), { do: 'come', to: site });
    note(isSentHome && oneIn(2) ? meanwhile + between(10, 90) : between(until - 60, until + 15), { do: 'go' });
  }

  note(between(21 * 60 + 40, 21 * 60 + 50), { do: 'look' });
  note(between(from + 30, until), { do: 'look' });
  note(until + between(60, 180), { do: 'look' });
  if (oneIn(2)) note(between(before, until), { do: 'endApplication' });
  const decision = anyOf(['adopt_phone', 'keep_official'] as const);
  const shift = { dayKey: anyOf(evenings), from, until };
  return { kind, shift, happenings: inOrder(happenings), decision, hasWorkedBefore: true };
}

function inPocket(happenings: Happening[], kind: Kind, number: number): Happening[] {
  const { below, anyOf } = createDice(number + 2 ** 25);
  const { from, until } = WORKERS[kind];
  const courses: OfficesAct[][] = [
    [{ do: 'moveArea' }],
    [{ do: 'takeOffSite' }],
    [{ do: 'makeManual' }],
    [{ do: 'makeManual' }, { do: 'makeAutomatic' }],
  ];
  const began = from - 30 + below(until - from);
  const pause = 5 + below(240);
  return inOrder([
    { at: clockTime(from - 45), do: 'endApplication' },
    ...happenings.filter((one) => one.do !== 'look'),
    ...anyOf(courses).map((act, place) => ({ at: clockTime(began + place * pause), ...act })),
  ]);
}

function passingBy(happenings: Happening[], number: number): Happening[] {
  const { oneIn } = createDice(number + 2 ** 26);
  const isOnHisWay = ({ do: what }: Happening) => what === 'come' || what === 'go';
  return happenings.map((one) => (isOnHisWay(one) && oneIn(3) ? ({ ...one, passesKiosk: true } as Happening) : one));
}

/** Wrong from the morning or from some moment on. On some days it is set once more: mostly right, or wrong in another way. */
function withWrongClock(happenings: Happening[], kind: Kind, number: number): Happening[] {
  const { below, oneIn, anyOf } = createDice(number + 2 ** 28);
  const { from, until } = WORKERS[kind];
  const isKiosks = (kind === 'atKiosk' || kind === 'noticedAtKiosk') && oneIn(2);
  const wrong = () => anyOf([1 + below(60), 60 + below(480), DAY_MINUTES]) * anyOf([-1, 1]);
  const setTo = (minute: number, wrongByMinutes: number): Happening => {
    return { at: clockTime(minute), do: 'setClock', wrongByMinutes, phone: isKiosks ? 'kiosk' : 'own' };
  };
  const began = oneIn(2) ? from - 45 : from + below(until - from);
  const set = [setTo(began, wrong())];
  if (oneIn(2)) set.push(setTo(began + 30 + below(EVENING - began - 30), oneIn(4) ? wrong() : 0));
  return inOrder([...happenings, ...set]);
}

function secondThoughts(kind: Kind, number: number): Happening[] {
  const { below, anyOf } = createDice(number + 2 ** 27);
  const { from, until } = WORKERS[kind];
  const courses: OfficesAct[][] = [
    [{ do: 'endSession' }],
    [{ do: 'publishHours', from: clockTime(from), until: clockTime(until), isElsewhere: true }],
    [{ do: 'forbidOwnCheckIn' }, { do: 'allowOwnCheckIn' }],
  ];
  if (kind !== 'byHand' && kind !== 'atKiosk') courses.push([{ do: 'makeManual' }, { do: 'makeAutomatic' }]);
  if (kind === 'atKiosk' || kind === 'noticedAtKiosk') courses.push([{ do: 'changePin', pin: '9753' }]);
  if (kind === 'atKiosk') courses.push([{ do: 'takeOutOfFirm' }, { do: 'takeBackIntoFirm' }]);
  const began = from + below(until - from);
  const pause = 5 + below(120);
  return [
    ...anyOf(courses).map((act, place) => ({ at: clockTime(began + place * pause), ...act })),
    { at: clockTime(LUNCH + below(EVENING - LUNCH)), do: 'decideReviews' },
  ];
}

/** On some days the process dies in the middle of whatever is going on. */
function withDeath(happenings: Happening[], kind: Kind, number: number): Happening[] {
  const { below, oneIn } = createDice(number + 2 ** 29);
  if (!oneIn(2)) return happenings;
  const place = below(happenings.length);
  // Where both record him they take turns: one throw more would tell other days.
  const isKiosks = kind === 'atKiosk' ? oneIn(2) : kind === 'noticedAtKiosk' && number % 2 === 0;
  const phone = isKiosks ? 'kiosk' : 'own';
  const death: Happening = { at: happenings[place]!.at, do: 'dieWriting', afterWrites: below(40), phone };
  return happenings.toSpliced(place, 0, death);
}

const inOrder = (happenings: Happening[]) => happenings.sort((one, other) => one.at.localeCompare(other.at));

/**
 * On some days the phone has no net from morning to evening. The office hears nothing of its worker, and books him by hand
 * in round times. The dice are others, so that the other days stay as they were.
 */
function withoutNet(happenings: Happening[], kind: Kind, number: number): Happening[] {
  const { below, oneIn } = createDice(number + 2 ** 30);
  if (!oneIn(4)) return happenings;
  const { from, until } = WORKERS[kind];
  const noticedAt = oneIn(2) ? from + 60 + below(120) : until + 20 + below(40);
  const booked: OfficesAct =
    noticedAt < until
      ? { do: 'bookArrival', minutesAgo: noticedAt - from }
      : { do: 'bookVisit', minutesAgo: noticedAt - from, minutes: until - from };
  return [
    ...happenings.filter((one) => one.do !== 'loseSignal' && one.do !== 'findSignal'),
    { at: clockTime(from - 40), do: 'loseSignal' },
    { at: clockTime(noticedAt), ...booked },
    { at: clockTime(until + 70 + below(90)), do: 'findSignal' },
  ];
}

/** The kiosk mostly has a net when the worker's own phone has none. */
function withTwoNets(happenings: Happening[], kind: Kind, number: number): Happening[] {
  const { below, oneIn } = createDice(number + 2 ** 30);
  const { from, until } = WORKERS[kind];
  const withoutNetFor = (phone: 'own' | 'kiosk'): Happening[] => {
    const lost = oneIn(2) ? from - 40 : from + below(until - from);
    const found = oneIn(2) ? until + 40 + below(90) : lost + 20 + below(300);
    return [
      { at: clockTime(lost), do: 'loseSignal', phone },
      { at: clockTime(found), do: 'findSignal', phone },
    ];
  };
  return [
    ...happenings.filter((one) => one.do !== 'loseSignal' && one.do !== 'findSignal'),
    ...withoutNetFor('own'),
    ...(oneIn(4) ? withoutNetFor('kiosk') : []),
  ];
}
