import { screen } from '@testing-library/react-native';
import { showSignedIn } from '@/components/testing';
import * as evidence from '@/services/evidence/criticalAttendanceEvidence';
import { PERMISSION_DESCRIPTIONS } from '@/services/workerSession/permissionState';
import { PermissionsSetupScreen } from './PermissionsSetupScreen';

let mockPhone: object;
jest.mock('@/hooks/usePermissions', () => ({ usePermissions: () => mockPhone }));
jest.mock('expo-router', () => ({ router: { canGoBack: () => false }, Redirect: 'Redirect' }));

test.each([
  ['denied', 1],
  ['granted', 0],
])('with permissions %s a worker on shift reads %i times that his visit is unfinished', async (status, warnings) => {
  const found = { criticalAttendanceEvidence: true, criticalAttendanceScopeMismatch: false, activeSession: true };
  jest
    .spyOn(evidence, 'resolveCriticalAttendanceEvidence')
    .mockResolvedValue({ ...found, nativeMaterializationState: 'unknown' });
  const permissions = Object.fromEntries(Object.keys(PERMISSION_DESCRIPTIONS).map((key) => [key, status]));
  mockPhone = { permissions, criticalGranted: status === 'granted', isLoading: false, verificationFailed: false };
  await showSignedIn(<PermissionsSetupScreen />);
  await screen.findByRole('button', { name: 'Continuă', disabled: false });
  expect(screen.queryAllByText(/^Pontajul tău nefinalizat/)).toHaveLength(warnings);
});
