/*
 * Takes three visits from the old phone through its copy to a complete restore, and checks that
 * each ends where the hand ended it.
 */
import { exportedRows } from '@/services/recovery/testing';
import { attendanceRestoreForeground } from './runner';
import { withRestores } from './testing';

const world = withRestores();

test('a visit that the application ended stays so, whatever the core noticed of its end, and holds no copy back', async () => {
  // Two of the visits also carry hours: 5, so the 4 expected at the end shows which of the two
  // ends counts.
  const endedByHand = { by: 'core', endedByHandAfter: 4 } as const;
  // The application died right after it had claimed the check-out.
  const statement = `UPDATE native_checkout_claims_v2 SET claim_state = 'claimed', entry_id = NULL, session_id = NULL
    WHERE entry_id = $entry`;
  // Only the first visit is damaged: its claim goes back to 'claimed' and loses its entry and
  // session.
  await world.liveOnOldPhone(
    [
      { ...endedByHand, hoursAgo: 60, hours: 5, next: 'take' },
      { ...endedByHand, hoursAgo: 50, next: 'take' },
      { ...endedByHand, hoursAgo: 20, hours: 5 },
    ],
    { damages: [{ visit: 0, statement }] },
  );
  const { nativeRows } = world.copy();
  expect(Object.values(nativeRows).map(({ state }) => state)).toEqual([
    'done',
    'done',
    'done',
    'done',
    'done',
    'pending',
  ]);

  const receipt = await world.approvedRestore();
  const options = { isForeground: () => true, onProgress: () => undefined };
  expect(await attendanceRestoreForeground.run(receipt, 'restore', options)).toMatchObject({ stage: 'complete' });
  // The export mixes rows of several kinds; those with hours_worked are taken as the visits.
  const visits = Object.values(await exportedRows()).filter((row) => 'hours_worked' in row);
  expect(visits.map(({ hours_worked }) => hours_worked)).toEqual([4, 4, 4]);
});
