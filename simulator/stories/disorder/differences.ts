import { DEMONSTRATION } from '../../backend';
import type { HandedIn } from './desk';
import type { End } from './life';
import type { Visit } from './life.scenario';
import { SITE_IDS, SPOILT_SITE } from './story';

/** What a phone says of a paper that the office has. */
const DELIVERED = /^(done|sent|accepted|duplicate)$/;
/** And of one that the office has refused. */
const REFUSED = /^(rejected|refused|failed|needs_review|dead_letter|cancelled|blocked)$/;
/** The core looks once a minute. */
const TOLERANCE_MS = 60_000;

function isWithin(time: number | undefined, [from, until]: [number, number]): boolean {
  return time !== undefined && time >= from - TOLERANCE_MS && time <= until + TOLERANCE_MS;
}

function isSame({ worker, site, came, left, mayEnd }: Visit, entry: End['onServer'][number]): boolean {
  const { checkIn, checkOut, operationalState } = entry;
  const isCut = checkOut === undefined && operationalState === 'interrupted';
  const wentAt = left ?? mayEnd;
  return (
    entry.workerId === DEMONSTRATION.workers[worker] &&
    entry.projectId === SITE_IDS[site] &&
    isWithin(checkIn, came) &&
    ((!left && isCut) || (wentAt !== undefined && isWithin(checkOut, wentAt)))
  );
}

/** What the server lacks of the workers' visits, what it has beside them, and what has come to no end. */
export function findDifferences({
  visits,
  whileSpoilt,
  onServer,
  unsent,
  reviews,
  refusedPacks,
}: Omit<End, 'onDesk' | 'onPhone' | 'tracks'> & { visits: Visit[] }): string[] {
  const invented = [...onServer];
  const missing = visits.filter((visit) => {
    const place = invented.findIndex((entry) => isSame(visit, entry));
    if (place !== -1) invented.splice(place, 1);
    return place === -1;
  });
  const heldBack = visits.filter(
    (visit) =>
      visit.site !== SPOILT_SITE && !missing.includes(visit) && !whileSpoilt.some((entry) => isSame(visit, entry)),
  );
  return tell({ missing, heldBack, invented, unsent, reviews, refusedPacks });
}

/** The same for all else that was handed in. The office has no reason to refuse any of it. */
export function findPaperDifferences({
  papers,
  onDesk,
  onPhone,
}: Pick<End, 'onDesk' | 'onPhone'> & { papers: HandedIn[] }) {
  const isSame = (one: HandedIn) => (other: HandedIn) =>
    one.worker === other.worker && one.number === other.number && !other.wronglySigned;
  const unknownPapers = [...onDesk];
  const refused = papers.filter(({ worker, number, mayBeRefused }) =>
    onPhone.some((one) => mayBeRefused && one.worker === worker && one.number === number && REFUSED.test(one.state)),
  );
  const lostPapers = papers.filter((paper) => {
    const place = unknownPapers.findIndex(isSame(paper));
    if (place !== -1) unknownPapers.splice(place, 1);
    return place === -1 && !refused.includes(paper);
  });
  const shownOtherwise = onPhone.filter(
    ({ state, number }) =>
      lostPapers.length > 0 || (!DELIVERED.test(state) && !refused.some((paper) => paper.number === number)),
  );
  return tell({ lostPapers, unknownPapers, onPhone: shownOtherwise });
}

/** The core notes a position each minute of a visit: which of them the office lacks, has twice or under another's name. */
export function findTrackDifferences(
  { visits, tracks }: Pick<End, 'tracks'> & { visits: Visit[] },
  mayHaveGaps: boolean,
): string[] {
  const certain = visits.map(({ worker, came, left }) => ({ worker, from: came[1], until: left?.[0] ?? came[1] }));
  const gaps = tracks.flatMap(({ worker, times }) =>
    certain.flatMap((visit) => {
      if (visit.worker !== worker) return [];
      const known = [visit.from, ...times.filter((time) => time > visit.from && time < visit.until), visit.until];
      return known.flatMap((time, place) => {
        const next = known[place + 1] ?? time;
        return next - time >= 2 * TOLERANCE_MS ? [{ worker, from: time, until: next }] : [];
      });
    }),
  );
  const doubled = tracks.flatMap(({ worker, times }) =>
    times.filter((time, place) => time === times[place + 1]).map((time) => ({ worker, time })),
  );
  const ofOthers = tracks.flatMap(({ worker, times }) =>
    times
      .filter((time) => certain.some((visit) => visit.worker !== worker && time > visit.from && time < visit.until))
      .map((time) => ({ worker, time })),
  );
  return tell({ gaps: mayHaveGaps ? [] : gaps, doubled, ofOthers });
}

function tell(differences: Record<string, readonly (object | string)[]>): string[] {
  return Object.entries(differences).flatMap(([what, records]) =>
    records.map((record) => `${what}: ${JSON.stringify(record, readable)}`),
  );
}

function readable(_name: string, value: unknown): unknown {
  return typeof value === 'number' && value > 1e12 && value < 1e13 ? new Date(value).toISOString() : value;
}
