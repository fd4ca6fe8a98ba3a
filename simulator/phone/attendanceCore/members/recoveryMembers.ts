/*
 * Connects the application's recovery calls with the core's holds, upload, drafts and copy. Holds
 * and identity go through answer, while the other members exchange JSON text, by overJson or by
 * parsing and stringifying in place. Draft requests are handed on one to one, so the order of
 * begin, seal, prepare and activate is not enforced here.
 */
import type { AttendanceCoreRecoveryMembers } from '@/platform/attendanceCore/attendanceCore.types';
import type { CoreParts } from '../parts';
import { answer, overJson } from './answer';

export function recoveryMembers({ recovery, lookout }: CoreParts): AttendanceCoreRecoveryMembers {
  const { holds, upload, drafts, copy } = recovery;
  return {
    getRecoveryRestoreHold: (scope) => answer(() => holds.get(scope)),
    acquireRecoveryRestoreHold: (scope) => answer(() => holds.acquire(scope)),
    releaseRecoveryRestoreHold: (scope, outcome) =>
      answer(() => {
        const released = holds.release(scope, outcome);
        // Comes after the release, so that the look already runs without this hold; while one is
        // held, the projection reports restore_hold before any other reason. If release throws, no
        // look follows.
        lookout.look();
        return released;
      }),

    getDeviceIdentity: () => answer(() => recovery.identity()),
    signRecoveryMessage: async (message) => JSON.stringify(recovery.sign(message)),
    // Malformed text makes JSON.parse throw before configure is reached, and because the function
    // is async the caller gets a rejected promise.
    configureRecoveryUpload: async (text) => upload.configure(JSON.parse(text)),
    clearRecoveryUpload: async () => upload.configure(null),
    requestRecoverySync: overJson((owner: Parameters<typeof recovery.requestSync>[0]) => recovery.requestSync(owner)),
    getRecoveryUploadCursor: overJson((scope: Parameters<typeof recovery.cursor>[0]) => recovery.cursor(scope)),
    // The text is handed to stage unparsed; only the result is turned into JSON here.
    stageRecoveryPack: async (text) => JSON.stringify(recovery.stage(text)),
    getRecoveryInstallPointStatus: async () => JSON.stringify(upload.status()),
    exchangeRecoveryInventoryPage: overJson((page: Parameters<typeof copy.exchangeProjects>[0]) =>
      copy.exchangeProjects(page),
    ),
    readRecoveryLocalCoveragePage: overJson((page: Parameters<typeof copy.coveragePage>[0]) => copy.coveragePage(page)),

    beginRecoveryDraft: overJson((request: Parameters<typeof drafts.begin>[0]) => drafts.begin(request)),
    beginVerifiedRecoveryDraft: overJson((request: Parameters<typeof drafts.beginVerified>[0]) =>
      drafts.beginVerified(request),
    ),
    sealRecoveryDraft: overJson((request: Parameters<typeof drafts.seal>[0]) => drafts.seal(request)),
    prepareRecoveryDraftActivation: overJson((request: Parameters<typeof drafts.prepareActivation>[0]) =>
      drafts.prepareActivation(request),
    ),
    activateRecoveryDraft: overJson((request: Parameters<typeof drafts.activate>[0]) => drafts.activate(request)),
    abandonRecoveryDraft: overJson((request: Parameters<typeof drafts.abandon>[0]) => drafts.abandon(request)),
  };
}
