/*
 * Tests the card through which a worker whose session is over can still end an open visit, against
 * a simulated phone and its attendance core. Each test starts checked in at 'Bloc A' and judges
 * the outcome mostly by the words on the screen. Through misbehave a member of the core fails or
 * gives a set answer until null lifts it. The cleanup lifts the faults before it checks out, or
 * the check-out itself would run into them.
 */
import { phone } from '@simulator/testing/phone';
import { act, fireEvent, render, screen, waitFor } from '@testing-library/react-native';
import { Phone, waitUntilGone } from '@/components/testing';
import type { AppUpdateState } from '@/hooks/useAppUpdates';
import { submitNativeAuthorityCheckIn, submitNativeAuthorityCheckOut } from '@/services/attendanceCore/authoritySubmit';
import { attendanceCoreModule } from '@/services/attendanceCore/module';
import { alertService } from '@/services/feedback/alertService';
import { findVisitOfEndedSession } from '@/services/timeTracking/visitOfEndedSession';
import { type AuthUser, useAuthStore } from '@/store/authStore';
import { noteKioskLeft, noteKioskOpened } from '@/store/openKiosk';
import { MandatoryUpdateGate } from '../root/MandatoryUpdateGate';
import { VisitOfEndedSession } from './VisitOfEndedSession';

const ana = { companyId: 'firma', workerId: 'ana' };
const bloc = { projectId: 'bloc', projectName: 'Bloc A', reasonCode: 'test' };
const { misbehave } = phone.attendanceCore;
const alert = jest.spyOn(alertService, 'show');
const isAtWork = () => screen.findByText(/^Ești încă pontat la Bloc A/);
const hasLeft = () => screen.findByText(/^Ai plecat de la Bloc A/);
const finish = () => fireEvent.press(screen.getByText('Am terminat'));

beforeEach(async () => {
  alert.mockClear();
  // Alerts are answered with 1, the place of the second button, so a check-out goes on without
  // anybody pressing in the dialogue.
  alert.mockResolvedValue(1);
  useAuthStore.setState({
    isAuthenticated: true,
    needsReLogin: true,
    upgradeRequired: false,
    workerId: 'ana',
    user: { ...ana, id: 'ana' } as AuthUser,
  });
  await attendanceCoreModule.configure({ ...ana, mode: 'manual' }, []);
  // Stops the test here if no visit was opened, rather than later at a text that never comes.
  expect(await submitNativeAuthorityCheckIn({ ...ana, ...bloc })).toMatchObject({ accepted: true });
});

afterEach(async () => {
  for (const member of ['getUiProjection', 'submitManualFallback'] as const) misbehave(member, null);
  await submitNativeAuthorityCheckOut({ ...ana, ...bloc });
});

test('a core that did not answer is asked again when the worker comes back', async () => {
  misbehave('getUiProjection', { fails: 'busy' });
  const read = jest.spyOn(attendanceCoreModule, 'getUiProjection');
  render(<VisitOfEndedSession />);
  await waitFor(() => expect(read).toHaveBeenCalled());
  // The first read has to have failed before the fault is lifted; otherwise it could succeed, and
  // the test would prove nothing about asking again.
  await act(() => expect(read.mock.results[0]!.value).rejects.toThrow('busy'));
  misbehave('getUiProjection', null);
  for (const state of ['background', 'active'] as const) act(() => phone.application.setState(state));
  await isAtWork();
  await screen.findByText(/^O parte din pontaj nu a ajuns încă la firmă/);
});

test('a departure that the core recorded before it failed is told as one', async () => {
  render(<VisitOfEndedSession />);
  await isAtWork();
  // The core does its work and only then fails, so the departure is recorded although the caller
  // gets an error.
  misbehave('submitManualFallback', { fails: 'died', afterItsWork: true });
  finish();
  await hasLeft();
  // The one alert is the question before leaving; a second would be a report of failure.
  expect(alert).toHaveBeenCalledTimes(1);
});

test.each(['by the server', 'by the build'])(
  'whom an update keeps from everything else can leave: asked %s',
  async (by) => {
    const isMandatoryUpdate = by === 'by the build';
    // Each run sets one reason for the update and clears the other, so that neither can stand in
    // for the other.
    useAuthStore.setState({ needsReLogin: false, upgradeRequired: !isMandatoryUpdate });
    const updateState = { isMandatoryUpdate } as AppUpdateState;
    render(<MandatoryUpdateGate authUpgradeRequired={!isMandatoryUpdate} updateState={updateState} />, {
      wrapper: Phone,
    });
    await isAtWork();
    finish();
    await screen.findByText(/^Ai plecat de la Bloc A .* ajunge la firmă după ce actualizezi aplicația\.$/);
  },
);

test('whoever stands before a kiosk cannot end the day of its manager, whose session is over', async () => {
  await noteKioskOpened();
  render(<VisitOfEndedSession />);
  expect(await findVisitOfEndedSession()).toBeNull();
  // The card sets the visit before it sets the unsent state, so once this text is there, a missing
  // button means that no visit was found.
  await screen.findByText(/^O parte din pontaj/);
  expect(screen.queryByText('Am terminat')).toBeNull();
  await noteKioskLeft();
  // Mounting again reads at once, without waiting for the next minute or a return to the
  // application.
  screen.unmount();
  render(<VisitOfEndedSession />);
  await isAtWork();
});

test('a visit that goes on stays, and one that the core has ended itself goes', async () => {
  render(<VisitOfEndedSession />);
  await isAtWork();
  misbehave('submitManualFallback', { fails: 'busy' });
  finish();
  await waitFor(() => expect(alert).toHaveBeenLastCalledWith(expect.objectContaining({ title: 'Eroare' })));
  await isAtWork();

  // The real projection is taken before the fault is set, so the altered answer differs from it
  // only in having no visit and no recent transition.
  const projection = await attendanceCoreModule.getUiProjection();
  misbehave('submitManualFallback', { answers: { accepted: false, reason: 'no_active_session' } });
  misbehave('getUiProjection', { answers: { ...projection, activeSession: null, recentTransition: null } });
  alert.mockClear();
  // The button stays disabled until the failed attempt has read the visit again; a press before
  // that would be lost.
  await waitFor(() => expect(screen.getByText('Am terminat')).toBeEnabled());
  finish();
  await waitUntilGone(() => screen.queryAllByText(/Bloc A/));
  expect(alert).toHaveBeenCalledTimes(1);
});
