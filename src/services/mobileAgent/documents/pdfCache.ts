/*
 * Gives the bytes of a worker's PDF from a sealed local copy or, failing that, from a download in
 * chunks that then replaces the copy. open reads the stored row, reuses it when it is the same
 * document and still unseals correctly, and otherwise downloads, verifies, seals and records the
 * PDF. readSaved returns the stored copy and never downloads. The store keeps the row and the
 * vault keeps the encrypted file that the row names, so the two must change in a fixed order.
 * assertCurrent runs around the waits and ends the work by throwing.
 */
import { files } from '#platform/files';
import { type MobileAgentV1Store, mobileAgentV1Store } from '@/database/mobileAgentV1';
import { demand } from '@/utils/importValues';
import { copyPlainRecord } from '@/utils/plainData';
import { type FreeSpace, MOBILE_AGENT_MEDIA_ENCRYPTION_OVERHEAD_BYTES } from '../media/limits';
import { type MediaIdentity, MobileAgentMediaVault } from '../media/vault';
import type { MobileAgentSession } from '../runtime/transport';
import { recordOrEmpty } from '../wire/wire';
import { PDF_MIME_TYPE } from './content';
import { bytesOfChunk, demandRoom, hasPdfHeader, inTime, WORKER_PDF_CHUNK_BYTES } from './pdfBytes';
import {
  checkedRow,
  checkedSnapshot,
  isSamePdfDocument,
  type WorkerDocumentPdfCacheRow,
  type WorkerDocumentPdfSnapshot,
} from './pdfCacheRow';
import type { Guard, WorkerPdfContent } from './types';

interface CachePort {
  store: Pick<MobileAgentV1Store, 'getDocumentPdfCache' | 'putDocumentPdfCache'>;
  vault: Pick<MobileAgentMediaVault, 'hashBytes' | 'sealBytes' | 'open' | 'remove'>;
  availableBytes: FreeSpace;
}

type GetChunk = (offset: number) => Promise<unknown>;

interface Opening {
  scope: MobileAgentSession;
  snapshot: WorkerDocumentPdfSnapshot;
  assertCurrent: Guard;
  /** Without it nothing is downloaded. */
  getChunk?: GetChunk;
}

export interface WorkerDocumentPdfRead {
  snapshot: WorkerDocumentPdfSnapshot;
  bytes: Uint8Array;
  source: 'cache' | 'download';
}

/**
 * Sealing and unsealing both take the identity from here, and in unseal it overrides what the
 * row's sealed part says. A change to the mediaId format therefore also touches copies that are
 * already stored.
 */
const identityOf = (scope: MobileAgentSession, { signIntentId }: WorkerDocumentPdfSnapshot): MediaIdentity => ({
  mediaId: `document:${signIntentId}:${scope.deviceId}`,
  companyId: scope.companyId,
  workerId: scope.workerId,
  mimeType: PDF_MIME_TYPE,
});

/**
 * Compares JSON text, so the order of members counts, while an undefined member equals a missing
 * one. For confirmWritten, a row must come back from the store with its members in the order they
 * were written.
 */
const readsAlike = (one: unknown, other: unknown) => JSON.stringify(one) === JSON.stringify(other);

async function download({ snapshot, assertCurrent }: Opening, getChunk: GetChunk): Promise<Uint8Array> {
  const { byteLength, sha256 } = snapshot.content;
  const whole = new Uint8Array(byteLength);
  // A PDF of 10,000,000 bytes is asked for at offsets 0, 4,194,304 and 8,388,608, and its last
  // chunk must hold exactly 1,611,392 bytes.
  for (let offset = 0; offset < byteLength; offset += WORKER_PDF_CHUNK_BYTES) {
    await assertCurrent();
    const chunk = recordOrEmpty(await inTime(getChunk(offset)));
    await assertCurrent();
    const bytes = bytesOfChunk(chunk, offset, byteLength);
    // Each chunk has to name the hash of the whole PDF and of the frozen document, so chunks of
    // two different documents cannot be joined.
    const isOfDocument = chunk.sha256 === sha256 && chunk.frozenContentHash === snapshot.frozenContentHash;
    demand(bytes && isOfDocument, 'document_pdf_chunk_invalid');
    whole.set(bytes, offset);
  }
  return whole;
}

/** Keeps one PDF for each owner, sealed: the last that was opened. */
export class WorkerDocumentPdfCache {
  private isOpening = false;

  constructor(private readonly port: CachePort) {}

  async open({ scope, snapshot, ...rest }: Opening): Promise<WorkerDocumentPdfRead> {
    // A second open is refused, not queued. Check and set have no await between them, so two calls
    // cannot both pass. readSaved does not look at this flag.
    demand(!this.isOpening, 'document_pdf_busy');
    this.isOpening = true;
    try {
      return await this.openAlone({
        ...rest,
        scope,
        snapshot: checkedSnapshot(copyPlainRecord(snapshot)),
      });
    } finally {
      this.isOpening = false;
    }
  }

  /**
   * Null means that nothing is stored. A damaged copy rejects, as there is no download to fall
   * back on.
   */
  async readSaved(scope: MobileAgentSession, assertCurrent: Guard): Promise<WorkerDocumentPdfRead | null> {
    const row = await this.readRow(scope, assertCurrent);
    return row && { snapshot: row.snapshot, bytes: await this.unseal(scope, row, assertCurrent), source: 'cache' };
  }

  private async openAlone(opening: Opening): Promise<WorkerDocumentPdfRead> {
    const { scope, snapshot, assertCurrent, getChunk } = opening;
    const earlier = await this.readRow(scope, assertCurrent);
    const cached = earlier && isSamePdfDocument(earlier.snapshot, snapshot) && (await this.reuse(opening, earlier));
    if (cached) return cached;

    // Without getChunk this is reached only when there is no row or the row holds another
    // document. A damaged copy has already rejected in reuse.
    demand(getChunk, 'document_pdf_offline');
    await this.reserveRoom(snapshot.content);
    const bytes = await download(opening, getChunk);
    await this.verify(bytes, snapshot.content);
    await assertCurrent();
    // Asked a second time because the free space may have shrunk during the download.
    await this.reserveRoom(snapshot.content);
    const row = await this.keep(opening, bytes);
    const replaced = earlier?.sealed.encryptedFileUri;
    await this.confirmWritten(opening, row);
    // The old file goes only after the new row has been read back from the store, as until then
    // the stored row might still name it. The comparison protects the new file should both have
    // the same address.
    if (replaced && replaced !== row.sealed.encryptedFileUri) await this.discard(replaced);
    await assertCurrent();
    return { snapshot, bytes, source: 'download' };
  }

  /** Null for a damaged copy that a download can replace. */
  private async reuse(opening: Opening, row: WorkerDocumentPdfCacheRow): Promise<WorkerDocumentPdfRead | null> {
    const { scope, snapshot, assertCurrent, getChunk } = opening;
    const bytes = await this.unseal(scope, row, assertCurrent).catch(async (error: unknown) => {
      // When the session is over, its error must come out here. Otherwise the failed unsealing
      // would be taken for damage and lead to a download.
      await assertCurrent();
      if (!getChunk) throw error;
      return null;
    });
    if (!bytes) return null;
    // Offline, the stored snapshot is returned even if it is older than the one asked for. Online,
    // it is returned as it stands only when both are alike.
    if (!getChunk || readsAlike(row.snapshot, snapshot)) return { snapshot: row.snapshot, bytes, source: 'cache' };
    // The same PDF under a newer record, as when the document has been signed meanwhile.
    const renewed = { ...row, snapshot };
    await assertCurrent();
    await this.port.store.putDocumentPdfCache(scope, renewed);
    await this.confirmWritten(opening, renewed);
    await assertCurrent();
    return { snapshot, bytes, source: 'cache' };
  }

  /** The row names a file only after that file has been read back. */
  private async keep({ scope, snapshot, assertCurrent }: Opening, bytes: Uint8Array) {
    const sealed = await this.port.vault.sealBytes({ ...identityOf(scope, snapshot), bytes });
    try {
      const row = checkedRow({ version: 1, snapshot, sealed });
      await this.unseal(scope, row, assertCurrent);
      await this.port.store.putDocumentPdfCache(scope, row);
      return row;
    } catch (error) {
      // A sealed file whose row could not be checked or stored would otherwise stay behind.
      await this.discard(sealed.encryptedFileUri);
      throw error;
    }
  }

  private async confirmWritten({ scope }: Opening, row: WorkerDocumentPdfCacheRow): Promise<void> {
    // A mismatch rejects before openAlone discards the replaced file.
    demand(readsAlike(await this.port.store.getDocumentPdfCache(scope), row), 'document_pdf_cache_commit_unconfirmed');
  }

  private async readRow(scope: MobileAgentSession, assertCurrent: Guard): Promise<WorkerDocumentPdfCacheRow | null> {
    await assertCurrent();
    const stored = await this.port.store.getDocumentPdfCache(scope);
    await assertCurrent();
    return stored && checkedRow(stored);
  }

  private async unseal(scope: MobileAgentSession, row: WorkerDocumentPdfCacheRow, assertCurrent: Guard) {
    await assertCurrent();
    const bytes = await this.port.vault.open({ ...row.sealed, ...identityOf(scope, row.snapshot) });
    // The bytes are checked against the row's own content, so in readSaved, too, a copy with a
    // wrong length, header or hash is never handed out.
    await this.verify(bytes, row.snapshot.content);
    await assertCurrent();
    return bytes;
  }

  private async verify(bytes: Uint8Array, { byteLength, sha256 }: WorkerPdfContent): Promise<void> {
    demand(
      bytes.length === byteLength && hasPdfHeader(bytes) && (await this.port.vault.hashBytes(bytes)) === sha256,
      'document_pdf_integrity_failed',
    );
  }

  private reserveRoom({ byteLength }: WorkerPdfContent): Promise<void> {
    // A PDF of 1,000,000 bytes asks for 2,000,000 plus the encryption overhead, and demandRoom
    // adds the attendance reserve to that.
    return demandRoom(this.port.availableBytes, 2 * byteLength + MOBILE_AGENT_MEDIA_ENCRYPTION_OVERHEAD_BYTES);
  }

  private discard(uri: string): Promise<void> {
    // A failed removal is swallowed, so that it neither spoils a finished download nor hides the
    // error that keep throws again.
    return this.port.vault.remove(uri).catch(() => undefined);
  }
}

let ofThisPhone: WorkerDocumentPdfCache | null = null;

/**
 * The instance is made at the first call and then shared, which makes its isOpening flag count for
 * all who get the cache here.
 */
export function getWorkerDocumentPdfCache(): WorkerDocumentPdfCache {
  ofThisPhone ??= new WorkerDocumentPdfCache({
    store: mobileAgentV1Store,
    vault: new MobileAgentMediaVault(),
    availableBytes: () => files.availableBytes(),
  });
  return ofThisPhone;
}
