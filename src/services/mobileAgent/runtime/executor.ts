/*
 * Claims stored commands one by one and brings each to an outcome: ignored, succeeded, waiting for
 * a retry or given up. Each claimed command is first checked for reasons not to run it, and only
 * then handed to the adapters. The store keeps the state between runs, and the owner name ties
 * each mark to the claim before it. The caller has to check beforehand that the runtime is on and
 * the negotiation ready, for drain does not.
 */
import type {
  IgnoredCommandState,
  MobileAgentCommand,
  MobileAgentScope,
  MobileAgentV1Store,
} from '@/database/mobileAgentV1';
import { errorText } from '@/utils/errorText';
import type { PlainRecord } from '@/utils/plainData';
import { type OfficeTime, officeTime } from '@/utils/time';
import {
  executeMobileAgentCommand,
  type MobileAgentCommandAdapters,
  MobileAgentCommandExecutionError,
} from '../commandExecution';
import { randomDigits } from '../ids';
import { commandRetryDelayMs } from '../retryDelays';
import { countOf } from './batches';

/**
 * Given with each claim and not renewed while the command runs.
 */
const LEASE_MS = 60_000;
/**
 * Bounds one drain: of 60 due commands 50 are taken now and 10 are left for the next.
 */
const MAX_COMMANDS_PER_RUN = 50;

export interface MobileAgentExecutionSummary {
  claimed: number;
  succeeded: number;
  ignored: number;
  retrying: number;
  deadLetter: number;
  /** Why no command was looked at. */
  blockedByNegotiation: 'runtime_disabled' | 'runtime_unknown' | 'manifest_required' | 'unsupported_command' | null;
}

export const NOTHING_EXECUTED: Readonly<MobileAgentExecutionSummary> = {
  claimed: 0,
  succeeded: 0,
  ignored: 0,
  retrying: 0,
  deadLetter: 0,
  blockedByNegotiation: null,
};

/** Runs the office's stored commands, one at a time and each under a lease. */
export class MobileAgentCommandExecutor {
  private readonly owner: string;

  constructor(
    private readonly store: MobileAgentV1Store,
    private readonly adapters: MobileAgentCommandAdapters = {},
    options: { owner?: string } = {},
  ) {
    this.owner = options.owner ?? `mobile_agent_executor_${randomDigits()}`;
  }

  /** Rejects only when the store does; the command then comes again after its lease. */
  async drain(scope: MobileAgentScope): Promise<MobileAgentExecutionSummary> {
    const { store, owner } = this;
    // A copy, because the constant is shared and the counters below are changed in place.
    const summary = { ...NOTHING_EXECUTED };
    while (summary.claimed < MAX_COMMANDS_PER_RUN) {
      // One moment serves the claim, the expiry check and the mark for an ignored command, so they
      // agree on what time it was.
      const now = officeTime.now();
      const command = await store.claimNextCommand({ scope, owner, leaseMs: LEASE_MS, now });
      if (!command) break;
      summary.claimed += 1;
      const ignored = await this.reasonToIgnore(command, scope, now);
      if (ignored) await store.markCommandIgnored(command.commandId, owner, ...ignored, now);
      // execute returns the name of the counter to raise, so claimed ends up as the sum of the
      // other four.
      summary[ignored ? 'ignored' : await this.execute(command)] += 1;
    }
    return summary;
  }

  /**
   * The first reason in this order wins: a command both cancelled and expired is recorded as
   * cancelled. Null lets it run.
   */
  private async reasonToIgnore(
    { commandId, cancelledAt, expiresAt, targetDeviceId, sessionGeneration }: MobileAgentCommand,
    scope: MobileAgentScope,
    now: OfficeTime,
  ): Promise<[IgnoredCommandState, details: PlainRecord] | null> {
    if (cancelledAt !== null) {
      const tombstone = await this.store.getCancellation(commandId);
      if (!tombstone) return ['ignored_cancelled', { cancelledAt }];
      const { tombstoneId, reasonCode, reason } = tombstone;
      return ['ignored_cancelled', { cancelledAt, tombstoneId, reasonCode, reason }];
    }
    // The moment of expiry is already too late: a command with expiresAt equal to now is ignored.
    if (expiresAt !== null && expiresAt <= now) return ['ignored_expired', { expiresAt, evaluatedAt: now }];
    // A command that names no device may run on any; the session generation below has no such
    // exception and must be equal.
    if (targetDeviceId && targetDeviceId !== scope.deviceId) {
      return ['ignored_wrong_device', { targetDeviceId, actualDeviceId: scope.deviceId }];
    }
    if (sessionGeneration === scope.sessionGeneration) return null;
    return [
      'ignored_wrong_session',
      { commandSessionGeneration: sessionGeneration, activeSessionGeneration: scope.sessionGeneration },
    ];
  }

  private async execute(command: MobileAgentCommand): Promise<'succeeded' | 'retrying' | 'deadLetter'> {
    const { store, owner } = this;
    const { commandId, attemptCount } = command;
    try {
      // The command finishes before its success is written. Both happen inside the try, so an
      // error from either is recorded as a failure below.
      await store.markCommandSucceeded(
        commandId,
        owner,
        await executeMobileAgentCommand(command, store, this.adapters),
      );
      return 'succeeded';
    } catch (error) {
      // Only a MobileAgentCommandExecutionError says for itself whether a retry makes sense.
      // Anything else that is thrown counts as retryable.
      const { code, retryable } =
        error instanceof MobileAgentCommandExecutionError ? error : { code: 'adapter_failure', retryable: true };
      // Read anew, since the command may have taken a while. The wait is 15 s after the first
      // attempt, 30 s after the second and 900 s from the seventh on.
      const now = officeTime.now();
      const nextRetryAt = now + commandRetryDelayMs(attemptCount);
      const failure = { errorCode: code, errorMessage: errorText(error), retryable };
      return countOf(await store.markCommandFailed({ commandId, owner, ...failure, now, nextRetryAt }));
    }
  }
}
