import { phone } from '@simulator/testing/phone';
import type { AttendancePrivacyPolicy } from '#platform/attendanceCore';
import { keyValue } from '#platform/keyValue';
import { motion } from '#platform/motion';
import { type NewLocationSample, offlineDb } from '@/database/asyncStorageDb';
import { offlineV2Store } from '@/database/offlineV2';
import { attendanceCoreModule } from '@/services/attendanceCore';
import { replaceAttendanceCorePartners } from '@/services/attendanceCore/partners';
import { ModeServiceInMemory, sessionStoreStarted } from '@/services/attendanceCore/testing';
import { offlineSyncService } from '@/services/offlineSync/offlineSyncService';
import { useAuthStore } from '@/store/authStore';

export const ION = { companyId: 'firm', workerId: 'ion' };
export const SECOND = 1000;
export const HOUR = 3_600_000;
export const SHIFT_START = Date.UTC(2026, 5, 10, 5);
export const SHIFT_END = SHIFT_START + 9 * HOUR;

export const pass = (ms: number) => jest.advanceTimersByTimeAsync(ms);

export function signIn(workerId: string | null, trackingConsentAccepted = true): void {
  const user = workerId ? ({ companyId: ION.companyId, workerId } as never) : null;
  useAuthStore.setState({ user, workerId, trackingConsentAccepted });
}

function policyOf(workerId: string): AttendancePrivacyPolicy {
  const hours = { startTsUtc: SHIFT_START - HOUR, endTsUtc: SHIFT_END, source: 'published_schedule' };
  const intervals = ['north', 'south'].map((projectId) => ({ id: projectId, dutyId: 'day', projectId, ...hours }));
  const validity = { issuedAt: SHIFT_START - 2 * HOUR, validUntil: SHIFT_END + HOUR };
  return { version: 1, purpose: 'attendance_only', ...ION, workerId, revision: '1', ...validity, intervals } as never;
}

/** Ion at the start of a visit to the site "north", with the real privacy rules and sensors, on Jest's clock. */
export function onShift() {
  const modeService = new ModeServiceInMemory();
  const world = {
    stored: new Map<string, string>(),
    rows: [] as NewLocationSample[],
    visit: { projectId: 'north', entryId: 'first' } as { projectId: string; entryId: string } | null,
    /** How many sensors are being listened to. */
    listening: 0,
    async handTo(workerId: string) {
      signIn(workerId);
      await modeService.setConfig({ privacyPolicy: policyOf(workerId) });
    },
  };
  const counted = (stop: () => void) => {
    world.listening += 1;
    return () => {
      world.listening -= 1;
      stop();
    };
  };

  beforeAll(async () => {
    await sessionStoreStarted();
    replaceAttendanceCorePartners({ pontajModeService: modeService });
  });
  beforeEach(async () => {
    jest.useFakeTimers({ now: SHIFT_START, doNotFake: ['nextTick', 'queueMicrotask', 'setImmediate'] });
    Object.assign(world, {
      stored: new Map(),
      rows: [],
      visit: { projectId: 'north', entryId: 'first' },
      listening: 0,
    });
    phone.permissions.set('activityRecognition', 'granted');
    phone.motion.set('still');
    const { subscribe, watchSteps } = motion;
    jest.spyOn(motion, 'watchSteps').mockImplementation((listener) => counted(watchSteps(listener)));
    jest.spyOn(motion, 'subscribe').mockImplementation((...asked) => {
      const subscription = subscribe(...asked);
      return { ...subscription, remove: counted(subscription.remove) };
    });
    jest.spyOn(keyValue, 'getItem').mockImplementation(async (key) => world.stored.get(key) ?? null);
    jest.spyOn(keyValue, 'setItem').mockImplementation(async (key, text) => void world.stored.set(key, text));
    jest.spyOn(keyValue, 'setList').mockImplementation((key, members) => keyValue.setItem(key, `[${members.join()}]`));
    jest.spyOn(keyValue, 'removeItem').mockImplementation(async (key) => void world.stored.delete(key));
    jest.spyOn(keyValue, 'getAllKeys').mockImplementation(async () => [...world.stored.keys()]);
    jest.spyOn(attendanceCoreModule, 'getPrivacyClockNow').mockImplementation(() => Date.now());
    jest.spyOn(attendanceCoreModule, 'addPrivacyChangeListener').mockReturnValue(undefined as never);
    jest.spyOn(attendanceCoreModule, 'getRawRetentionClock').mockImplementation(() => ({
      trustedNowUtc: Date.now(),
      bootCount: 1,
      elapsedRealtimeMs: Date.now() - SHIFT_START + HOUR,
      timeTrust: 'trusted_server_anchor',
    }));
    const lastEvaluatedFix = { latitude: 44.48, longitude: 26.1, accuracyM: 8, speedMps: 0, ageMs: 0 };
    jest.spyOn(attendanceCoreModule, 'getUiProjection').mockResolvedValue({ lastEvaluatedFix } as never);
    jest
      .spyOn(offlineV2Store, 'getOpenCanonicalSessionForWorker')
      .mockImplementation(
        async (companyId, workerId) => world.visit && ({ companyId, workerId, ...world.visit } as never),
      );
    jest.spyOn(offlineDb, 'initialize').mockResolvedValue();
    jest.spyOn(offlineDb, 'backfillTimeEntryId').mockResolvedValue(0);
    jest.spyOn(offlineDb, 'insertLocationSample').mockImplementation(async (row) => String(world.rows.push(row)));
    jest.spyOn(offlineSyncService, 'sync').mockResolvedValue(undefined as never);
    jest.spyOn(console, 'warn').mockImplementation(() => undefined);
    await world.handTo(ION.workerId);
  });
  afterEach(async () => {
    // Every service ends by itself when nobody is signed in.
    signIn(null);
    await pass(0);
    jest.useRealTimers();
    jest.restoreAllMocks();
  });
  return world;
}
