import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { type Backend, createBackend } from '@simulator/backend';
import { ConvexClient } from 'convex/browser';
import { clock } from '#platform/clock';
import { webSocket } from '#platform/webSocket';
import { offlineV2SqliteClient, offlineV2Store } from '@/database/offlineV2';
import { convex, createBackendClient } from '@/services/foundation/convex';
import { releaseRuntimeEvidenceService } from '@/services/foundation/releaseRuntimeEvidenceService';
import { useAuthStore } from '@/store/authStore';
import { OfflineSyncService } from '../offlineSyncService';
import { BACKEND_PORT } from './backendAddress';
import { ION } from './visits';

export * from './visits';

/** Only the limit for calls that change something on the server is this long. */
const BACKEND_CALL_LIMIT = 15_000;

/** It ends what hangs: on a busy machine an answer can take longer than the application would wait. */
const PATIENCE_MS = 300_000;
const LOOK_AGAIN_MS = 20;
const SAMPLES_CLEARED_MS = 3 * 86_400_000;

/**
 * The engine on the phone's real ledger, against a real deployment. Time passes when the test says so, and nobody waits
 * long for an answer that the backend has lost. All others may take their time, unless the test sets `callLimitMs`.
 */
export function withSyncEngine({ samplesClearedMs = SAMPLES_CLEARED_MS } = {}) {
  let backend: Backend;
  const folder = mkdtempSync(join(tmpdir(), 'sync-backend-'));
  const time = { passed: 0, callLimitMs: PATIENCE_MS };
  const setTimer = clock.setTimeout;
  let callLimits: { since: number; end(): void }[] = [];
  const journal = () => backend.controls.readJournal();
  const endLimitsOfLostCalls = () => {
    const lost = journal().findLast(({ outcome }) => /^fault: (drop|request lost)$/.test(outcome))?.number ?? 0;
    for (const { end } of callLimits.filter(({ since }) => since < lost)) setTimer(end, 0);
    callLimits = callLimits.filter(({ since }) => since >= lost);
  };
  let looking: ReturnType<typeof setInterval>;
  // The shared client never ends its connection, which would keep the test's process alive.
  let connected: ConvexClient | null = null;

  beforeAll(async () => {
    backend = await createBackend({ folder, clock, port: BACKEND_PORT });
    Object.assign(
      convex,
      createBackendClient(() => {
        connected = new ConvexClient(backend.address, { webSocketConstructor: webSocket, logger: false });
        return connected;
      }),
    );
  });
  afterAll(async () => {
    await releaseRuntimeEvidenceService.flush('test');
    await connected?.close();
    await offlineV2SqliteClient.destroy();
    await backend.close();
    rmSync(folder, { recursive: true });
  });
  beforeEach(async () => {
    for (const method of ['error', 'warn', 'log'] as const) jest.spyOn(console, method).mockImplementation();
    jest.spyOn(clock, 'now').mockImplementation(() => Date.now() + time.passed);
    jest.spyOn(clock, 'setTimeout').mockImplementation((run, delayMs) => {
      if (delayMs === BACKEND_CALL_LIMIT) callLimits.push({ since: journal().at(-1)?.number ?? 0, end: run });
      return setTimer(run, delayMs === BACKEND_CALL_LIMIT ? time.callLimitMs : delayMs);
    });
    looking = setInterval(endLimitsOfLostCalls, LOOK_AGAIN_MS);
    backend.controls.liftFault();
    // Nobody works twice at once: hours of the last days, of an earlier test or a sample, would count against a visit.
    // Taken back in favour of none, they would hold up whoever comes by the kiosk at such an hour.
    const entries = backend.controls.listEntries();
    const replacementEntryId = entries.at(-1)!._id;
    for (const { _id: entryId, checkIn, checkInOperationId, withdrawn } of entries) {
      const isOldSample = checkInOperationId.startsWith('past:') && checkIn < clock.now() - samplesClearedMs;
      if (!withdrawn && !isOldSample) backend.controls.withdrawEntry({ entryId, replacementEntryId });
    }
    await offlineV2Store.clearAllData();
  });
  afterEach(() => {
    clearInterval(looking);
    callLimits = [];
    jest.restoreAllMocks();
  });

  return {
    backend: () => backend,
    time,
    /** Answers the session's token. */
    async signIn(workerId: string = ION): Promise<string> {
      const link = backend.controls.createSignInLink({ workerId });
      expect(await useAuthStore.getState().loginWithToken(link, { takesOver: true })).toMatchObject({ success: true });
      return useAuthStore.getState().sessionToken!;
    },
  };
}

/** An engine of its own, whose neighbouring groups only note what they are told. */
export function createEngine() {
  return Object.assign(new OfflineSyncService(), {
    updatePendingCounts: jest.fn(async () => undefined),
    notifyOfflineV2NeedsReview: jest.fn(async () => undefined),
    normalizeComplianceAlerts: jest.fn(() => []),
    replayOfflineV2DeadLetter: jest.fn(async () => 0),
  });
}
