import { offlineV2SqliteClient } from '../client';
import { removeEmptiedEvidence } from '../emptiedEvidence';
import { runOfflineV2Retention } from '../retention';
import * as adoption from './adoption';
import * as checkoutClaims from './checkoutClaims';
import * as commits from './commits';
import { createStoreContext, type StoreContext, type StorePartners } from './context';
import * as convergenceRuns from './convergenceRuns';
import * as decisionEvidence from './decisionEvidence';
import * as gpsArchive from './gpsArchive';
import * as history from './history';
import * as interruptions from './interruptions';
import * as kioskRows from './kioskRows';
import * as lostVisits from './lostVisits';
import * as openSessions from './openSessions';
import * as outboxHealth from './outboxHealth';
import * as outboxMoves from './outboxMoves';
import * as outboxReads from './outboxReads';
import * as outboxRepairs from './outboxRepairs';
import * as policyViolations from './policyViolations';
import * as purge from './purge';
import * as replay from './replay';
import * as reviewSettlement from './reviewSettlement';
import * as samples from './samples';

export type * from './adoption';
export type * from './checkoutClaims';
export { updateNativeCheckoutClaimTx } from './checkoutClaims';
export type * from './commits';
export { commitCheckInTx, commitCheckOutTx } from './commits';
export type { RetentionPolicy, StorePartners } from './context';
export type * from './convergenceRuns';
export type * from './decisionEvidence';
export type * from './gpsArchive';
export type * from './history';
export type * from './interruptions';
export { commitSessionInterruptionTx } from './interruptions';
export { isAttendanceOperationallyActive } from './isAttendanceOperationallyActive';
export { KIOSK_MARKS, type KioskBacklog } from './kioskRows';
export type * from './openSessions';
export type * from './outboxHealth';
export type * from './outboxMoves';
export { hasConsistentDeadLetterCapture, markOutboxDoneTx } from './outboxMoves';
export type * from './outboxReads';
export type * from './outboxRepairs';
export type * from './policyViolations';
export type * from './purge';
export type * from './replay';
export type * from './reviewSettlement';
export { markOutboxResolvedByReviewTx, setCaptureReceiptOperation } from './reviewSettlement';
export { normalizeAttendanceRuntimeContext } from './runtimeContext';
export type * from './samples';
export { OFFLINE_V2_STORAGE_FULL_ERROR_CODE, OfflineV2StorageFullError } from './storageFull';

type Operation<Args extends unknown[], Answer> = (context: StoreContext, ...args: Args) => Answer;

/**
 * The one object through which the application reads and writes the attendance ledger. Each line names an operation;
 * the module it comes from holds its family.
 */
export class OfflineV2Store {
  private readonly context: StoreContext;

  constructor(partners: StorePartners) {
    this.context = createStoreContext(partners);
  }

  private bind<Args extends unknown[], Answer>(operation: Operation<Args, Answer>): (...args: Args) => Answer {
    return (...args) => operation(this.context, ...args);
  }

  readonly commitCheckIn = this.bind(commits.commitCheckIn);
  readonly commitCheckOut = this.bind(commits.commitCheckOut);
  readonly commitSessionInterruption = this.bind(interruptions.commitSessionInterruption);

  readonly hasActiveSessionForWorker = this.bind(openSessions.hasActiveSessionForWorker);
  readonly getOpenEntryForWorker = this.bind(openSessions.getOpenEntryForWorker);
  readonly getOpenCanonicalSessionForWorker = this.bind(openSessions.getOpenEntryForWorker);
  readonly getEndedEntryAt = this.bind(openSessions.getEndedEntryAt);
  readonly listOpenCanonicalSessions = this.bind(openSessions.listOpenCanonicalSessions);
  readonly resolveEntryLinkage = this.bind(openSessions.resolveEntryLinkage);
  readonly getEntryForCheckout = this.bind(openSessions.getEntryForCheckout);
  readonly findEntryForAttendanceCommit = this.bind(openSessions.findEntryForAttendanceCommit);

  readonly listAttendanceHistory = this.bind(history.listAttendanceHistory);
  readonly getLatestAttendanceHistoryEntry = this.bind(history.getLatestAttendanceHistoryEntry);

  readonly adoptAuthoritativeLocalSession = this.bind(adoption.adoptAuthoritativeLocalSession);
  readonly mirrorServerCheckIn = this.bind(adoption.mirrorServerCheckIn);
  readonly endVisitAsOfficial = this.bind(adoption.endVisitAsOfficial);
  readonly removeMirroredVisit = this.bind(adoption.removeMirroredVisit);
  readonly addClockOffset = this.bind(lostVisits.addClockOffset);
  readonly hasLostVisitOf = this.bind(lostVisits.hasLostVisitOf);
  readonly findInOfficialCopy = this.bind(lostVisits.findInOfficialCopy);

  readonly persistPolicyViolations = this.bind(policyViolations.persistPolicyViolations);
  readonly listPolicyViolationsForWorker = this.bind(policyViolations.listPolicyViolationsForWorker);

  readonly listReadyOutbox = this.bind(outboxReads.listReadyOutbox);
  readonly listReadyOutboxForWorker = this.bind(outboxReads.listReadyOutboxForWorker);
  readonly listWaitingOutboxForWorker = this.bind(outboxReads.listWaitingOutboxForWorker);
  readonly getOutboxByOperationId = this.bind(outboxReads.getOutboxByOperationId);
  readonly getCheckInOutboxForEntry = this.bind(outboxReads.getCheckInOutboxForEntry);
  readonly listKioskBacklog = this.bind(kioskRows.listKioskBacklog);
  readonly isKioskOperation = this.bind(kioskRows.isKioskOperation);
  readonly backfillOutboxScopeFromPayload = this.bind(outboxRepairs.backfillOutboxScopeFromPayload);
  readonly repairWorksiteRuntimeProjectIdentity = this.bind(outboxRepairs.repairWorksiteRuntimeProjectIdentity);

  readonly markOutboxProcessing = this.bind(outboxMoves.markOutboxProcessing);
  readonly claimOutboxBatch = this.bind(outboxMoves.claimOutboxBatch);
  readonly markOutboxRetry = this.bind(outboxMoves.markOutboxRetry);
  readonly markOutboxBlockedAuth = this.bind(outboxMoves.markOutboxBlockedAuth);
  readonly markOutboxDone = this.bind(outboxMoves.markOutboxDone);
  readonly settleOutboxBatch = this.bind(outboxMoves.settleOutboxBatch);
  readonly endsReviewWhenAccepted = this.bind(outboxMoves.endsReviewWhenAccepted);
  readonly moveOutboxToDeadLetter = this.bind(outboxMoves.moveOutboxToDeadLetter);
  readonly requeueDeadLetterOutbox = this.bind(outboxMoves.requeueDeadLetterOutbox);
  readonly markOutboxResolvedByReview = this.bind(reviewSettlement.markOutboxResolvedByReview);
  readonly setServerEntryId = this.bind(outboxMoves.setServerEntryId);
  readonly getServerEntryId = this.bind(outboxMoves.getServerEntryId);

  readonly listDeadLetterOutbox = this.bind(outboxHealth.listDeadLetterOutbox);
  readonly listNeedsReviewRecords = this.bind(outboxHealth.listNeedsReviewRecords);
  readonly getOutboxCounts = this.bind(outboxHealth.getOutboxCounts);
  readonly getOutboxCountsForWorker = this.bind(outboxHealth.getOutboxCountsForWorker);
  readonly getForeignWorkerOutboxCounts = this.bind(outboxHealth.getForeignWorkerOutboxCounts);
  readonly getForeignWorkerOpenEntryCount = this.bind(outboxHealth.getForeignWorkerOpenEntryCount);
  readonly getNeedsReviewEntryCountForWorker = this.bind(outboxHealth.getNeedsReviewEntryCountForWorker);
  readonly getOutboxHealth = this.bind(outboxHealth.getOutboxHealth);
  readonly countRetryingForWorker = this.bind(outboxHealth.countRetryingForWorker);
  readonly getOutboxHealthForWorker = this.bind(outboxHealth.getOutboxHealthForWorker);

  readonly getNativeCheckoutClaim = this.bind(checkoutClaims.getNativeCheckoutClaim);
  readonly acquireNativeCheckoutClaim = this.bind(checkoutClaims.acquireNativeCheckoutClaim);
  readonly updateNativeCheckoutClaim = this.bind(checkoutClaims.updateNativeCheckoutClaim);

  readonly getActiveAuthorityConvergenceRun = this.bind(convergenceRuns.getActiveAuthorityConvergenceRun);
  readonly getBlockingAuthorityConvergenceRun = this.bind(convergenceRuns.getBlockingAuthorityConvergenceRun);
  readonly acquireAuthorityConvergenceRun = this.bind(convergenceRuns.acquireAuthorityConvergenceRun);
  readonly heartbeatAuthorityConvergenceRun = this.bind(convergenceRuns.heartbeatAuthorityConvergenceRun);
  readonly finishAuthorityConvergenceRun = this.bind(convergenceRuns.finishAuthorityConvergenceRun);

  readonly listInterruptedOperationCandidates = this.bind(replay.listInterruptedOperationCandidates);
  readonly replayInterruptedOperations = this.bind(replay.replayInterruptedOperations);
  readonly listDecisionEvidenceCandidates = this.bind(decisionEvidence.listDecisionEvidenceCandidates);
  readonly clearAllData = this.bind(purge.clearAllData);
  readonly clearAllDataWhenSent = this.bind(purge.clearAllDataWhenSent);
  readonly purgeWorkers = this.bind(purge.purgeWorkers);

  readonly insertOrMergeLocationActivitySample = this.bind(samples.insertOrMergeLocationActivitySample);
  readonly insertOrMergeLocationActivitySampleTx = this.bind(samples.insertOrMergeLocationActivitySampleTx);
  readonly persistNativeLocationProofSample = this.bind(samples.persistNativeLocationProofSample);
  readonly listUnsyncedLocationActivitySamples = this.bind(samples.listUnsyncedLocationActivitySamples);
  readonly countUnsyncedActivitySnapshots = this.bind(samples.countUnsyncedActivitySnapshots);
  readonly listUnsyncedActivitySnapshots = this.bind(samples.listUnsyncedActivitySnapshots);
  readonly markLocationSamplesSynced = this.bind(samples.markLocationSamplesSynced);
  readonly markLocationSamplesUnsynced = this.bind(samples.markLocationSamplesUnsynced);
  readonly markActivitySamplesSynced = this.bind(samples.markActivitySamplesSynced);
  readonly listLocationSampleStampsInRange = this.bind(samples.listLocationSampleStampsInRange);
  readonly getLatestSampleForWorker = this.bind(samples.getLatestSampleForWorker);
  readonly getSamplesForTimeEntry = this.bind(samples.getSamplesForTimeEntry);
  readonly getSamplesForSession = this.bind(samples.getSamplesForSession);
  readonly listSamplesInWindow = this.bind(samples.listSamplesInWindow);
  readonly backfillTimeEntryIdForSession = this.bind(samples.backfillTimeEntryIdForSession);
  readonly clearLocationActivitySamplesOlderThan = this.bind(samples.clearLocationActivitySamplesOlderThan);
  readonly clearSyncedLocationActivitySamplesOlderThan = this.bind(samples.clearSyncedLocationActivitySamplesOlderThan);
  readonly getSampleStoreHealth = this.bind(samples.getSampleStoreHealth);

  readonly upsertGpsArchiveStream = this.bind(gpsArchive.upsertGpsArchiveStream);
  readonly requestGpsArchiveCloseBoundary = this.bind(gpsArchive.requestGpsArchiveCloseBoundary);
  readonly listPendingGpsArchiveCloseRequests = this.bind(gpsArchive.listPendingGpsArchiveCloseRequests);
  readonly getLatestGpsArchiveLiveCandidate = this.bind(gpsArchive.getLatestGpsArchiveLiveCandidate);
  readonly getGpsArchiveLivePulseState = this.bind(gpsArchive.getGpsArchiveLivePulseState);
  readonly recordGpsArchiveLivePulse = this.bind(gpsArchive.recordGpsArchiveLivePulse);
  readonly listGpsArchiveCandidateSamples = this.bind(gpsArchive.listGpsArchiveCandidateSamples);
  readonly reserveGpsArchiveSamples = this.bind(gpsArchive.reserveGpsArchiveSamples);
  readonly persistGpsArchiveChunk = this.bind(gpsArchive.persistGpsArchiveChunk);
  readonly listPendingGpsArchiveChunks = this.bind(gpsArchive.listPendingGpsArchiveChunks);
  readonly postponeGpsArchiveChunk = this.bind(gpsArchive.postponeGpsArchiveChunk);
  readonly listSupersededGpsArchiveStreamIds = this.bind(gpsArchive.listSupersededGpsArchiveStreamIds);
  readonly listGpsArchiveChunkSampleIds = this.bind(gpsArchive.listGpsArchiveChunkSampleIds);
  readonly transitionGpsArchiveChunk = this.bind(gpsArchive.transitionGpsArchiveChunk);
  readonly releaseGpsArchiveChunk = this.bind(gpsArchive.releaseGpsArchiveChunk);
  readonly getLatestVerifiedGpsArchiveEvidence = this.bind(gpsArchive.getLatestVerifiedGpsArchiveEvidence);
  readonly getGpsArchivePendingHealthForWorker = this.bind(gpsArchive.getGpsArchivePendingHealthForWorker);
}

export const offlineV2Store = new OfflineV2Store({
  getDb: () => offlineV2SqliteClient.getDb(),
  withIsolatedExistingLedgerTransaction: (options) =>
    offlineV2SqliteClient.withIsolatedExistingLedgerTransaction(options),
  retention: { run: runOfflineV2Retention, removeEmptied: removeEmptiedEvidence },
});
