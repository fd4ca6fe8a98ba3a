import type { WorkSite } from '#platform/attendanceCore';
import { readSignedInWorker } from '@/store/signedIn';
import { attempt } from '@/utils/attempt';
import type { LocationDecisionEnvelope, SuppressedCheckInConflict, WorkSiteScopeOptions } from './types';

export interface ConfirmedCheckIn {
  siteId: string;
  siteName: string;
  runtimeCandidateKey: string | null;
  at: number;
  isManual: boolean;
}

interface Remembered {
  sites: readonly WorkSite[];
  scope: WorkSiteScopeOptions;
  assignmentScopeStatus: string | null;
  checkIn: ConfirmedCheckIn | null;
  suppressedConflict: SuppressedCheckInConflict | null;
  lastDecision: LocationDecisionEnvelope | null;
}

const NOTHING: Remembered = {
  sites: [],
  scope: {},
  assignmentScopeStatus: null,
  checkIn: null,
  suppressedConflict: null,
  lastDecision: null,
};

/**
 * What is known of one worker. The service outlives a sign-out, and the next worker on this phone must find neither
 * the sites nor the hours of the one before.
 */
export class WorkerMemory {
  private owner = '';
  private remembered = NOTHING;

  /** Tells workers apart; to be compared after anything that took time. */
  currentOwner(): string {
    const worker = attempt(readSignedInWorker);
    return worker ? JSON.stringify([worker.companyId, worker.workerId]) : '';
  }

  recall(): Remembered {
    return this.owner === this.currentOwner() ? this.remembered : NOTHING;
  }

  remember(change: Partial<Remembered>): void {
    this.remembered = { ...this.recall(), ...change };
    this.owner = this.currentOwner();
  }
}
