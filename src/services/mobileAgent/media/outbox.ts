/*
 * Seals a captured item into the vault, records it as a row in the store, and uploads such rows
 * later. Captures wait for one another in a shared chain. A drain first finishes captures noted by
 * an earlier process, then claims one row at a time, opens its file, asks the remote for a grant,
 * uploads, finalizes and stores the receipt. A failure on that path is written to the row with the
 * time of the next try. The chain, the captured ids and the running drain belong to the module, so
 * separate outbox instances share them.
 */
import { files } from '#platform/files';
import {
  type MediaManifest,
  type MediaReceipt,
  type MobileAgentV1Store,
  mobileAgentV1Store,
} from '@/database/mobileAgentV1';
import { createChain } from '@/utils/async';
import { errorText } from '@/utils/errorText';
import { officeTime } from '@/utils/time';
import { mediaRetryDelayMs } from '../retryDelays';
import { countOf } from '../runtime/batches';
import type { MobileAgentSession } from '../runtime/transport';
import { listBegunCaptures, type MediaCaptureRequest, noteCaptureBegun, noteCaptureEnded } from './begunCaptures';
import { classifyDeliveryFailure, type DeliveryStage } from './deliveryFailure';
import { type FreeSpace, hasRoomFor, MAX_MEDIA_BYTES } from './limits';
import { discard, openRow, sealedFields } from './sealedRows';
import { EMPTY_SOURCE, MobileAgentMediaVault } from './vault';

interface UploadAddress {
  uploadUrl: string;
  requiredHeaders: Record<string, string>;
}

export type MediaUploadGrant =
  { status: 'duplicate'; receipt: MediaReceipt } | ({ status: 'upload_granted'; messageId: string } & UploadAddress);

export interface MediaRemote {
  begin(manifest: MediaManifest): Promise<MediaUploadGrant>;
  upload(upload: UploadAddress & { bytes: Uint8Array }): Promise<void>;
  finalize(uploaded: { manifest: MediaManifest; messageId: string }): Promise<{ receipt: MediaReceipt }>;
}

/**
 * Each claimed row adds one to claimed and one for its outcome: of three claimed, two delivered
 * and one put off leave delivered at 2.
 */
export interface MediaDrainSummary {
  claimed: number;
  delivered: number;
  retrying: number;
  deadLetter: number;
}

interface MediaOutboxOptions {
  store?: MobileAgentV1Store;
  vault?: MobileAgentMediaVault;
  /**
   * Without it captures are still stored, but each claimed row fails at the open stage and is put
   * off.
   */
  remote?: MediaRemote;
  owner?: string;
  availableDiskSpace?: FreeSpace;
  /** Asked before each upload; anything but true ends the drain. */
  beforeUpload?(scope: MobileAgentSession): Promise<boolean>;
}

/**
 * Counts claimed rows, delivered or not: of six ready rows one drain takes at most four.
 */
const TURNS_PER_DRAIN = 4;
const MAX_ERROR_LENGTH = 1000;
const TOO_LARGE = 'media size exceeds the safety limit';
/**
 * Matches the whole message, such as media_r2_upload_failed:403 or
 * media_r2_upload_failed:403:AccessDenied, so longer free text never reaches the log through it.
 */
const STORAGE_REFUSAL = /^media_r2_upload_failed:\d{3}(:[A-Za-z]{1,64})?$/;

// Of the process: all outboxes claim under one name, so nothing else keeps their drains apart.
const inCaptureOrder = createChain();
/** Their worker is there: what could not be stored is his to try again or to give up. */
const ofThisProcess = new Set<string>();
let runningDrain: Promise<void> | null = null;

/**
 * Resolves at once when nothing runs, and rejects if the running drain does.
 */
export const waitForRunningDrain = async () => runningDrain ?? undefined;

/** Makes a voice note or photo safe on the phone first, and delivers it when it can. */
export class MobileAgentMediaOutbox {
  private readonly store: MobileAgentV1Store;
  private readonly vault: MobileAgentMediaVault;
  private readonly owner: string;

  constructor(private readonly options: MediaOutboxOptions = {}) {
    this.store = options.store ?? mobileAgentV1Store;
    this.vault = options.vault ?? new MobileAgentMediaVault();
    this.owner = options.owner ?? 'media-uploader';
  }

  /** The source is removed only once the row is stored; after a failure it is still there. */
  capture(request: MediaCaptureRequest) {
    return inCaptureOrder(async () => {
      // Added before anything can fail, so that finishBegunCaptures skips this item for as long as
      // the process lives.
      ofThisProcess.add(request.mediaId);
      // Must be stored before sealing starts: a process killed after this point leaves a note for
      // the next one to find.
      await noteCaptureBegun(this.store, request);
      const saved = await this.captureDurably(request);
      // Reached only after success, so a failed capture stays noted. The row is stored by now, so
      // failing to clear the note must not fail the capture.
      await noteCaptureEnded(this.store, request).catch(() => undefined);
      return saved;
    });
  }

  /** Stores what a killed process was capturing, or had no room for, each item for its own worker: no plain file stays. */
  finishBegunCaptures(): Promise<void> {
    return inCaptureOrder(async () => {
      for (const request of await listBegunCaptures(this.store)) {
        if (ofThisProcess.has(request.mediaId)) continue;
        // It stays noted, for the next time.
        await this.finishCapture(request).catch(() => undefined);
      }
    });
  }

  /** Does nothing while another drain runs. */
  async drain(scope: MobileAgentSession): Promise<MediaDrainSummary> {
    const summary = { claimed: 0, delivered: 0, retrying: 0, deadLetter: 0 };
    if (runningDrain) return summary;
    // Nothing is awaited between the check and this assignment, so two calls cannot both start a
    // drain.
    runningDrain = this.takeTurns(scope, summary).finally(() => {
      runningDrain = null;
    });
    await runningDrain;
    return summary;
  }

  private async takeTurns(scope: MobileAgentSession, summary: MediaDrainSummary): Promise<void> {
    // Trouble with old captures must not hold back rows that are already stored.
    await this.finishBegunCaptures().catch(() => undefined);
    // Asked again before each claim, and a rejection counts as a no.
    while (summary.claimed < TURNS_PER_DRAIN && (await this.mayUpload(scope).catch(() => false))) {
      // One row at a time: when the next answer is no, no further row has been claimed in vain.
      const [manifest] = await this.store.claimMediaManifests({ scope, owner: this.owner, limit: 1 });
      if (!manifest) break;
      summary.claimed += 1;
      summary[await this.deliver(scope, manifest)] += 1;
    }
  }

  private async finishCapture(request: MediaCaptureRequest): Promise<void> {
    if (await files.exists(request.sourceUri)) {
      await this.captureDurably(request).catch((error) => {
        // An item that is too large or empty would fail again each time, so its source is deleted
        // and its note cleared. Other errors are passed on before the note is cleared, which keeps
        // the item for a later pass.
        if (![TOO_LARGE, EMPTY_SOURCE].includes(errorText(error))) throw error;
        return this.vault.remove(request.sourceUri);
      });
    }
    await noteCaptureEnded(this.store, request);
  }

  private async captureDurably({ sourceUri, ...item }: MediaCaptureRequest) {
    const { store, vault } = this;
    const { scope, mediaId, mimeType } = item;
    const limit = MAX_MEDIA_BYTES[item.mediaKind];
    const { availableDiskSpace = () => files.availableBytes() } = this.options;
    // Asks for room for the largest item of this kind, because the real size is known only after
    // the source has been read.
    if (!(await hasRoomFor(limit, availableDiskSpace))) throw new Error('media_storage_reserve_protected');
    const sealed = await vault.seal({
      mediaId,
      companyId: scope.companyId,
      workerId: scope.workerId,
      mimeType,
      sourceUri,
    });
    // True once the stored row points at the file sealed just now. While it is false, the finally
    // block deletes that file, so neither a failure nor a repeat leaves an unused one.
    let isInRow = false;
    try {
      if (sealed.plaintextByteLength > limit) throw new Error(TOO_LARGE);
      const { manifest, created } = await store.enqueueMediaManifest({
        ...item,
        ...sealedFields(sealed),
        clientMessageId: mediaId,
      });
      // A repeated capture can get back the earlier row. If that row names file A and this seal
      // wrote file B, B is discarded and A is checked before the source goes.
      isInRow = manifest.encryptedFileUri === sealed.encryptedFileUri;
      // The source may go only if the earlier copy is whole.
      if (!isInRow && manifest.state !== 'done') await openRow(vault, manifest.mediaId, manifest);
      await discard(vault, sourceUri);
      return { status: 'saved', mediaId, created } as const;
    } finally {
      if (!isInRow) await discard(vault, sealed.encryptedFileUri);
    }
  }

  private async mayUpload(scope: MobileAgentSession): Promise<boolean> {
    const { beforeUpload } = this.options;
    // Looks for ready rows first, so beforeUpload is not asked when there is nothing to send.
    return !beforeUpload || ((await this.store.hasReadyMediaManifests(scope)) && (await beforeUpload(scope)) === true);
  }

  private async deliver(scope: MobileAgentSession, manifest: MediaManifest) {
    const { store, vault, owner } = this;
    const { remote } = this.options;
    const { mediaId } = manifest;
    // Moved on before each step, so that the catch block knows which step failed.
    let stage: DeliveryStage = 'open';
    try {
      if (!remote) throw new Error('media remote transport unavailable');
      const bytes = await openRow(vault, mediaId, manifest);
      stage = 'reserve';
      const grant = await remote.begin(manifest);
      let receipt: MediaReceipt;
      // The remote has this item already and sends its receipt along, so upload and finalize are
      // skipped.
      if (grant.status === 'duplicate') {
        ({ receipt } = grant);
      } else {
        stage = 'upload';
        await remote.upload({ uploadUrl: grant.uploadUrl, requiredHeaders: grant.requiredHeaders, bytes });
        stage = 'finalize';
        ({ receipt } = await remote.finalize({ manifest, messageId: grant.messageId }));
      }
      stage = 'receipt';
      await store.applyMediaReceipt({ scope, mediaId, owner, receipt });
    } catch (error) {
      return this.putOff(scope, manifest, stage, error);
    }
    // Comes after the receipt is stored: had that failed, the next try would still need the file.
    await discard(vault, manifest.encryptedFileUri);
    return 'delivered';
  }

  /**
   * If marking the row fails too, the rejection passes through deliver and ends the whole drain.
   */
  private async putOff(
    scope: MobileAgentSession,
    { mediaId, attemptCount }: MediaManifest,
    stage: DeliveryStage,
    error: unknown,
  ) {
    const { errorCode, retryable } = classifyDeliveryFailure(error, stage);
    const message = errorText(error);
    // For the log only. The row gets the classified code and the message, cut to 1000 characters.
    const code = STORAGE_REFUSAL.test(message) ? message : errorCode;
    console.warn('[MobileAgentMediaOutbox] delivery deferred', { stage, code, retryable });
    const now = officeTime.now();
    const state = await this.store.markMediaManifestFailed({
      scope,
      mediaId,
      owner: this.owner,
      errorCode,
      errorMessage: message.slice(0, MAX_ERROR_LENGTH),
      retryable,
      nextRetryAt: now + mediaRetryDelayMs(attemptCount),
      now,
    });
    return countOf(state);
  }
}
