/*
 * Plays out, over several phone processes, what becomes of a check-in whose application was killed
 * halfway. A run that must die ends in SIGKILL and leaves its note, and perhaps a picture, in the
 * test's folder; later runs on the same folder start again and report which alerts came, which
 * visits are recorded and which disputes are queued. A fresh folder for each case keeps the
 * concurrent ones apart.
 */
import { SITE_A, WORKER } from '@simulator/testing/attendanceCore';
import { phoneProcesses } from '@simulator/testing/phoneProcess';
import { newTemporaryPhoneFolder } from '@/platform/node/phoneFolder';

const scenario = phoneProcesses<typeof import('./photoCheckIn.scenario')>(require.resolve('./photoCheckIn.scenario'));

/**
 * The 4 is the age of the visit in whole minutes at the restart four minutes after the press, so
 * it shows that the visit begins at the press and not at the restart.
 */
const RECORDED = { told: ['Pontaj salvat pentru verificare'], recorded: [4], asked: [] };
const ASKED = { told: ['Pontaj neconfirmat', 'Salvată pe telefon'], recorded: [], asked: [SITE_A.id] };

// The place of a press holds for 300,000 ms, or five minutes: a picture found after 4 minutes is
// still recorded, after 30 it leads to the question, and without a picture even 0 minutes do.
test.concurrent.each([
  ['is finished by the next start, and counts from the press', true, 4, RECORDED],
  ['is the office’s to verify when that comes late', true, 30, ASKED],
  ['is asked about when there is no picture', false, 0, ASKED],
])('a check-in behind whose camera the application was ended %s', async (_, isUsed, minutesLater, expected) => {
  const folder = newTemporaryPhoneFolder();
  await expect(scenario.run(folder, 'dieBehindCamera', isUsed)).rejects.toThrow('SIGKILL');
  // Notes are kept by company and worker, so a colleague who signs in first is told nothing and
  // leaves the note for its owner.
  const colleague = { ...WORKER, workerId: 'dan' };
  expect(await scenario.run(folder, 'startAgain', 0, colleague)).toEqual({ told: [], recorded: [], asked: [] });
  expect(await scenario.run(folder, 'startAgain', minutesLater)).toEqual(expected);
});

const NOTHING = { told: [], recorded: [], asked: [] };

describe('a press that was lost while the phone looked where he was', () => {
  let folder: string;
  beforeEach(async () => {
    folder = newTemporaryPhoneFolder();
    await expect(scenario.run(folder, 'dieLookingForHim')).rejects.toThrow('SIGKILL');
  });

  test('is asked about at the next start, once, and names no site', async () => {
    expect(await scenario.run(folder, 'startAgain', 0, { ...WORKER, workerId: 'dan' })).toEqual(NOTHING);
    // A note without a project is never recorded from a picture, so a day's delay changes nothing:
    // he is asked, and the dispute claims no project.
    expect(await scenario.run(folder, 'startAgain', 24 * 60)).toEqual({ ...ASKED, asked: [undefined] });
    // Once answered, the note is removed. The dispute queued before may still be listed, so the
    // alerts alone are compared.
    expect(await scenario.run(folder, 'startAgain', 0)).toMatchObject({ told: [] });
  });

  // Both visits began 60 minutes before the restart. A running one settles the note, and so does
  // one whose departure is later than the press.
  test.each([
    ['is at work', false, [60]],
    ['has come and left since', true, [60]],
  ])('is no question for whoever %s', async (_, hasLeft, recorded) => {
    await scenario.run(folder, 'beSeen', hasLeft);
    expect(await scenario.run(folder, 'startAgain', 0)).toEqual({ ...NOTHING, recorded });
  });
});
