/*
 * Compares the visits that the workers made with the entries that the server holds, and describes
 * each mismatch as a line of text. Visits and entries are paired one to one, so a duplicate entry
 * shows up as invented. An empty result means that nothing differs.
 */
import { DEMONSTRATION } from '@simulator/backend';
import type { End } from './life';
import type { Visit } from './life.scenario';
import { SITE_IDS, SPOILT_SITE } from './story';

/** The core looks once a minute. */
const TOLERANCE_MS = 60_000;

/**
 * Both ends are stretched by the tolerance: a window from 10:00 to 10:05 accepts 9:59 to 10:06. A
 * missing time never fits.
 */
function isWithin(time: number | undefined, [from, until]: [number, number]): boolean {
  return time !== undefined && time >= from - TOLERANCE_MS && time <= until + TOLERANCE_MS;
}

/**
 * A visit without a `left` window matches only an entry that has no check-out and is marked
 * interrupted.
 */
function isSame({ worker, site, came, left }: Visit, entry: End['onServer'][number]): boolean {
  const { checkIn, checkOut, operationalState } = entry;
  return (
    entry.workerId === DEMONSTRATION.workers[worker] &&
    entry.projectId === SITE_IDS[site] &&
    isWithin(checkIn, came) &&
    (left ? isWithin(checkOut, left) : checkOut === undefined && operationalState === 'interrupted')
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
}: End & { visits: Visit[] }): string[] {
  const invented = [...onServer];
  const missing = visits.filter((visit) => {
    const place = invented.findIndex((entry) => isSame(visit, entry));
    // A matched entry is taken out, so it cannot serve a second visit; what remains at the end
    // belongs to no visit.
    if (place !== -1) invented.splice(place, 1);
    return place === -1;
  });
  // Visits elsewhere than at the spoilt site that did arrive in the end, but were not yet there in
  // `whileSpoilt`. Missing ones are left out so that they are not reported twice.
  const heldBack = visits.filter(
    (visit) =>
      visit.site !== SPOILT_SITE && !missing.includes(visit) && !whileSpoilt.some((entry) => isSame(visit, entry)),
  );
  return Object.entries({ missing, heldBack, invented, unsent, reviews, refusedPacks }).flatMap(([what, records]) =>
    records.map((record) => `${what}: ${JSON.stringify(record, readable)}`),
  );
}

function readable(_name: string, value: unknown): unknown {
  // Numbers in this range are read as milliseconds, about the years 2001 to 2286, and printed as
  // dates; smaller ones stay as they are.
  return typeof value === 'number' && value > 1e12 && value < 1e13 ? new Date(value).toISOString() : value;
}
