/*
 * Follows one manager through the calibration screen with stored samples: the internal notice
 * comes first, then the statistics once the role is set, and recording stays disabled even with an
 * activity chosen. At the end the synced samples are cleared and counted.
 */
import { act, fireEvent, screen } from '@testing-library/react-native';
import { keyValue } from '#platform/keyValue';
import { showSignedIn } from '@/components/testing';
import { alertService } from '@/services/feedback/alertService';
import { useAuthStore } from '@/store/authStore';
import { CalibrationScreen } from './CalibrationScreen';

jest.mock('expo-router', () => ({ router: {} }));

test('a manager can record nothing, but counts the samples and clears those that the server has', async () => {
  // Three of four samples are synced, so clearing leaves one: the size falls from 12 KB to 3 KB,
  // and the message names 3.
  const samples = [1, 1, 1, 0].map((synced, n) => ({ id: `s${n}`, labeledActivity: 'walking', synced }));
  await keyValue.setItem('@calibration_samples', JSON.stringify(samples));
  await showSignedIn(<CalibrationScreen />);
  expect(screen.getByText('Ecran intern')).toBeTruthy();
  await act(async () => useAuthStore.setState({ user: { ...useAuthStore.getState().user!, role: 'manager' } }));
  await screen.findByText('12 KB', {}, { timeout: 10_000 });
  fireEvent.press(screen.getByLabelText('Mers'));
  expect(screen.getByLabelText('Începe Înregistrarea')).toBeDisabled();

  fireEvent.press(screen.getByText('Șterge date sincronizate'));
  // Clearing waits for an answer to a question; answer 1 is the one that goes ahead.
  await act(async () => alertService.current()!.answer(1));
  await screen.findByText('3 KB', {}, { timeout: 10_000 });
  expect(alertService.current()?.message).toBe('3 mostre șterse.');
});
