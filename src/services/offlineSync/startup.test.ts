import { until } from '@simulator/testing/until';
import { clock } from '#platform/clock';
import { keyValue } from '#platform/keyValue';
import { type NetworkState, network } from '#platform/network';
import { sessionStoreStarted } from '@/services/attendanceCore/testing';
import { releaseRuntimeEvidenceService } from '@/services/foundation/releaseRuntimeEvidenceService';
import { useAuthStore } from '@/store/authStore';
import { OfflineSyncService } from './offlineSyncService';
import { replaceOfflineSyncPartners } from './partners';

const ONLINE: NetworkState = { isConnected: true, isInternetReachable: null, type: 'wifi' };
const OFFLINE: NetworkState = { isConnected: false, isInternetReachable: false, type: 'none' };

let steps: string[];
let report: (state: NetworkState) => void;
let listeners: number;
const append = jest.spyOn(releaseRuntimeEvidenceService, 'append').mockResolvedValue();

function note<Answer>(name: string, answer?: Answer) {
  return jest.fn(async () => {
    steps.push(name);
    return answer as Answer;
  });
}

/** An engine whose neighbouring groups write down in which order they are asked. */
function createEngine() {
  const engine = new OfflineSyncService();
  Object.assign(engine, {
    cleanupStaleQueueItems: note('clean'),
    clearDuplicateCheckInFailures: note('clear'),
    updatePendingCounts: note('count'),
    applyAdaptiveHeartbeatPolicy: jest.fn(async () => undefined),
    replayInterruptedOfflineV2Operations: note('replay'),
    materializeAttendanceCoreOutboxToLocal: note('materialise'),
    syncWithReconnectRetry: note('sync after reconnection'),
    sync: note('sync'),
  });
  return engine;
}

beforeAll(sessionStoreStarted);
beforeEach(async () => {
  steps = [];
  listeners = 0;
  jest.spyOn(console, 'error').mockImplementation();
  jest.spyOn(network, 'fetch').mockResolvedValue(OFFLINE);
  jest.spyOn(network, 'subscribe').mockImplementation((listener) => {
    report = listener;
    listeners += 1;
    return () => {
      listeners -= 1;
    };
  });
  const offlineDb = {
    initialize: note('open'),
    recoverProcessingItems: note('recover', 0),
    forceResetProcessingItems: note('reset', 0),
    reconcileSampleStores: async () => undefined,
  };
  replaceOfflineSyncPartners({
    offlineDb: offlineDb as never,
    startupIntegrityScannerService: { runStartupScan: note('scan') },
  });
  await keyValue.multiRemove(await keyValue.getAllKeys());
});

test('however often it is started, the repairs run once, and before anything is sent', async () => {
  jest.mocked(network.fetch).mockResolvedValue(ONLINE);
  const engine = createEngine();
  await Promise.all([engine.initialize(), engine.initialize()]);
  await engine.initialize();
  expect(steps).toEqual(['open', 'clean', 'recover', 'replay', 'scan', 'clear', 'count', 'sync']);
  expect(engine.lastNetworkClass).toBe('wifi');
  engine.destroy();
});

test('in a process that was just woken, nothing is repaired or sent before it is known who is signed in', async () => {
  jest.mocked(network.fetch).mockResolvedValue(ONLINE);
  useAuthStore.setState({ isLoading: true });
  const engine = createEngine();
  const start = engine.initialize();
  await until(() => expect(steps).toEqual(['open']));
  // Long enough for the next step, if it did not wait.
  await new Promise((resume) => setTimeout(resume, 20));
  const early = [...steps];
  useAuthStore.setState({ isLoading: false });
  await start;
  engine.destroy();
  expect([early, steps.at(-1)]).toEqual([['open'], 'sync']);
});

test('a connection that comes while the engine starts is used once the repairs are done', async () => {
  const engine = createEngine();
  const start = engine.initialize();
  jest.mocked(network.fetch).mockImplementation(async () => {
    report(ONLINE);
    return OFFLINE;
  });
  await start;
  await until(() => expect(steps).toContain('sync after reconnection'));
  expect(engine.status.isOnline).toBe(true);
  expect(steps.indexOf('materialise')).toBeGreaterThan(steps.indexOf('count'));
  expect([steps.at(-1), steps.includes('sync')]).toEqual(['sync after reconnection', false]);
  expect(await keyValue.getItem('@sync_phase')).toBe('backlog');
  engine.destroy();
});

test('whoever synchronises as soon as the engine is there makes its first pass, but no later one', async () => {
  jest.mocked(network.fetch).mockImplementation(async () => {
    report(ONLINE);
    return ONLINE;
  });
  const engine = createEngine();
  await Promise.all([engine.initialize(), engine.initialize({ leavesFirstPass: true })]);
  expect(steps.at(-1)).toBe('count');
  report(OFFLINE);
  report(ONLINE);
  await until(() => expect(steps.slice(-2)).toEqual(['materialise', 'sync after reconnection']));
  engine.destroy();
});

test('a phone that says neither whether it is online nor who is signed in does not keep the engine from starting', async () => {
  const setTimer = clock.setTimeout;
  jest.spyOn(clock, 'setTimeout').mockImplementation((run, delayMs) => setTimer(run, delayMs / 100));
  jest.mocked(network.fetch).mockReturnValue(new Promise(() => undefined));
  useAuthStore.setState({ isLoading: true });
  const engine = createEngine();
  await engine.initialize();
  useAuthStore.setState({ isLoading: false });
  expect(engine.initialized).toBe(true);
  expect(append).toHaveBeenCalledWith(
    expect.objectContaining({ event: 'startup_network_state_unavailable', code: 'timeout', isOnline: false }),
  );
  engine.destroy();
  jest.mocked(clock.setTimeout).mockRestore();
});

test('a start that failed is made again, and leaves no second listener', async () => {
  const engine = createEngine();
  jest.mocked(engine.applyAdaptiveHeartbeatPolicy).mockRejectedValueOnce(new Error('no policy'));
  await engine.initialize();
  expect([engine.initialized, engine.status.lastError]).toEqual([false, 'no policy']);
  await engine.initialize();
  expect([engine.initialized, listeners]).toEqual([true, 1]);
  engine.destroy();
  expect([engine.initialized, listeners]).toEqual([false, 0]);
});

test('a process that died while it sent a row leaves a backlog behind', async () => {
  const row = { outboxId: 'o1', operationId: 'op1', entryId: 'e1', workerId: 'w1', retryCount: 0 };
  await createEngine().saveOfflineV2Checkpoint(row as never);
  const engine = createEngine();
  await engine.initialize();
  expect([engine.syncPhase, engine.lastOfflineV2Checkpoint]).toEqual(['backlog', expect.objectContaining(row)]);
  await engine.clearOfflineV2Checkpoint('another');
  expect(await keyValue.getItem('@offline_v2_sync_checkpoint')).not.toBeNull();
  await engine.clearOfflineV2Checkpoint('o1');
  expect(await keyValue.getItem('@offline_v2_sync_checkpoint')).toBeNull();
  engine.destroy();

  await keyValue.setItem('@offline_v2_sync_checkpoint', JSON.stringify({ ...row, retryCount: '0', startedAt: 1 }));
  const next = createEngine();
  await next.restoreOfflineV2Checkpoint();
  expect([next.syncPhase, await keyValue.getItem('@offline_v2_sync_checkpoint')]).toEqual(['steady', null]);
});

test('the older queue is recovered at most once a minute, and by force when that fails', async () => {
  const engine = createEngine();
  await engine.recoverStuckProcessingItems('sync');
  await engine.recoverStuckProcessingItems('sync');
  expect(steps).toEqual(['recover']);
  jest.spyOn(clock, 'now').mockReturnValueOnce(clock.now() - 3_600_000);
  await engine.recoverStuckProcessingItems('sync after the clock was set back');
  expect(steps.splice(1)).toEqual(['recover']);
  const forceResetProcessingItems = note('reset', 2);
  const offlineDb = {
    recoverProcessingItems: async () => Promise.reject(new Error('locked')),
    forceResetProcessingItems,
  };
  replaceOfflineSyncPartners({ offlineDb: offlineDb as never });
  jest.spyOn(console, 'warn').mockImplementation();
  await engine.recoverStuckProcessingItems('sync', true);
  expect(steps).toEqual(['recover', 'reset', 'count']);
});
