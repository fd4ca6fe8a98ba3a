/*
 * Checks that the sites kept on the phone are offered while the server stays silent. The test
 * fills the local database and the stored assignment, connects the network, signs in, and only
 * then renders the hook, which is the order a restarted application meets.
 */
import { phone } from '@simulator/testing/phone';
import { act, renderHook, waitFor } from '@testing-library/react-native';
import { keyValue } from '#platform/keyValue';
import { offlineDb } from '@/database/asyncStorageDb';
import { sessionStoreStarted, signIn } from '@/services/attendanceCore/testing';
import { convex } from '@/services/foundation/convex';
import { officeTime } from '@/utils/time';
import { useAssignedProjects } from './useAssignedProjects';

// The backend counts as connected although no query answers below, so the kept sites cannot be
// explained by a lost connection.
jest.mock('../useBackendConnected', () => ({ useBackendConnected: () => true }));

const ana = { companyId: 'firma', workerId: 'ana', sessionGeneration: 1 };

test('after a restart on a silent network a form is offered the sites that the phone keeps', async () => {
  jest.spyOn(console, 'log').mockImplementation();
  // Each watched query stays without a result and never calls its listener.
  jest.spyOn(convex, 'watchQuery').mockReturnValue({ localQueryResult: () => undefined, onUpdate: () => () => {} });
  await sessionStoreStarted();
  await offlineDb.initialize();
  // Both sites are open for work, but the scope below names only 'bloc'. As toMatchObject compares
  // the length of arrays, offering 'vila' too would fail the test.
  await offlineDb.bulkUpsertProjects([
    { convex_id: 'bloc', company_id: 'firma', name: 'Bloc', status: 'in_executie' },
    { convex_id: 'vila', company_id: 'firma', name: 'Vila', status: 'in_executie' },
  ]);
  // The assignment belongs to the worker who signs in below and is valid for one more hour,
  // 3,600,000 ms.
  const kept = {
    version: 1,
    owner: ana,
    generatedAt: officeTime.now(),
    expiresAt: officeTime.now() + 3_600_000,
    assignmentRevision: '1',
    scope: { ...ana, source: 'authenticated_worker_snapshot', kind: 'assigned', projectIds: ['bloc'] },
  };
  await keyValue.setItem('@manual_attendance_scope_v1', JSON.stringify(kept));
  phone.network.connect();
  act(() => signIn(ana));
  const { result } = renderHook(() => useAssignedProjects());
  await waitFor(() =>
    expect(result.current).toMatchObject({ kind: 'ready', projects: [{ id: 'bloc', name: 'Bloc' }], offline: false }),
  );
});
