import '@simulator/testing/buildSettings';
import {
  HOUR,
  MORNING,
  type PhoneWithCore,
  SITE_A,
  WORKER,
  workerConfiguration,
} from '@simulator/testing/attendanceCore';
import type { AttendanceCoreNativeModule } from '#platform/attendanceCore';
import type { PontajConfig, PontajConfigView } from '@/services/attendanceMode/pontajModeService';
import { useAuthStore } from '@/store/authStore';

type Core = { [Name in keyof AttendanceCoreNativeModule]?: unknown };

/**
 * The native core that a test has on board: a simulated one, with members replaced as the test needs.
 * The facade keeps the core that it found, so this one stands for whatever the test puts behind it.
 */
export const onBoard: { phone: PhoneWithCore | null; replaced: Core } = { phone: null, replaced: {} };

export const attendanceCorePort = {
  module() {
    if (!onBoard.phone && Object.keys(onBoard.replaced).length === 0) return null;
    const get = (_target: object, name: string) =>
      Reflect.get(onBoard.replaced, name) ?? (onBoard.phone && Reflect.get(onBoard.phone.module, name));
    return new Proxy({}, { get: get as ProxyHandler<object>['get'] });
  },
};

type PrivacyFields = Pick<PontajConfig, 'privacyPolicy' | 'privacyPolicyHistory' | 'privacyDutyStop'> &
  Partial<Pick<PontajConfigView, 'runtimeConfigHydration'>>;

/** Holds a worker's privacy configuration as the attendance mode service does. */
export class ModeServiceInMemory {
  readonly listeners = new Set<() => void>();
  readonly ensureCapturePrivacyDay = jest.fn(async (_dayKey: string) => true);
  readonly retainNativeContinuationCapture = jest.fn(async () => true);
  readonly refreshConfig = jest.fn(async () => undefined);
  private config: PrivacyFields = { privacyPolicy: null, privacyPolicyHistory: [], privacyDutyStop: null };

  getConfig(): PontajConfigView {
    return { ...this.config } as PontajConfigView;
  }

  async setConfig(change: Partial<PrivacyFields>): Promise<void> {
    this.config = { ...this.config, ...change };
    for (const listener of [...this.listeners]) listener();
  }

  onConfigChange(listener: () => void): () => void {
    this.listeners.add(listener);
    return () => this.listeners.delete(listener);
  }
}

/** The policy that the simulated core is configured with for these hours. */
export function publishedPolicy(hours: { from: number; to: number }[]) {
  return workerConfiguration(hours).privacyPolicy!;
}

/** Lets a duty at site A, which ends eight hours after it has begun, go on for two more. */
export const CONTINUATION_RULE = {
  ruleReceiptId: 'receipt',
  ruleRevision: '1',
  dutyId: 'duty-0',
  projectId: SITE_A.id,
  baseIntervalId: `interval-0-${SITE_A.id}`,
  baseEndTsUtc: MORNING + 9 * HOUR,
  earliestConfirmationTsUtc: MORNING + 8 * HOUR,
  maxEndTsUtc: MORNING + 11 * HOUR,
};

/** The session store begins by looking for a stored session: what a test signs in before that is overwritten. */
export async function sessionStoreStarted(): Promise<void> {
  while (useAuthStore.getState().isLoading) await new Promise((resolve) => setImmediate(resolve));
}

export function signIn(worker: { companyId: string; workerId: string; sessionGeneration: number } = WORKER): void {
  const { companyId, workerId, sessionGeneration } = worker;
  useAuthStore.setState({
    user: { id: workerId, workerId, companyId, name: workerId, email: '', role: 'worker' },
    workerId,
    sessionGeneration,
    sessionToken: `token-${workerId}`,
    isAuthenticated: true,
    trackingConsentAccepted: true,
  });
}

export function signOut(): void {
  useAuthStore.setState({ user: null, workerId: null, sessionToken: null, isAuthenticated: false });
}
