/*
 * Manages documents that wait for a worker's signature, from the request until they are signed or
 * withdrawn. requestSignature stores the filled form with a hash of its content, and
 * changePendingIntent is the one way here to alter it afterwards, recomputing that hash. Both
 * publish the result under the submission's id. The require functions check owner, deadline and
 * signature for callers before they act.
 */
import { refusal } from '../../define';
import { type Document, type Reader, randomId, type Writer } from '../../store';
import { publishSubject } from '../agent/subjects';
import { fingerprintOf } from '../fingerprint';
import type { PdfContent } from './sourcePdf';

export interface Template {
  version: number;
  name: string;
  type: string;
  description: string | null;
  fields: { id: string; label: string; type: string; required: boolean }[];
  requiresSignatures: { role: string; label: string; required: boolean }[];
}

/** What the worker reads, and so what the frozen hash is taken of. */
export interface FilledForm {
  preview: Template;
  data: Record<string, string | number | boolean>;
  notes: string | null;
  pdf: PdfContent | null;
}

export interface Signature {
  operationId: string;
  payloadHash: string;
  receiptId: string;
  signatureData: string;
  signedAt: number;
  evidence: { capturedAt: number; locationState: string };
}

declare module '../../schema' {
  interface Tables {
    signIntents: OfWorker &
      FilledForm & {
        submissionId: string;
        signatureId: string;
        formNumber: string;
        frozenContentHash: string;
        expiresAt: number;
        status: 'pending' | 'signed' | 'withdrawn';
        signature?: Signature;
      };
  }
}

export type SignIntent = Document<'signIntents'>;
export type SignedIntent = SignIntent & { signature: Signature };

/**
 * Takes just these four fields, so a whole intent can be passed in as well. Their order in the
 * array is part of the hash: swapping them would give unchanged documents a different one.
 */
export const frozenHashOf = ({ preview, data, notes, pdf }: FilledForm) => fingerprintOf([preview, data, notes, pdf]);

/** The worker's list of field work shows the document too. */
function publish(db: Writer, intent: SignIntent, now: number): SignIntent {
  const { workerId, submissionId, formNumber, preview, status, expiresAt } = intent;
  const payload = { templateName: preview.name, templateType: preview.type, formNumber, status, expiresAt };
  // Once the document is signed or withdrawn the worker gets no payload, and the subject is
  // published with an empty set.
  const payloads = status === 'pending' ? { [workerId]: payload } : {};
  publishSubject(db, { subjectType: 'document', subjectId: submissionId }, payloads, now);
  return intent;
}

export function requestSignature(
  db: Writer,
  { workerId, expiresAt, ...form }: FilledForm & { workerId: string; expiresAt: number },
  now: number,
): SignIntent {
  const worker = db.get('workers', workerId);
  if (!worker) throw refusal('worker_not_found', `There is no worker ${workerId}`);
  // The form number counts the intents of all companies together: with 11 stored, the next is
  // DOC-0012. It stays unique as long as no intent is deleted.
  const intent = db.insert('signIntents', {
    ...form,
    companyId: worker.companyId,
    workerId,
    submissionId: randomId(),
    signatureId: randomId(),
    formNumber: `DOC-${String(db.all('signIntents').length + 1).padStart(4, '0')}`,
    frozenContentHash: frozenHashOf(form),
    expiresAt,
    status: 'pending',
  });
  return publish(db, intent, now);
}

/** What has been signed or withdrawn stays as it is. */
export function changePendingIntent(
  db: Writer,
  signIntentId: string,
  changes: Partial<Pick<SignIntent, 'notes' | 'status' | 'signature'>>,
  now: number,
): SignIntent {
  const intent = db.get('signIntents', signIntentId);
  if (intent?.status !== 'pending') throw refusal('sign_intent_not_pending', 'The document waits for no signature');
  // New notes give a new hash. A new status or signature leaves it the same, since neither is
  // covered, so signing does not alter the hash of what was signed.
  const frozenContentHash = frozenHashOf({ ...intent, ...changes });
  return publish(db, db.patch('signIntents', signIntentId, { ...changes, frozenContentHash }), now);
}

/**
 * A missing document and one of another worker get the same refusal, so the answer does not reveal
 * which it was.
 */
export function requireOwnIntent(db: Reader, workerId: string, signIntentId: string): SignIntent {
  const intent = db.get('signIntents', signIntentId);
  if (intent?.workerId !== workerId) throw refusal('sign_intent_scope_mismatch', 'No such document of this worker');
  return intent;
}

/**
 * The deadline itself is already too late: with expiresAt equal to now the intent has expired.
 * changePendingIntent looks at the status alone, so the deadline has to be checked here first.
 */
export function requireOpen({ status, expiresAt }: SignIntent, now: number): void {
  if (status !== 'pending') throw refusal('sign_intent_not_pending', 'The document waits for no signature');
  if (expiresAt <= now) throw refusal('intent_expired', 'The time for signing has passed');
}

/**
 * Goes by the stored signature, not by the status; that check is what justifies the cast.
 */
export function requireSigned(intent: SignIntent): SignedIntent {
  if (!intent.signature) throw refusal('document_copy_unavailable', 'The document has not been signed');
  return intent as SignedIntent;
}
