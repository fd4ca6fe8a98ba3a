import { until } from '@simulator/testing/until';
import type { GaitName } from '@/platform/simulated/gaits';
import { DEMONSTRATION, MINUTE, phoneInBrowser } from './phone';

const { elena: workerId } = DEMONSTRATION.workers;
const { aviatiei } = DEMONSTRATION.sites;

const phone = phoneInBrowser();

const core = () => phone.control.activityCore.state();
const segments = () => phone.office.listEvidenceRecords({ workerId, kind: 'activitySegment' });
const ownSegments = () => segments().filter(({ mobileRecordId }) => String(mobileRecordId).startsWith('seg_'));

/** Sensors whose start ran out of time, as it does when time is skipped, are started again at a later look. */
const isSensedSince = (time: number) => phone.passUntil(() => expect(core().live.generatedAt).toBeGreaterThan(time));

/** Until the application has recognised it, and for long enough to make a segment. */
async function goOn(gait: GaitName, activity: string): Promise<void> {
  phone.control.motion.set(gait);
  // The pedometer's silence counts as rest after half a minute.
  if (gait === 'still') await phone.pass(31_000);
  let seenSince = 0;
  await until(() => {
    expect(core().live).toMatchObject({
      fineActivity: activity,
      classificationSource: 'rules',
      modelVersion: 'rules-shadow-v1',
    });
    seenSince = core().live.generatedAt!;
  });
  await until(() => expect(core().live.generatedAt).toBeGreaterThan(seenSince + 6000));
  await phone.pass(11_000);
}

/** A jump of the time uses up the budget of the sync that it meets, so the next is left in peace. */
async function untilSent(lastSegmentAfter: number): Promise<void> {
  const isSent = () => {
    expect(core()).toMatchObject({ live: { sessionId: null }, waitingSnapshots: 0, waitingSegments: 0 });
    expect(ownSegments().at(-1)).toMatchObject({ activityType: 'stationary' });
    expect(ownSegments().at(-1)!.startTime).toBeGreaterThan(lastSegmentAfter);
    // They go in a pass of their own.
    expect(phone.office.readEvidence({ workerId }).received.activitySample).toBeGreaterThan(0);
  };
  await until(isSent).catch(async () => {
    await phone.pass(MINUTE);
    await until(isSent);
  });
}

test('a manager’s visit is sensed from the readings alone, survives a kill, reaches the office and shows in her replay', async () => {
  const { office, control, page } = phone;
  office.setAttendanceRules({ workerId, attendanceMode: 'full_auto' });
  office.setActivitySettings({ workerId, activityMlEnabled: true });
  await phone.beginShift(workerId);
  await phone.pass(6 * MINUTE);
  phone.standOn(aviatiei);
  await phone.pass(5 * MINUTE);
  await phone.entry(workerId, ({ operationalState }) => operationalState === 'active');
  await isSensedSince(0);

  control.network.disconnect();
  await goOn('still', 'stationary');
  await goOn('walking', 'walking');
  await goOn('stairsUp', 'stairs_up');
  await phone.kill();
  const killedAt = control.time.now();
  control.motion.set('still');
  await phone.open();
  await isSensedSince(killedAt);
  await goOn('still', 'stationary');

  control.network.connect();
  phone.leave();
  await phone.pass(10 * MINUTE);
  await phone.entry(workerId, ({ checkOut = 0 }) => checkOut > killedAt - MINUTE);
  await untilSent(killedAt);
  const activities = ownSegments().map(({ activityType }) => activityType);
  expect(activities).toEqual(expect.arrayContaining(['stationary', 'walking']));
  expect(new Set(segments().map(({ mobileRecordId }) => mobileRecordId)).size).toBe(segments().length);

  await phone.openLink('kestrane://replay');
  await page.getByTestId('replay-day').click();
  await page.getByTestId('replay-screen').getByText('Mers', { exact: true }).waitFor();
  await phone.openLink('kestrane://calibration');
  await page.getByRole('button', { name: 'Mers' }).click();
  expect(await page.getByRole('button', { name: 'Începe Înregistrarea' }).isDisabled()).toBe(true);
});
