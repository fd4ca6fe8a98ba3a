/*
 * Checks raw answers from the server or the phone's cache and turns them into sign intents, signed
 * copies and history pages. Each reader tests the outer shape first and then picks its members, so
 * an unknown outer member is dropped and a broken required one fails with its own code. The
 * content descriptor is left to the parser in `content`. Callers that wait for something take a
 * guard from here and run it again afterwards, because the worker may have changed in between.
 */
import { demand } from '@/utils/importValues';
import { finiteOrNull, isRecord, type PlainRecord, textOrNull } from '@/utils/plainData';
import { officeTime } from '@/utils/time';
import type { MobileAgentSession } from '../runtime/transport';
import { isInstant, optionalText, requiredText } from '../wire/wire';
import { isWholeBetween, parseWorkerDocumentContent } from './content';
import type {
  DocumentPreview,
  WorkerDocumentSignIntent,
  WorkerSignedDocumentCopy,
  WorkerSignedDocumentPage,
} from './types';

export const SESSION_CHANGED = 'document_confirmation_session_changed';

const isText = (value: unknown) => typeof value === 'string';

/**
 * An empty list passes, since `every` holds for it. With `texts` as ['role', 'label'], an item
 * needs both as strings, beside a boolean `required`.
 */
const isListOf = (list: unknown, texts: string[]) =>
  Array.isArray(list) &&
  list.every((item) => isRecord(item) && typeof item.required === 'boolean' && texts.every((n) => isText(item[n])));

const isPreview = (raw: unknown): raw is DocumentPreview =>
  isRecord(raw) &&
  isWholeBetween(raw.version, 1, Number.MAX_SAFE_INTEGER) &&
  isText(raw.name) &&
  isText(raw.type) &&
  (raw.description === null || isText(raw.description)) &&
  isListOf(raw.fields, ['id', 'label', 'type']) &&
  isListOf(raw.requiresSignatures, ['role', 'label']);

/**
 * A missing descriptor stays missing. Passed to the parser, `undefined` would come back as a
 * structured one and add a member that the answer never had.
 */
const contentOf = ({ content }: PlainRecord) =>
  content === undefined ? {} : { content: parseWorkerDocumentContent(content) };

const namesOf = (raw: PlainRecord) => ({
  submissionId: requiredText(raw.submissionId, 'document_submission_id'),
  formNumber: requiredText(raw.formNumber, 'document_form_number'),
  templateName: requiredText(raw.templateName, 'document_template_name'),
});

/** Fails once the worker has left, and with `complaint` once whoever asked has. */
export const guardOf =
  (session: MobileAgentSession, isWanted = () => true, complaint = SESSION_CHANGED) =>
  (): void => {
    // The session is asked first, so when both conditions fail the code is SESSION_CHANGED and not
    // `complaint`.
    demand(session.isCurrent(), SESSION_CHANGED);
    demand(isWanted(), complaint);
  };

/**
 * What is no finite number counts as 0 and so as expired. The end itself is already too late: at
 * 1000, an `expiresAt` of 1000 fails and 1001 passes.
 */
export const isStillValid = (expiresAt: unknown): expiresAt is number =>
  (finiteOrNull(expiresAt) ?? 0) > officeTime.now();

/** Whether it has expired is no question here: the server lists what it waits for, and one that ends hides no other. */
export function readSignIntent(raw: unknown): WorkerDocumentSignIntent {
  demand(
    isRecord(raw) && isInstant(raw.expiresAt) && raw.status === 'pending' && isRecord(raw.data),
    'document_sign_intent_invalid',
  );
  return {
    signIntentId: requiredText(raw.signIntentId, 'document_sign_intent_id'),
    signatureId: requiredText(raw.signatureId, 'document_signature_id'),
    ...namesOf(raw),
    projectId: optionalText(raw.projectId, 'document_project_id'),
    data: raw.data,
    notes: optionalText(raw.notes, 'document_notes'),
    frozenContentHash: requiredText(raw.frozenContentHash, 'document_frozen_content_hash'),
    expiresAt: raw.expiresAt,
    status: 'pending',
    preview: isPreview(raw.preview) ? raw.preview : null,
    ...contentOf(raw),
  };
}

/**
 * An answer about another document fails before its members are read. An unusable preview is an
 * error here, whereas a sign intent carries on with null.
 */
export function readSignedCopy(raw: unknown, signIntentId: string): WorkerSignedDocumentCopy {
  demand(
    isRecord(raw) && raw.signIntentId === signIntentId && isRecord(raw.data) && Number.isFinite(raw.signedAt),
    'document_copy_unavailable',
  );
  demand(isPreview(raw.preview), 'document_preview_unavailable');
  return {
    signIntentId,
    preview: raw.preview,
    data: raw.data,
    signedAt: raw.signedAt as number,
    ...contentOf(raw),
    ...namesOf(raw),
    notes: textOrNull(raw.notes),
    frozenContentHash: requiredText(raw.frozenContentHash, 'document_content_hash'),
    receiptId: requiredText(raw.receiptId, 'document_receipt_id'),
    signatureData: requiredText(raw.signatureData, 'document_signature'),
    signatureMethod: requiredText(raw.signatureMethod, 'document_signature_method'),
  };
}

/**
 * One item without a usable id fails the whole page; one without a finite `signedAt` stays, with
 * null as its time.
 */
export function readSignedPage(raw: unknown): WorkerSignedDocumentPage {
  demand(
    isRecord(raw) && Array.isArray(raw.page) && typeof raw.isDone === 'boolean' && isText(raw.continueCursor),
    'document_history_invalid',
  );
  const page = raw.page.map((item: unknown) => {
    demand(isRecord(item), 'document_history_invalid');
    const signIntentId = requiredText(item.signIntentId, 'document_sign_intent_id');
    return { signIntentId, signedAt: finiteOrNull(item.signedAt) };
  });
  return { page, isDone: raw.isDone, continueCursor: raw.continueCursor };
}
