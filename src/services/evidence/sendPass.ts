import { EvidencePassStopped } from '@/services/offlineSync/errors';
import type { OfflineSyncService } from '@/services/offlineSync/offlineSyncService';
import { withTimeout } from '@/services/offlineSync/timing';
import type { CompleteSession } from '@/store/signedIn';
import { phoneTime } from '@/utils/time';
import { sleep } from '@/utils/timeLimit';
import { findLaneScan, forgetEvidenceScans, type Lane, OWNER_CHANGED } from './lanes';

const BUDGET_MS = 8000;
const MOST_REQUESTS = 16;
const BUDGET_DEFERRED = 'evidence_budget_deferred';

/** What one call of a pass may spend, and for whom. Each member throws `EvidencePassStopped` when either is over. */
export interface EvidenceSendPass {
  readonly auth: CompleteSession;
  readonly requestCount: number;
  readonly isolateSingles: boolean;
  assertCurrent(): void;
  noteBatchHold(): void;
  wait(ms: number): Promise<void>;
  /** An answer that comes too late, or to another owner, is discarded. */
  request<Answer>(send: () => Promise<Answer>): Promise<Answer>;
}

export function evidencePassNow(): number {
  return phoneTime.monotonic();
}

export function createEvidenceSendPass(
  engine: OfflineSyncService,
  auth: CompleteSession,
  startedAt: number,
  lane: Lane,
): EvidenceSendPass {
  let requestCount = 0;
  const timeLeft = () => startedAt + BUDGET_MS - evidencePassNow();
  const assertCurrent = () => {
    if (!auth.isCurrent()) {
      forgetEvidenceScans(engine);
      throw new EvidencePassStopped(OWNER_CHANGED);
    }
    if (timeLeft() <= 0) throw new EvidencePassStopped(BUDGET_DEFERRED);
  };
  return {
    auth,
    get requestCount() {
      return requestCount;
    },
    get isolateSingles() {
      return findLaneScan(engine, lane, auth)?.isolateServerHold === true;
    },
    assertCurrent,
    noteBatchHold() {
      assertCurrent();
      const scan = findLaneScan(engine, lane, auth);
      if (scan) scan.isolateServerHold = true;
    },
    async wait(ms) {
      assertCurrent();
      await sleep(Math.min(ms, Math.ceil(timeLeft())));
      assertCurrent();
    },
    async request(send) {
      assertCurrent();
      if (requestCount >= MOST_REQUESTS) throw new EvidencePassStopped(BUDGET_DEFERRED);
      requestCount += 1;
      try {
        return await withTimeout(send(), Math.max(1, Math.ceil(timeLeft())));
      } finally {
        assertCurrent();
      }
    },
  };
}

/** Once the pass is over, that is the reason for whatever failed in it. */
export function stopOr(pass: EvidenceSendPass, error: unknown): unknown {
  try {
    pass.assertCurrent();
    return error;
  } catch (stop) {
    return stop;
  }
}
