/*
 * Plays a shift on the simulated phone to check when the card offers to resume work. The worker is
 * checked in at the site, his duty is stopped as the schedule would do it, he resumes, and is
 * stopped again until the published hours run out. Time moves by the phone's clock, so the order
 * of the steps and the minutes between them matter.
 */
import { SITE_A, workerConfiguration } from '@simulator/testing/attendanceCore';
import { phone } from '@simulator/testing/phone';
import { act, screen } from '@testing-library/react-native';
import { press, showSignedIn } from '@/components/testing';
import { attendanceCoreModule } from '@/services/attendanceCore/module';
import { pontajModeService } from '@/services/attendanceMode/pontajModeService';
import { scheduledDutyStop } from '@/services/autoTracking/scheduleTimerService/timerState';
import { BOGDAN } from '@/services/notifications/testing';
import { putDutyStop } from '@/services/timeTracking/timeTrackingService/dutyStop';
import { useAuthStore } from '@/store/authStore';
import { EndedHoursCard } from './EndedHoursCard';

const MINUTE = 60_000;
const said = () => screen.queryByText(/^Programul tău s-a încheiat/) !== null;

/**
 * The loose comparison covers both a missing projection and one without a session.
 */
const isAtWork = async () => (await attendanceCoreModule.getUiProjection())?.activeSession != null;
const pass = (minutes: number) => act(() => phone.time.advance(minutes * MINUTE));

test('whom his schedule has checked out at work may go on from there, until his published hours are over', async () => {
  await showSignedIn(<EndedHoursCard />);
  act(() => useAuthStore.setState({ trackingConsentAccepted: true }));
  const now = phone.time.now();
  attendanceCoreModule.setServerTimeAnchor(now, attendanceCoreModule.getElapsedRealtimeMs()!);
  // The published hours end 60 minutes from now, while the policy below stays valid for 90. At the
  // end it is therefore the hours that have run out, and not the policy.
  const configuration = workerConfiguration([{ from: now - 8 * 60 * MINUTE, to: now + 60 * MINUTE }]);
  const published = configuration.privacyPolicy!;
  const privacyPolicy = { ...published, ...BOGDAN, issuedAt: now - MINUTE, validUntil: now + 90 * MINUTE };
  await act(() => pontajModeService.setConfig({ privacyPolicy }));
  const { sessionGeneration } = useAuthStore.getState();
  await attendanceCoreModule.configure({ ...configuration, ...BOGDAN, sessionGeneration, privacyPolicy }, [SITE_A]);
  for (const name of ['locationForeground', 'locationBackground'] as const) phone.permissions.set(name, 'granted');
  phone.position.place(SITE_A);
  await attendanceCoreModule.enableAuto();
  await pass(5);
  expect(await isAtWork()).toBe(true);

  // Does what a scheduled end does: stores the stop, then checks out. The time is returned because
  // the card compares it for equality with the one kept in scheduledDutyStop.
  const finish = async () => {
    const stoppedAt = phone.time.now();
    await act(() => putDutyStop({ ...BOGDAN, dutyId: published.intervals[0]!.dutyId ?? null, stoppedAt }));
    await attendanceCoreModule.submitManualFallback({ action: 'checkout', ...BOGDAN });
    return stoppedAt;
  };
  const at = await finish();
  await pass(5);
  // He is checked out, but the card stays hidden, as the schedule has not yet claimed this stop as
  // its own.
  expect([said(), await isAtWork()]).toEqual([false, false]);
  act(() => scheduledDutyStop.setState({ at }));
  expect(said()).toBe(true);
  await press('Reiau munca');
  expect(said()).toBe(false);
  await pass(5);
  expect(await isAtWork()).toBe(true);

  const again = await finish();
  act(() => scheduledDutyStop.setState({ at: again }));
  expect(said()).toBe(true);
  // The waits add up to 5 + 5 + 5 + 61 = 76 minutes, past the 60 of published hours and still
  // within the 90 of the policy.
  await pass(61);
  expect(said()).toBe(false);
});
