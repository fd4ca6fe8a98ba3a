/*
 * Plays whole working days of one worker through two simulated phones, his own and the kiosk at
 * the gate, and checks which hours the backend arrives at. Every step runs a function of the
 * scenario through `phones.run`, in the folder of its phone, so what a phone remembers between
 * steps is what that folder holds. The backend lives in the test process, and its clock is the
 * real one plus `aheadMs`, which has to be moved before each step. The first test compares paid
 * and disputed hours day by day; the second looks only at what is asked after a lost press.
 */
import { join } from 'node:path';
import { createBackend, DEMONSTRATION } from '@simulator/backend';
import { phoneProcesses } from '@simulator/testing/phoneProcess';
import { newTemporaryPhoneFolder } from '@/platform/node/phoneFolder';
import { BACKEND_PORT } from '@/services/offlineSync/testing/backendAddress';
import { addDaysToKey, romaniaWallTimeToInstant, toRomaniaDateKey } from '@/utils/romaniaDay';
import { formatWorkerTime } from '@/utils/workerDate';

const { workers } = DEMONSTRATION;
/**
 * Only the type of the scenario is imported, and its path is passed on, so this process does not
 * load that module itself.
 */
const phones = phoneProcesses<typeof import('./kioskAndPhone.scenario')>(require.resolve('./kioskAndPhone.scenario'));

/**
 * The third member is an expectation for the kiosk, which decides by itself between coming and
 * leaving, but an instruction for the phone, which is told what to submit.
 */
type Step = ['kiosk', time: string, takesItFor: 'came' | 'left'] | ['phone', time: string, what: 'came' | 'left'];

/** Some days of one worker, his phone and the kiosk at the gate, which knows nothing of each other. */
const DAYS: [steps: Step[], hours: string[], asked?: string][] = [
  [
    [
      ['phone', '06:54', 'came'],
      ['kiosk', '07:01', 'came'],
      ['phone', '12:00', 'left'],
      ['phone', '12:41', 'came'],
      ['kiosk', '16:00', 'left'],
      ['phone', '16:30', 'left'],
    ],
    ['06:54-12:00', '12:41-16:30'],
  ],
  [
    [
      ['kiosk', '07:00', 'came'],
      ['phone', '07:03', 'came'],
      ['phone', '13:00', 'left'],
      ['kiosk', '16:00', 'left'],
    ],
    ['07:00-13:00'],
    '13:00-16:00',
  ],
  [
    [
      ['kiosk', '07:15', 'came'],
      ['phone', '07:17', 'came'],
      ['phone', '16:00', 'left'],
    ],
    ['07:15-16:00'],
  ],
  [
    [
      ['kiosk', '07:01', 'came'],
      ['phone', '07:04', 'came'],
      ['kiosk', '16:00', 'left'],
      ['phone', '16:02', 'left'],
    ],
    ['07:01-16:02'],
  ],
  [
    [
      ['phone', '07:00', 'came'],
      ['kiosk', '16:01', 'came'],
      ['phone', '16:04', 'left'],
    ],
    ['07:00-16:04'],
  ],
  [
    [
      ['kiosk', '07:01', 'came'],
      ['phone', '07:04', 'came'],
      ['phone', '16:00', 'left'],
    ],
    ['07:01-16:00'],
  ],
];

test('days by the kiosk and by his own phone are paid to the minute, and a person decides only on hours that are disputed', async () => {
  let aheadMs = 0;
  const backend = await createBackend({
    folder: join(newTemporaryPhoneFolder(), 'backend'),
    clock: { now: () => Date.now() + aheadMs },
    port: BACKEND_PORT,
  });
  const { controls } = backend;
  // The kiosk is signed in as another worker than the one who types: `typePin` registers and
  // enters the PIN of `workers.ion`.
  const carriers = { phone: workers.ion, kiosk: workers.elena };
  // Made once for all days, so each day begins with whatever the days before have left on both
  // phones.
  const folders = { phone: newTemporaryPhoneFolder(), kiosk: newTemporaryPhoneFolder() };
  const signedIn = new Set<string>();
  try {
    for (const [index, [steps, hours, asked]] of DAYS.entries()) {
      // The first day is tomorrow and the others follow it one by one, so simulated time runs
      // forwards and stays ahead of the real clock.
      const day = addDaysToKey(toRomaniaDateKey(Date.now()), index + 1);
      for (const [witness, time, what] of steps) {
        const [hour, minute] = time.split(':').map(Number) as [number, number];
        // In the middle of the minute: a clock that is a moment behind is still in it.
        const at = romaniaWallTimeToInstant(day, hour, minute) + 30_000;
        // Has to come before the link is created and the step runs, as the backend reads this
        // offset whenever it asks its clock for the time.
        aheadMs = at - Date.now();
        // A link is given only at the first step of each phone. Later steps pass null, by which
        // the scenario loads the stored session and the kiosk keeps its project and PIN.
        const link = signedIn.has(witness) ? null : controls.createSignInLink({ workerId: carriers[witness] });
        signedIn.add(witness);
        const folder = folders[witness];
        if (witness === 'phone') await phones.run(folder, 'notice', at, link, what);
        else expect([day, time, await phones.run(folder, 'typePin', at, link)]).toEqual([day, time, what]);
      }
      // No upper bound is needed, since later days have not been played yet. The list is turned
      // round to match `hours`, which are written in the order of the day.
      const ofDay = () =>
        controls
          .listEntries({ workerId: workers.ion })
          .filter(({ checkIn, withdrawn }) => checkIn >= romaniaWallTimeToInstant(day) && !withdrawn)
          .reverse();
      // An entry becomes text such as "06:54-12:00"; one without a check-out would end in a bare
      // "-" and so fail the comparison.
      const told = (isAsked: boolean) =>
        ofDay()
          .filter(({ payrollStatus }) => (payrollStatus === 'blocked_review') === isAsked)
          .map(({ checkIn, checkOut }) => [checkIn, checkOut].map((at) => at && formatWorkerTime(at)).join('-'));
      // On the second day the phone leaves at 13:00 and the kiosk at 16:00: 07:00-13:00 must stand
      // undisputed and 13:00-16:00 alone must be asked about. The day is compared too, only so
      // that a failure names it.
      expect({ day, hours: told(false), asked: told(true), reviews: controls.listReviews() }).toEqual({
        ...{ day, hours, asked: asked ? [asked] : [], reviews: [] },
      });
      // Whatever the office decides on the others, these hours stay.
      for (const { _id: entryId } of ofDay().filter(({ payrollStatus }) => payrollStatus === 'blocked_review')) {
        // Either verdict takes the entry out of `blocked_review`, so it joins the undisputed ones
        // in `told(false)`, and the hours before it must not have changed.
        for (const verdict of ['rejected', 'approved'] as const) {
          controls.judgeEntry({ entryId, verdict });
          expect(told(false)).toEqual([...hours, asked]);
        }
      }
      // Before the kiosk's next PIN, which may be of a visit that it takes for open.
      for (const { _id: entryId } of ofDay()) controls.judgeEntry({ entryId, verdict: 'approved' });
    }
  } finally {
    await backend.close();
  }
}, 900_000);

// The PINs are typed before or after the press of 06:55 that is lost, and the application is
// opened again at 17:00 in every case.
test.each([
  ['had come', ['06:50'], []],
  ['is at work', [], ['07:01']],
  ['has left', [], ['07:01', '16:00']],
])('whoever %s by the kiosk is not asked about a press that his own phone has lost', async (_, before, after) => {
  let aheadMs = 0;
  const backend = await createBackend({
    folder: join(newTemporaryPhoneFolder(), 'backend'),
    clock: { now: () => Date.now() + aheadMs },
    port: BACKEND_PORT,
  });
  const [own, kiosk] = [newTemporaryPhoneFolder(), newTemporaryPhoneFolder()];
  const day = addDaysToKey(toRomaniaDateKey(Date.now()), 1);
  const linkOf = (workerId: string) => backend.controls.createSignInLink({ workerId });
  // Besides converting the time it moves the backend's clock, so it is called right where the step
  // runs. In `pressInVain` it stands before `linkOf`, which makes that link at 06:55 too.
  const at = (time: string) => {
    const moment = romaniaWallTimeToInstant(day, ...(time.split(':').map(Number) as [number, number]));
    aheadMs = moment - Date.now();
    return moment;
  };
  // Used up by the first PIN, whichever list that is in; afterwards the kiosk goes by its stored
  // session.
  let manager: string | null = linkOf(workers.elena);
  const typePins = async (times: readonly string[]) => {
    for (const time of times) {
      await phones.run(kiosk, 'typePin', at(time), manager);
      manager = null;
    }
  };
  try {
    await typePins(before);
    // The process has to be killed in the middle of the press; a run that ended normally would
    // fail here.
    await expect(phones.run(own, 'pressInVain', at('06:55'), linkOf(workers.ion))).rejects.toThrow('SIGKILL');
    await typePins(after);
    expect(await phones.run(own, 'startAgain', at('17:00'))).toEqual([]);
  } finally {
    // Frees `BACKEND_PORT`, which the next backend listens on as well.
    await backend.close();
  }
});
