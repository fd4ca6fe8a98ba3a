/*
 * Carries the app's recovery calls to the native attendance core, mostly as JSON text, and parses
 * or checks what comes back. Where the core lacks a needed method, some members throw
 * recovery_native_unavailable, while others answer null, false or "unsupported", so that a caller
 * can find out first what the core offers. Answers about restore holds are compared with the scope
 * that was asked about before they are passed on.
 */
import type {
  AttendanceCoreNativeModule,
  AttendanceCoreRecoveryMembers,
  NativeDeviceIdentity,
  NativeRestoreHold,
  RestoreHoldOutcome,
  RestoreHoldScope,
} from '#platform/attendanceCore';
import { askCore, resolveAttendanceCore } from './nativeModule';
import { checkedInstallPointStatus, type RecoveryInstallPointStatus } from './recoveryInstallPointStatus';

type RecoveryMethod = keyof AttendanceCoreRecoveryMembers;

const MAX_COVERAGE_PAGE_LENGTH = 65536;
const MAX_WAKE_ANSWER_LENGTH = 1024;
const WAKE_STATUSES = ['scheduled', 'disabled', 'authorization_required'] as const;

/**
 * All six must exist before uploading counts as supported; a single call below looks for no more
 * than its own method.
 */
const UPLOAD_METHODS: RecoveryMethod[] = [
  'getDeviceIdentity',
  'signRecoveryMessage',
  'configureRecoveryUpload',
  'clearRecoveryUpload',
  'getRecoveryUploadCursor',
  'stageRecoveryPack',
];

const HOLD_METHODS: RecoveryMethod[] = [
  'acquireRecoveryRestoreHold',
  'getRecoveryRestoreHold',
  'releaseRecoveryRestoreHold',
];

const DRAFT_METHODS = {
  begin: 'beginRecoveryDraft',
  seal: 'sealRecoveryDraft',
  prepareActivation: 'prepareRecoveryDraftActivation',
  activate: 'activateRecoveryDraft',
  abandon: 'abandonRecoveryDraft',
} as const;

type Exchange = (request: unknown) => Promise<unknown>;

export type RecoveryDrafts = Record<keyof typeof DRAFT_METHODS, Exchange> & { beginVerified?: Exchange };

/** The core with these methods, or null where one of them is missing. */
function coreOffering<Name extends RecoveryMethod>(
  ...methods: Name[]
): (AttendanceCoreNativeModule & Required<Pick<AttendanceCoreNativeModule, Name>>) | null {
  const core = resolveAttendanceCore();
  // One missing method is enough for null, so the cast claims only what was just tested.
  return core && methods.every((method) => typeof core[method] === 'function')
    ? (core as AttendanceCoreNativeModule & Required<Pick<AttendanceCoreNativeModule, Name>>)
    : null;
}

function requireCore<Name extends RecoveryMethod>(...methods: Name[]) {
  const core = coreOffering(...methods);
  if (!core) throw new Error('recovery_native_unavailable');
  return core;
}

function isInstant(value: unknown): boolean {
  return Number.isSafeInteger(value) && (value as number) > 0;
}

/**
 * Throws unless the hold carries the very scope that was asked about, so an answer for another
 * worker, install or restore is not taken for this one. With an expected status, that must match
 * too: a release as "cancelled" rejects a hold that the core reports as "activated". Without one,
 * held and released both pass.
 */
function checkedHold(
  answer: unknown,
  scope: RestoreHoldScope,
  expected?: { status: 'held' } | { status: 'released'; outcome: RestoreHoldOutcome },
): NativeRestoreHold {
  const hold = answer as NativeRestoreHold | null | undefined;
  const isReleased = hold?.status === 'released';
  // The version test comes first: for a null answer it is already false, and the later reads of
  // the hold never run.
  const valid =
    hold?.version === 1 &&
    isInstant(hold.acquiredAt) &&
    hold.companyId === scope.companyId &&
    hold.workerId === scope.workerId &&
    hold.installKeyId === scope.installKeyId &&
    hold.restoreId === scope.restoreId &&
    hold.candidateHash === scope.candidateHash &&
    (hold.status === 'held' || isReleased) &&
    (!isReleased || (isInstant(hold.releasedAt) && (hold.outcome === 'cancelled' || hold.outcome === 'activated'))) &&
    (!expected || hold.status === expected.status) &&
    (expected?.status !== 'released' || hold.outcome === expected.outcome);
  if (!valid) throw new Error('restore_hold_response_invalid');
  return hold;
}

/**
 * An answer of exactly the maximum length passes. Callers check here before they parse, so an
 * oversized text never reaches JSON.parse.
 */
function boundedText(answer: unknown, maxLength: number, errorCode: string): string {
  if (typeof answer !== 'string' || answer.length > maxLength) throw new Error(errorCode);
  return answer;
}

export const recoveryBridge = {
  async getRecoveryRestoreHold(scope: RestoreHoldScope): Promise<NativeRestoreHold | { status: 'none' }> {
    const answer = await requireCore('getRecoveryRestoreHold').getRecoveryRestoreHold(scope);
    // This answer has no hold to compare with the scope, so it is handled before checkedHold,
    // which would throw on it.
    if ((answer as { status?: unknown } | null)?.status === 'none') return { status: 'none' };
    return checkedHold(answer, scope);
  },

  async acquireRecoveryRestoreHold(scope: RestoreHoldScope): Promise<NativeRestoreHold> {
    // A core that cannot end a hold must never begin one: attendance would stay frozen.
    const answer = await requireCore(...HOLD_METHODS).acquireRecoveryRestoreHold!(scope);
    return checkedHold(answer, scope, { status: 'held' });
  },

  async releaseRecoveryRestoreHold(scope: RestoreHoldScope, outcome: RestoreHoldOutcome): Promise<NativeRestoreHold> {
    // Asks for the release method alone, so that a hold can still be ended where the other two are
    // missing.
    const answer = await requireCore('releaseRecoveryRestoreHold').releaseRecoveryRestoreHold(scope, outcome);
    return checkedHold(answer, scope, { status: 'released', outcome });
  },

  getDeviceIdentity: () => askCore<NativeDeviceIdentity | null>((core) => core.getDeviceIdentity?.(), null),

  supportsRecoveryUpload: (): boolean => coreOffering(...UPLOAD_METHODS) !== null,

  recoveryInventory(): { exchange: Exchange } | null {
    const core = coreOffering('exchangeRecoveryInventoryPage');
    return (
      core && {
        exchange: async (page) => JSON.parse(await core.exchangeRecoveryInventoryPage(JSON.stringify(page))),
      }
    );
  },

  recoveryLocalCoverage(): { readPage: Exchange } | null {
    // Needs the inventory exchange as well, although only coverage pages are read here: without it
    // the caller gets null.
    const core = coreOffering('readRecoveryLocalCoveragePage', 'exchangeRecoveryInventoryPage');
    return (
      core && {
        async readPage(request) {
          const answer = await core.readRecoveryLocalCoveragePage(JSON.stringify(request));
          return JSON.parse(boundedText(answer, MAX_COVERAGE_PAGE_LENGTH, 'recovery_coverage_response_invalid'));
        },
      }
    );
  },

  async getRecoveryInstallPointStatus(): Promise<RecoveryInstallPointStatus | null> {
    const core = coreOffering('getRecoveryInstallPointStatus');
    // Null means that the core lacks the method; an answer that fails the check rejects instead.
    return core && checkedInstallPointStatus(await core.getRecoveryInstallPointStatus());
  },

  recoveryDrafts(): RecoveryDrafts | null {
    // All five steps or none: a core that lacks one of them offers no drafts at all.
    const core = coreOffering(...Object.values(DRAFT_METHODS));
    if (!core) return null;
    const exchange =
      (method: (typeof DRAFT_METHODS)[keyof typeof DRAFT_METHODS]): Exchange =>
      async (request) =>
        JSON.parse(await core[method](JSON.stringify(request)));
    const drafts: RecoveryDrafts = {
      begin: exchange(DRAFT_METHODS.begin),
      seal: exchange(DRAFT_METHODS.seal),
      prepareActivation: exchange(DRAFT_METHODS.prepareActivation),
      activate: exchange(DRAFT_METHODS.activate),
      abandon: exchange(DRAFT_METHODS.abandon),
    };
    // An extra on top of the five: where the core lacks it, beginVerified stays absent, and
    // callers must test for it.
    const verified = coreOffering('beginVerifiedRecoveryDraft');
    if (verified) {
      drafts.beginVerified = async (request) =>
        JSON.parse(await verified.beginVerifiedRecoveryDraft(JSON.stringify(request)));
    }
    return drafts;
  },

  /** The message is signed exactly as the server issued it. */
  async signRecoveryMessage(message: string): Promise<unknown> {
    // Passed as it is, not through JSON.stringify, which would add quotes and escapes and so
    // change the signed text.
    return JSON.parse(await requireCore('signRecoveryMessage').signRecoveryMessage(message));
  },

  async configureRecoveryUpload(config: unknown): Promise<void> {
    await requireCore('configureRecoveryUpload').configureRecoveryUpload(JSON.stringify(config));
  },

  async clearRecoveryUpload(): Promise<void> {
    // Unlike the configuring call, this resolves quietly when there is no core or no such method.
    await resolveAttendanceCore()?.clearRecoveryUpload?.();
  },

  async requestRecoverySync(owner: unknown): Promise<{ status: (typeof WAKE_STATUSES)[number] | 'unsupported' }> {
    const core = coreOffering('requestRecoverySync');
    if (!core) return { status: 'unsupported' };
    const answer = await core.requestRecoverySync(JSON.stringify(owner));
    const invalid = 'recovery_wake_response_invalid';
    // The text "null" parses to null, hence the optional read of the status below. Text that is
    // not JSON rejects with the parser's own error instead of this code.
    const wake = JSON.parse(boundedText(answer, MAX_WAKE_ANSWER_LENGTH, invalid));
    const status = WAKE_STATUSES.find((known) => known === wake?.status);
    if (!status) throw new Error(invalid);
    return { status };
  },

  async getRecoveryUploadCursor(request: unknown): Promise<unknown> {
    const core = requireCore('getRecoveryUploadCursor');
    return JSON.parse(await core.getRecoveryUploadCursor(JSON.stringify(request)));
  },

  /** The pack goes out exactly as the recovery flow wrote it: its text is what gets sealed. */
  async stageRecoveryPack(packText: string): Promise<unknown> {
    return JSON.parse(await requireCore('stageRecoveryPack').stageRecoveryPack(packText));
  },
};
