/*
 * Holds the policy state in memory and mirrors it to key-value storage. The stored value is read
 * on first need; setting or clearing changes memory first and storage second, so a failed write
 * still leaves the choice in force while the service lives.
 */
import { keyValue } from '#platform/keyValue';
import type { ReliabilityPolicyState } from './deviceEligibility';

export interface ReliabilityPolicySnapshot {
  policyState: ReliabilityPolicyState;
  source: 'default' | 'storage';
}

const POLICY_STATE_KEY = '@reliability_policy_state_v1';
const DEFAULT_SNAPSHOT: ReliabilityPolicySnapshot = { policyState: 'BYOD', source: 'default' };

/** Whether the phone is managed by the firm or the worker's own. */
export class ReliabilityPolicyStateService {
  private snapshot = DEFAULT_SNAPSHOT;
  private isLoaded = false;

  async initialize(): Promise<void> {
    if (this.isLoaded) return;
    // A failed read counts as nothing stored and is not tried again.
    const stored = await keyValue.getItem(POLICY_STATE_KEY).catch(() => null);
    // A choice made while the key was being read stands.
    if (this.isLoaded) return;
    // Any other stored text leaves the default in place.
    if (stored === 'managed' || stored === 'BYOD') this.snapshot = { policyState: stored, source: 'storage' };
    this.isLoaded = true;
  }

  async getSnapshot(): Promise<ReliabilityPolicySnapshot> {
    await this.initialize();
    return this.getCachedSnapshot();
  }

  getCachedSnapshot(): ReliabilityPolicySnapshot {
    // A copy, so that callers cannot alter the shared default. Before initialize has finished this
    // may still be the default.
    return { ...this.snapshot };
  }

  async getPolicyState(): Promise<ReliabilityPolicyState> {
    return (await this.getSnapshot()).policyState;
  }

  async setPolicyState(policyState: ReliabilityPolicyState): Promise<void> {
    this.snapshot = { policyState, source: 'storage' };
    this.isLoaded = true;
    await keyValue.setItem(POLICY_STATE_KEY, policyState).catch(() => undefined);
  }

  async clearPolicyStateOverride(): Promise<void> {
    this.snapshot = DEFAULT_SNAPSHOT;
    // Counts as loaded, so a read still under way cannot bring the cleared value back.
    this.isLoaded = true;
    await keyValue.removeItem(POLICY_STATE_KEY).catch(() => undefined);
  }
}

export const reliabilityPolicyStateService = new ReliabilityPolicyStateService();
