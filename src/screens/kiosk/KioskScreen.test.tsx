import { phone } from '@simulator/testing/phone';
import { act, fireEvent, render, screen, waitFor } from '@testing-library/react-native';
import { SafeAreaProvider } from 'react-native-safe-area-context';
import { kioskService } from '@/services/kiosk/kioskService';
import { noteKioskOpened } from '@/services/kiosk/openKiosk';
import { type AuthUser, useAuthStore } from '@/store/authStore';
import { KioskScreen } from './KioskScreen';

jest.mock('expo-router', () => ({ router: {} }));

const metrics = { frame: { x: 0, y: 0, width: 360, height: 700 }, insets: { top: 0, right: 0, bottom: 0, left: 0 } };
const pressBack = async () => {
  let isTaken: boolean | undefined;
  await act(async () => {
    isTaken = await phone.application.pressBack();
  });
  return isTaken;
};
const open = async () => {
  render(
    <SafeAreaProvider initialMetrics={metrics}>
      <KioskScreen />
    </SafeAreaProvider>,
  );
  await screen.findByText('Datele kiosk-ului nu au putut fi citite.');
};

test('Back leads from a kiosk that cannot be read only by signing its manager out, where he had opened it', async () => {
  const manager = { id: 'elena', workerId: 'elena', companyId: 'firma', role: 'admin' } as AuthUser;
  const logout = jest.fn(async () => undefined);
  useAuthStore.setState({ isAuthenticated: true, user: manager, workerId: 'elena', logout });
  jest.spyOn(kioskService, 'initialize').mockResolvedValue(false);
  await noteKioskOpened();
  await open();
  expect(await pressBack()).toBe(true);
  fireEvent.press(await screen.findByText('Ies din cont'));
  await waitFor(() => expect(logout).toHaveBeenCalledWith({ keepLocalData: true }));

  screen.unmount();
  phone.application.setState('active');
  await open();
  await waitFor(async () => expect(await pressBack()).toBe(false));
});
