import { phone } from '@simulator/testing/phone';
import { act, screen } from '@testing-library/react-native';
import { press, showSignedIn } from '@/components/testing';
import { attendanceCoreModule } from '@/services/attendanceCore/module';
import { publishedPolicy } from '@/services/attendanceCore/testing';
import { pontajModeService } from '@/services/attendanceMode/pontajModeService';
import { scheduledDutyStop } from '@/services/autoTracking/scheduleTimerService/timerState';
import { BOGDAN } from '@/services/notifications/testing';
import { useAuthStore } from '@/store/authStore';
import { EndedHoursCard } from './EndedHoursCard';

const MINUTE = 60_000;
const said = () => screen.queryByText(/^Programul tău s-a încheiat/) !== null;

test('whom his schedule has checked out at work may go on from there, until his published hours are over', async () => {
  await showSignedIn(<EndedHoursCard />);
  const now = phone.time.now();
  attendanceCoreModule.setServerTimeAnchor(now, attendanceCoreModule.getElapsedRealtimeMs()!);
  const published = publishedPolicy([{ from: now - 8 * 60 * MINUTE, to: now + 30 * MINUTE }]);
  const privacyPolicy = { ...published, ...BOGDAN, issuedAt: now - MINUTE, validUntil: now + 90 * MINUTE };
  const { dutyId = null } = published.intervals[0]!;
  const finish = (stoppedAt: number) =>
    act(() => pontajModeService.setConfig({ privacyPolicy, privacyDutyStop: { ...BOGDAN, dutyId, stoppedAt } }));
  act(() => useAuthStore.setState({ trackingConsentAccepted: true }));
  await finish(now - MINUTE);
  expect(said()).toBe(false);

  act(() => scheduledDutyStop.setState({ at: now }));
  await finish(now);
  expect(said()).toBe(true);
  await press('Reiau munca');
  expect(pontajModeService.getConfig().privacyDutyStop).toBeNull();
  expect(said()).toBe(false);

  await finish(now);
  expect(said()).toBe(true);
  await act(() => phone.time.advance(31 * MINUTE));
  expect(said()).toBe(false);
});
