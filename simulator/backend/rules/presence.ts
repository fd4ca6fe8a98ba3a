import { LONGEST_DAY_MS, NOTICED_WITHIN_MS } from '@/database/offlineV2/sameVisit';

export interface Seen {
  at: number;
  /** Before the office corrected it. */
  toldAt?: number;
  /** Left out where the office has only guessed. */
  operationId?: string;
  location?: string;
  notes?: string;
  reason?: string;
  /** Nothing proves it but his word: a person decides whether the hours are paid. */
  isUnproven?: boolean;
  /** On the site, before a departure that nothing proves. */
  lastSeenAt?: number;
}

/** What one witness has told of one visit. */
export interface ToldVisit {
  witness: 'phone' | 'kiosk' | 'office';
  /** The site. */
  projectId: string;
  /** By which whoever tells of it signs. */
  signingKeyId?: string;
  came: Seen;
  left?: Seen;
  /** From then on the witness did not know whether he was there. */
  lost?: Seen;
}

/** A time at work without a break. Without an end it goes on, or nobody knows its end. */
export interface Stretch<Visit extends ToldVisit = ToldVisit> {
  projectId: string;
  from: number;
  end?: Seen;
  lost?: Seen;
  /** Those that began in it. */
  visits: Visit[];
  /** Where a departure has opened it, by which he came. */
  openedBy?: Visit;
  /** A person has to say how long he was at work. */
  isDisputed?: boolean;
}

interface Event<Visit extends ToldVisit> {
  what: 'came' | 'left' | 'lost';
  seen: Seen;
  visit: Visit;
}

/** Whoever leaves so soon after he came has corrected the kiosk. */
const CORRECTED_WITHIN_MS = 2 * 60_000;

/** Whoever is away for so long comes back to another day's work. */
const NIGHT_MS = 10 * 3_600_000;

export const isSameMoment = (one: number, other: number) => Math.abs(one - other) <= NOTICED_WITHIN_MS;

/** Each of his phones sees him for itself, and all kiosks of a site are one. */
export const isSameWitness = (one: ToldVisit, other: ToldVisit) =>
  one.witness === other.witness && (one.witness !== 'phone' || one.signingKeyId === other.signingKeyId);

/**
 * What all witnesses tell of a worker at one site is one line of presence, in whichever order it arrives: of a run of
 * arrivals the first counts, of a run of departures the last.
 */
export function presenceOf<Visit extends ToldVisit>(visits: readonly Visit[]): Stretch<Visit>[] {
  const stretches: Stretch<Visit>[] = [];
  const events = asOneKiosk(eventsOf(visits));
  for (const [index, event] of events.entries()) {
    const { seen, visit } = event;
    const last = stretches.at(-1);
    const isAway = !last || last.end || last.lost || hadLeftUnseen(last, visit, seen.at);
    const what = isAway && isCorrected(events, index) ? 'came' : asHisPhoneSawIt(event, events);
    if (what !== 'came') depart(stretches, { ...event, what }, visits);
    else if (isAway) {
      const openedBy = seen === visit.came ? undefined : visit;
      stretches.push({ projectId: visit.projectId, from: seen.at, visits: [], openedBy });
    }
    if (seen === visit.came) stretches.at(-1)?.visits.push(visit);
  }
  return stretches.map((stretch, index) =>
    isPassing(stretch, stretches[index - 1], stretches[index + 1]) ? { ...stretch, isDisputed: true } : stretch,
  );
}

/**
 * Nobody comes for minutes: he had forgotten the kiosk before, and types his PIN again where it greets him. Whoever was away
 * for less time than he had been there has only corrected it.
 */
const isPassing = ({ from, end, visits }: Stretch, before?: Stretch, next?: Stretch) =>
  !!end &&
  end.at - from <= CORRECTED_WITHIN_MS &&
  visits.every(({ witness }) => witness === 'kiosk') &&
  !isSameMoment(before?.end?.at ?? 0, from) &&
  !(next && next.from - end.at <= end.at - from);

function eventsOf<Visit extends ToldVisit>(visits: readonly Visit[]): Event<Visit>[] {
  return [...visits]
    .sort((one, other) => one.came.at - other.came.at)
    .flatMap((visit): Event<Visit>[] => {
      const { came, left, lost } = visit;
      const arrival = { what: 'came', seen: came, visit } as const;
      if (left) return [arrival, { what: 'left', seen: left, visit }];
      return lost ? [arrival, { what: 'lost', seen: lost, visit }] : [arrival];
    })
    .sort((one, other) => one.seen.at - other.seen.at);
}

/**
 * A kiosk knows nothing of whoever came by another one of the site, and greets him when he leaves. What counts is what one
 * kiosk would say that has seen all of them. Whoever types his PIN again within minutes corrects it.
 */
function asOneKiosk<Visit extends ToldVisit>(events: readonly Event<Visit>[]): Event<Visit>[] {
  let last: Event<Visit> | null = null;
  return events.map((event) => {
    const { what, seen, visit } = event;
    if (visit.witness !== 'kiosk') return event;
    if (what === 'lost') {
      if (last?.visit === visit) last = null;
      return event;
    }
    const agoMs = last ? seen.at - last.seen.at : Number.POSITIVE_INFINITY;
    const isAtWork = last?.what === 'came';
    const isKnownBetter = agoMs > NOTICED_WITHIN_MS && !(isAtWork && agoMs > LONGEST_DAY_MS);
    last = isKnownBetter ? { ...event, what: isAtWork ? 'left' : 'came' } : event;
    return last;
  });
}

/** Whoever was away already, and is followed by his arrival within minutes, has come: the kiosk took him to leave. */
function isCorrected(events: readonly Event<ToldVisit>[], index: number): boolean {
  const { what, seen, visit } = events[index]!;
  const next = events.find((one, place) => place > index && one.visit.witness === 'kiosk');
  return visit.witness === 'kiosk' && what === 'left' && next?.what === 'came' && isSameMoment(next.seen.at, seen.at);
}

/**
 * The kiosk knows only that he stood before it: whether he came or went it takes from the time before, and he may have
 * passed it by then. His own phone, which saw him come or go about that time, knows better.
 */
function asHisPhoneSawIt({ what, seen, visit }: Event<ToldVisit>, events: readonly Event<ToldVisit>[]) {
  if (visit.witness !== 'kiosk' || what === 'lost') return what;
  const byPhone = events.filter((one) => one.visit.witness === 'phone' && one.what !== 'lost');
  const hadLeft = byPhone.findLast((one) => one.seen.at <= seen.at)?.what === 'left';
  const byKiosk = events.filter((one) => one.visit.witness === 'kiosk');
  const before = byKiosk.findLast((one) => one.seen.at < seen.at);
  const next = byKiosk.find((one) => one.seen.at > seen.at);
  const isStay = next?.what === 'left' && !isSameMoment(seen.at, next.seen.at) && isOfOneDay(seen, next.seen);
  const isBackBy = (until: number) =>
    byPhone.some((one) => one.what === 'came' && seen.at < one.seen.at && one.seen.at <= until);
  // He may have left by his phone, and come by the kiosk right after. Whoever went home then comes again by his phone.
  if (what === 'came' && hadLeft && isStay && !isBackBy(next.seen.at + NOTICED_WITHIN_MS)) return what;

  const apartMs = (one: Event<ToldVisit>) => Math.abs(one.seen.at - seen.at);
  const [nearest] = byPhone.sort((one, other) => apartMs(one) - apartMs(other));
  // Where it saw him stay, a lone PIN says that he is back from what he had told the kiosk, or leaves: whichever is nearer.
  const withinMs = before && what === 'came' && !hadLeft && !isStay ? apartMs(before) : 0;
  // Whoever types his PIN again within minutes still stands there.
  const isSeenAtKiosk = byKiosk.some(
    (one) => isSameMoment(one.seen.at, seen.at) && isSameMoment(one.seen.at, nearest?.seen.at ?? 0),
  );
  return nearest && (isSeenAtKiosk || apartMs(nearest) <= withinMs) ? nearest.what : what;
}

const isOfOneDay = (earlier: Seen, later: Seen) => later.at - earlier.at < NIGHT_MS;

/**
 * Whoever comes has left before, though nobody has told of it: he is elsewhere, has come to another day's work, or his phone
 * has missed it.
 */
export function hadLeftUnseen(
  { projectId, from, visits }: Pick<Stretch, 'projectId' | 'from' | 'visits'>,
  next: ToldVisit,
  at: number,
): boolean {
  const isMissed = (one: ToldVisit) =>
    one.witness === 'phone' &&
    isSameWitness(one, next) &&
    !one.left &&
    !one.lost &&
    at - one.came.at > NOTICED_WITHIN_MS;
  return projectId !== next.projectId || at - from > LONGEST_DAY_MS || visits.some(isMissed);
}

function depart<Visit extends ToldVisit>(
  stretches: Stretch<Visit>[],
  event: Event<Visit>,
  visits: readonly Visit[],
): void {
  const { what, seen, visit } = event;
  const last = stretches.at(-1);
  // Whoever has lost sight of him says nothing of what began since.
  if (!last || (what === 'lost' && (isStillSeen(event, last.visits) || !last.visits.includes(visit)))) return;
  if (last.end && isAnswered(seen, last.end.at)) return;
  // Nothing proves it, and he has come to another day's work since.
  const awaySince = Math.max(visit.came.at, stretches.at(-2)?.end?.at ?? 0);
  if (seen.isUnproven && last.from - awaySince >= NIGHT_MS) return;
  if (what === 'lost') last.lost = seen;
  else if (!last.end || visit.witness !== 'kiosk' || seen.at - last.end.at <= NOTICED_WITHIN_MS) last.end = seen;
  else if (isOfOneDay(last.end, seen) && !isStillSeen(event, visits)) {
    const { projectId } = visit;
    stretches.push({ projectId, from: last.end.at, end: seen, visits: [], openedBy: visit, isDisputed: true });
  }
}

/**
 * By another witness, who may have yet to tell when he left. The office sees nobody, and nor does the phone whose visit
 * another one of his has taken over.
 */
const isStillSeen = ({ seen, visit }: Event<ToldVisit>, visits: readonly ToldVisit[]) =>
  visits.some(({ witness, came, left, lost }) => {
    const isTakenOver = witness === visit.witness && came.operationId === visit.came.operationId;
    const goneBy = (left ?? lost)?.at ?? (isTakenOver ? 0 : came.at + LONGEST_DAY_MS);
    return witness !== 'office' && came.at <= seen.at && goneBy > seen.at;
  });

/** Nothing proves the departure, and somebody else has told that he left since he was last seen. */
export const isAnswered = ({ isUnproven, lastSeenAt = 0 }: Seen, endedAt: number) =>
  isUnproven === true && lastSeenAt - endedAt <= NOTICED_WITHIN_MS;
