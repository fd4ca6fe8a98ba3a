/*
 * Plays working days against the hours in which the server lets a phone sense its worker. The
 * first tests hand the server's answer to a phone core, move it between sites as its clock runs
 * and read the attendance rows it has queued; the later ones look at the intervals alone. All
 * share one seeded store and leave their changes in it, so a new test starts from what those
 * before it have written.
 */
import { join } from 'node:path';
import { newTemporaryPhoneFolder } from '@/platform/node/phoneFolder';
import { buildPontajConfigFromServerPayload } from '@/services/attendanceMode/pontajConfigBuilder';
import { toRomaniaDateKey } from '@/utils/romaniaDay';
import { FAR_AWAY, HOUR, MINUTE, MORNING, PhoneWithCore, workerConfiguration } from '../../testing/attendanceCore';
import { DEMONSTRATION, seedDemonstration } from '../demonstration';
import { createStorage } from '../storage';
import { Objects } from '../storage/objects';
import { Store } from '../store';
import { recordConsent } from './consent';
import { mobileConfigFor } from './mobileConfig';
import { privacyPolicyFor } from './privacyPolicy';
import { shiftsOfDay } from './schedule';
import type { SignedIn } from './sessions';
import { openEntry } from './toldVisits';

const { company: companyId, sites, workers } = DEMONSTRATION;
const folder = join(newTemporaryPhoneFolder(), 'backend');
const store = new Store(folder, () => MORNING);
store.transact((db) => {
  const noAddress = () => '';
  seedDemonstration(
    db,
    MORNING,
    createStorage(new Objects(join(folder, 'objects')), () => MORNING, noAddress),
  );
});
afterAll(() => store.close());

/** The core of his phone, told what the server answers. */
async function watch(workerId: string, answer: ReturnType<typeof mobileConfigFor>) {
  const { siteSnapshot, ...config } = buildPontajConfigFromServerPayload(answer as never).config;
  const phone = new PhoneWithCore();
  phone.learnServerTime();
  const owner = { companyId, workerId };
  // The later spread wins: the server's config replaces the defaults, and the owner comes last so
  // that the core works for the worker of this test.
  await phone.module.configure({ ...workerConfiguration([]), ...config, ...owner } as never, siteSnapshot);
  await phone.module.enableAuto();
  return { phone, siteSnapshot };
}

/** He presses “Am terminat”. */
async function finish({ module, now }: PhoneWithCore, owner: { companyId: string; workerId: string }) {
  const { privacySensingPermission } = await module.getUiProjection();
  // The stop names the duty that the core shows at this moment, so he finishes before the test
  // moves him away. Other hours with the same dutyId are finished with it, those with another stay
  // open.
  const privacyDutyStop = { ...owner, dutyId: privacySensingPermission!.dutyId!, stoppedAt: now };
  await module.configure({ privacyDutyStop, preserveSiteCache: true }, []);
  await module.submitManualFallback({ action: 'checkout', ...owner });
}

// All three lie within the 45 minutes for which the hours go on after a shift, even with the
// minute that the core may take to notice: 42 + 1 = 43.
test.each([0, 10, 42])('the core sees whoever leaves %i minutes after his shift has ended', async (minutesLater) => {
  const { answer, shift } = store.read((db) => ({
    answer: mobileConfigFor(db, db.get('workers', workers.ion)!, MORNING),
    shift: shiftsOfDay(db, workers.ion, toRomaniaDateKey(MORNING))[0]!,
  })).value;
  const { phone, siteSnapshot } = await watch(workers.ion, answer);

  phone.passUntil(shift.startsAt);
  phone.place = siteSnapshot[0]!;
  const leftAt = shift.endsAt + minutesLater * MINUTE;
  phone.passUntil(leftAt);
  phone.place = FAR_AWAY;
  phone.pass(16 * HOUR);
  const rows = await phone.module.listUnresolvedAttendanceOutbox(100, null);
  expect(rows.map(({ payload }) => payload.action)).toEqual(['checkin', 'checkout']);
  expect(Number(rows[1]!.payload.checkOutTs) - leftAt).toBeLessThanOrEqual(MINUTE);
});

type PlayedStay = [site: keyof typeof sites, from: number, until: number, ends?: 'by hand'];
// Minutes count from the start of his first shift, and each pair in hours is a checkin and its
// checkout. Out of the plan's order the hours at a site begin with the shift itself, not an hour
// before: whoever stands at titan from -10 has come at 0. A stay can also yield nothing: from 267
// to 370 he waits where he has already finished, under the same duty.
test.each<[order: string, stays: PlayedStay[], hours: number[][]]>([
  [
    'in the order of the plan',
    [
      ['aviatiei', -10, 270],
      ['titan', 320, 545],
    ],
    [
      [-10, 270],
      [320, 545],
    ],
  ],
  [
    'in the other one, and nobody looks before the hours of a site that he was to come to later',
    [
      ['titan', -10, 265],
      ['aviatiei', 320, 545],
    ],
    [
      [0, 265],
      [330, 545],
    ],
  ],
  [
    'in the other one, and back to the first',
    [
      ['titan', 5, 100],
      ['aviatiei', 130, 265],
      ['titan', 300, 540],
    ],
    [
      [5, 100],
      [130, 265],
      [300, 540],
    ],
  ],
  [
    'and he has said early at the first that he has finished there',
    [
      ['titan', 5, 100, 'by hand'],
      ['aviatiei', 130, 265],
      ['titan', 300, 540],
    ],
    [
      [5, 100],
      [130, 265],
      [300, 540],
    ],
  ],
  [
    'in the order of the plan, and he waits at the first for a lift once he has said that he has finished there',
    [
      ['aviatiei', -10, 265, 'by hand'],
      ['aviatiei', 267, 370],
      ['titan', 400, 545],
    ],
    [
      [-10, 265],
      [400, 545],
    ],
  ],
  [
    'the same, and he goes back to the first to work',
    [
      ['aviatiei', -10, 265, 'by hand'],
      ['titan', 300, 400],
      ['aviatiei', 430, 540],
    ],
    [
      [-10, 265],
      [300, 400],
      [430, 540],
    ],
  ],
])('whoever has two sites in a day has the hours of both: %s', async (_, stays, hours) => {
  const { answer, shift } = store.transact((db) => {
    // Hours at the other site of the day exist only for modes other than manual and
    // supervisor_approval, and only while consent is accepted or not yet answered.
    const vasile = db.patch('workers', workers.vasile, { attendanceMode: 'full_auto' });
    const [shift] = shiftsOfDay(db, workers.vasile, toRomaniaDateKey(MORNING));
    return { answer: mobileConfigFor(db, vasile, MORNING), shift: shift! };
  });
  const { phone, siteSnapshot } = await watch(workers.vasile, answer);
  const minutes = (at: unknown) => Math.round((Number(at) - shift.startsAt) / MINUTE);
  for (const [site, from, until, ends] of stays) {
    phone.passUntil(shift.startsAt + from * MINUTE);
    phone.place = siteSnapshot.find(({ id }) => id === sites[site])!;
    phone.passUntil(shift.startsAt + until * MINUTE);
    if (ends === 'by hand') await finish(phone, { companyId, workerId: workers.vasile });
    phone.place = FAR_AWAY;
  }
  phone.pass(16 * HOUR);
  const rows = await phone.module.listUnresolvedAttendanceOutbox(100, null);
  const found = rows.map(({ payload }) => minutes(payload.checkOutTs ?? payload.checkInTs));
  // The loop below walks the expected minutes only, so without this count a surplus row would pass
  // unnoticed.
  expect(found.length).toBe(2 * hours.length);
  for (const [place, at] of hours.flat().entries()) expect(Math.abs(found[place]! - at)).toBeLessThanOrEqual(1);
});

// Each of his two shifts opens its own site once. With consent it opens the other site too, which
// makes 4 intervals, two at each site.
test.each([
  ['declined', 1],
  ['accepted', 2],
] as const)(
  'who has %s that his phone sees him come has hours at each of his two sites %i times a day',
  (state, times) => {
    const { intervals } = store.transact((db) => {
      const vasile = db.patch('workers', workers.vasile, { attendanceMode: 'full_auto' });
      recordConsent(db, { worker: vasile, company: db.get('companies', companyId)! } as SignedIn, state, MORNING);
      return privacyPolicyFor(db, vasile, MORNING);
    });
    const ofDay = intervals.filter(({ startTsUtc }) => toRomaniaDateKey(startTsUtc) === toRomaniaDateKey(MORNING));
    expect(ofDay.map(({ projectId }) => projectId).sort()).toEqual(
      [sites.aviatiei, sites.titan].flatMap((site) => Array(times).fill(site)).sort(),
    );
  },
);

test('a chief of twelve sites has hours at each of them', () => {
  const { privacyPolicy } = store.transact((db) => {
    const [shift] = db.all('assignments', ({ workerId }) => workerId === workers.vasile);
    // Twelve shifts, from 07:00 to 07:45 up to 18:00 to 18:45, each at a site of its own. Where
    // each opens the other sites too, a single day asks for over a hundred intervals.
    for (let hour = 7; hour < 19; hour += 1) {
      const projectId = db.insert('projects', { ...db.get('projects', sites.titan)!, name: `${hour}` })._id;
      const [startTime, endTime] = [`${hour}:00`, `${hour}:45`].map((time) => time.padStart(5, '0')) as [
        string,
        string,
      ];
      db.insert('assignments', { ...shift!, weekdays: [0, 1, 2, 3, 4, 5, 6], projectId, startTime, endTime });
    }
    const answer = mobileConfigFor(db, db.get('workers', workers.vasile)!, MORNING);
    return buildPontajConfigFromServerPayload(answer as never).config;
  });
  // The plan covers nine days, from yesterday to seven days ahead, so 9 * 12 = 108 is one interval
  // for each new site and day. When the list is cut to MOST_PLANNED, the hours elsewhere go first,
  // as they stand after the planned ones.
  expect(privacyPolicy?.intervals.length).toBeGreaterThan(9 * 12);
});

test('a shift that lasts a whole day does not void all hours', () => {
  const { privacyPolicy } = store.transact((db) => {
    const shift = db.first('assignments', ({ workerId }) => workerId === workers.andrei)!;
    // With an hour before and 45 minutes after, the hours run from 19:00 to 20:45 of the next day,
    // so each overlaps the following one by 105 minutes. One for each of the nine days has to
    // survive that.
    db.patch('assignments', shift._id, { weekdays: [0, 1, 2, 3, 4, 5, 6], startTime: '20:00', endTime: '20:00' });
    const answer = mobileConfigFor(db, db.get('workers', workers.andrei)!, MORNING);
    return buildPontajConfigFromServerPayload(answer as never).config;
  });
  expect(privacyPolicy?.intervals).toHaveLength(9);
});

test('whoever is at work long before his shift has hours of his own until those of the shift begin', () => {
  const { intervals, at } = store.transact((db) => {
    const worker = db.get('workers', workers.ion)!;
    const project = db.get('projects', sites.aviatiei)!;
    // Planned hours open one hour before the shift, so this is two hours too early for them. Were
    // the shift to start at 07:00, the visit would run from 04:00 and, still without a checkout,
    // be cut at 06:00.
    const at = shiftsOfDay(db, worker._id, toRomaniaDateKey(MORNING))[0]!.startsAt - 3 * HOUR;
    openEntry(db, { worker, project, at, source: 'manual', operationId: 'early' });
    return { ...privacyPolicyFor(db, worker, MORNING), at };
  });
  const ofDay = intervals.filter(({ startTsUtc }) => toRomaniaDateKey(startTsUtc) === toRomaniaDateKey(MORNING));
  // The policy lists planned hours before visits, so the earlier interval comes second.
  const [planned, early] = ofDay;
  expect(ofDay).toHaveLength(2);
  expect(early).toMatchObject({ startTsUtc: at, endTsUtc: planned!.startTsUtc });
});
