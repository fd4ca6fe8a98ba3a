import { phone } from '@simulator/testing/phone';
import { act, renderHook, waitFor } from '@testing-library/react-native';
import { offlineDb } from '@/database/asyncStorageDb';
import { sessionStoreStarted, signIn } from '@/services/attendanceCore/testing';
import { convex } from '@/services/foundation/convex';
import { officeTime } from '@/utils/time';
import { useMobileSessionBootstrap } from '../useMobileSessionBootstrap';
import { useKeptSites } from './useKeptSites';

const ana = { companyId: 'firma', workerId: 'ana' };
const site = { _id: 'bloc', companyId: 'firma', name: 'Bloc', status: 'in_executie' };

test('an open form is offered the kept sites once the network is gone, and leaves them to others before', async () => {
  jest.spyOn(console, 'log').mockImplementation();
  await sessionStoreStarted();
  await offlineDb.initialize();
  await offlineDb.bulkUpsertProjects([{ convex_id: 'bloc', company_id: 'firma', name: 'Bloc', status: site.status }]);
  const write = jest.spyOn(offlineDb, 'bulkUpsertProjects');
  const answer = {
    status: 'ok',
    generatedAt: officeTime.now(),
    worker: { _id: 'ana', companyId: 'firma' },
    session: { ...ana, expiresAt: officeTime.now() + 3_600_000 },
    sectionRevisions: { assignmentRev: '1' },
    projects: { rows: [site], source: 'assigned', inventoryKind: 'assigned_scope' },
  };
  jest.spyOn(convex, 'watchQuery').mockReturnValue({
    localQueryResult: () => answer as never,
    onUpdate: () => () => undefined,
  });
  phone.network.connect();
  act(() => signIn({ ...ana, sessionGeneration: 1 }));
  const { result } = renderHook(() => ({ status: useMobileSessionBootstrap().status, kept: useKeptSites() }));
  await waitFor(() => expect(result.current).toEqual({ status: 'ok', kept: [] }));
  expect(write).not.toHaveBeenCalled();

  act(() => phone.network.disconnect());
  await waitFor(() => expect(result.current.kept).toMatchObject([{ _id: 'bloc', name: 'Bloc' }]));
});
