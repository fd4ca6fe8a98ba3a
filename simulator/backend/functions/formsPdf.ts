/*
 * Serves forms to a worker's phone as PDF: the source PDF of a form, and the signed copy rendered
 * from its sign intent. Both actions start from the worker's own intent and refuse when the hashes
 * the phone expects no longer match. The signed copy is rendered on the first request and kept per
 * intent and locale, so that later chunks are cut from the same bytes. The phone passes each
 * nextOffset back as the next offset until it is null; a form without a source PDF has its signed
 * copy sent whole.
 */
import { v } from 'convex/values';
import { type ActionContext, action, refusal } from '../define';
import { FROM_PHONE, requirePhone } from '../rules/agent/access';
import { requireOpen, requireOwnIntent, requireSigned, type SignedIntent } from '../rules/forms/intents';
import { type Locale, renderSignedPdf } from '../rules/forms/signedPdf';
import { PDF, sha256Of, sourceKeyOf } from '../rules/forms/sourcePdf';
import type { Storage } from '../storage';

declare module '../schema' {
  interface Tables {
    /** Under the key of its bytes. No two renderings are alike, and all chunks of a copy must be of one. */
    signedPdfs: { sha256: string; pageCount: number };
  }
}

const CHUNK_BYTES = 4 * 1024 * 1024;

type Context = ActionContext & { storage: Storage };

const ownIntent = (
  { transact, now }: Context,
  args: { sessionToken: string; deviceId: string; signIntentId: string },
) => transact((db) => requireOwnIntent(db, requirePhone({ db, now }, args).worker._id, args.signIntentId));

function stored({ storage }: Context, key: string): Buffer {
  const found = storage.read(key);
  if (!found) throw refusal('document_copy_unavailable', 'The file is missing');
  return found.bytes;
}

/**
 * Copies the bytes first, because a Buffer from subarray is a view: its own buffer would hold the
 * whole file, or even unrelated pooled memory, rather than the chunk.
 */
const binary = (bytes: Uint8Array) => ({ bytes: new Uint8Array(bytes).buffer, byteLength: bytes.length });

/**
 * Offsets must be multiples of CHUNK_BYTES inside the file. A file of 10 MiB has chunks at 0,
 * 4194304 and 8388608; the last is 2 MiB long and its nextOffset is null. An empty file has no
 * valid offset, not even 0, and NaN fails the remainder test.
 */
function chunkOf(whole: Buffer, offset: number) {
  if (offset < 0 || offset >= whole.length || offset % CHUNK_BYTES !== 0) {
    throw refusal('document_pdf_range_invalid', 'No chunk begins there');
  }
  const end = offset + CHUNK_BYTES;
  const nextOffset = end < whole.length ? end : null;
  return { ...binary(whole.subarray(offset, end)), offset, nextOffset, totalByteLength: whole.length };
}

export const getWorkerDocumentPdfChunkForSession = action({
  args: {
    ...FROM_PHONE,
    signIntentId: v.string(),
    expectedFrozenContentHash: v.string(),
    expectedSha256: v.string(),
    offset: v.number(),
  },
  run: async (context, args) => {
    const intent = ownIntent(context, args);
    const { pdf, frozenContentHash, signature } = intent;
    // A signed form stays readable later on, so openness is asked only of an unsigned one.
    if (!signature) requireOpen(intent, context.now);
    // An intent without a PDF is refused here too, since undefined equals no expected hash. The
    // lines below rely on pdf being present.
    if (pdf?.sha256 !== args.expectedSha256 || frozenContentHash !== args.expectedFrozenContentHash) {
      throw refusal('document_content_changed', 'The document has changed');
    }
    return { ...chunkOf(stored(context, sourceKeyOf(pdf)), args.offset), sha256: pdf.sha256, frozenContentHash };
  },
});

async function signedCopyOf(context: Context, intent: SignedIntent, locale: Locale) {
  const key = `forms/signed/${intent._id}/${locale}`;
  // A function rather than a value, because the row must be looked up anew after the wait for the
  // rendering.
  const kept = () => context.transact((db) => db.get('signedPdfs', key));
  if (!kept()) {
    const signer = context.transact((db) => db.get('workers', intent.workerId)!.name);
    const source = intent.pdf && stored(context, sourceKeyOf(intent.pdf));
    const { bytes, pageCount } = await renderSignedPdf(intent, signer, source, locale);
    // Another request may have been quicker.
    if (!kept()) {
      // The file is written before its row, so a row found by kept() has its bytes in storage. In
      // the other order, a failed write would leave a row whose copy cannot be read.
      context.storage.write(key, bytes, PDF);
      context.transact((db) => db.insert('signedPdfs', { sha256: sha256Of(bytes), pageCount }, key));
    }
  }
  return { ...kept()!, whole: stored(context, key) };
}

export const exportWorkerSignedDocumentForSession = action({
  args: {
    ...FROM_PHONE,
    signIntentId: v.string(),
    expectedReceiptId: v.string(),
    expectedFrozenContentHash: v.string(),
    locale: v.union(v.literal('ro'), v.literal('en')),
    chunk: v.optional(
      v.object({ schemaVersion: v.literal(1), offset: v.number(), expectedSha256: v.optional(v.string()) }),
    ),
  },
  run: async (context, { chunk, ...args }) => {
    const intent = requireSigned(ownIntent(context, args));
    const { pdf, frozenContentHash, formNumber, signature } = intent;
    const { receiptId } = signature;
    const changed = () => refusal('document_copy_changed', 'Another copy was asked for');
    if (receiptId !== args.expectedReceiptId || frozenContentHash !== args.expectedFrozenContentHash) throw changed();
    // Refuses both mismatches: a chunk asked of a form without a PDF, and a form with a PDF asked
    // for whole.
    if (!pdf !== !chunk) throw refusal('document_pdf_range_invalid', 'Only the copy of a PDF comes in chunks, always');

    const { whole, sha256, pageCount } = await signedCopyOf(context, intent, args.locale);
    const copy = { mimeType: PDF, receiptId, frozenContentHash, sha256, fileName: `${formNumber}-semnat.pdf` };
    if (!pdf || !chunk) return { ...copy, ...binary(whole) };
    // The first request may leave out expectedSha256, as the phone does not know it yet. Sending
    // it with later chunks ensures that they belong to the same rendering.
    if ((chunk.expectedSha256 ?? sha256) !== sha256) throw changed();
    return {
      ...copy,
      ...chunkOf(whole, chunk.offset),
      schemaVersion: 1,
      formatVersion: 'worker-signed-pdf-v1',
      originalSha256: pdf.sha256,
      originalPageCount: pdf.pageCount,
      pageCount,
    };
  },
});
