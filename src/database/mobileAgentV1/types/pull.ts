/*
 * Describes one pull of a worker's device: the page as it comes, the input with which it is stored
 * and the counts that storing answers. Commands and cancellations go by the cursor of the page,
 * the snapshots of field subjects by a second one within subjectSync. That is why the result names
 * nextCursor and nextSubjectCursor apart.
 */
import type { PlainRecord } from '@/utils/plainData';
import type { OfficeTime } from '@/utils/time';
import type { MobileAgentCommandType } from '../typeLists';
import type { MobileAgentCommandCancellation } from './commands';
import type { PulledFieldSubjectSnapshot } from './field';
import type { MobileAgentScope, MobileAgentWorker } from './scope';

export interface MobileAgentPullNegotiation {
  status: 'ready' | 'manifest_required' | 'unsupported_command';
  /**
   * Plain strings, like the commandType of the blocked command, so that a type outside
   * MobileAgentCommandType can be named too.
   */
  supportedCommandTypes: string[];
  blockedCommand: {
    commandId: string;
    commandKey: string;
    commandType: string;
    reason: 'unsupported_command_type';
  } | null;
}

export interface PulledCommand extends MobileAgentWorker {
  commandId: string;
  sessionGeneration: number;
  targetDeviceId?: string | null;
  commandType: MobileAgentCommandType;
  schemaVersion: number;
  payload?: PlainRecord;
  serverSequence?: number | null;
  maxAttempts?: number | null;
  notBefore?: number | null;
  expiresAt?: number | null;
  /** How servers flagged a cancelled command before there were tombstones. */
  cancelledAt?: number | null;
  createdAt: number;
}

/**
 * Has its own fromCursor and nextCursor, which must not be mixed up with those of the page around
 * it.
 */
export interface FieldSubjectSyncPage {
  protocolVersion: number;
  fromCursor: string | null;
  nextCursor: string | null;
  hasMore: boolean;
  snapshots: PulledFieldSubjectSnapshot[];
}

export interface MobileAgentPullPage {
  protocolVersion: number;
  runtimeEnabled: boolean;
  negotiation: MobileAgentPullNegotiation;
  commands: PulledCommand[];
  cancellations: MobileAgentCommandCancellation[];
  subjectSync?: FieldSubjectSyncPage | null;
  nextCursor: string | null;
}

/**
 * Adds what the page does not say of itself: whose it is and, where known, when it came.
 */
export interface PulledPageInput extends MobileAgentPullPage {
  scope: MobileAgentScope;
  /** The cursor that the page was asked for with. */
  fromCursor: string | null;
  receivedAt?: OfficeTime;
}

export interface PullPersistResult {
  insertedCommands: number;
  duplicateCommands: number;
  insertedCancellations: number;
  duplicateCancellations: number;
  nextCursor: string | null;
  replayedPage: boolean;
  negotiation: MobileAgentPullNegotiation;
  runtimeEnabled: boolean;
  appliedSubjectSnapshots: number;
  staleSubjectSnapshots: number;
  nextSubjectCursor: string | null;
}
