/*
 * Sends documents to a worker for signature and lets the office change, withdraw or list them.
 * Built-in forms and uploaded PDFs take the same path: the form is filled with the worker's name,
 * a signature request is stored, a command to present it is sent, and the phone is woken. Later
 * changes go through the rule for pending requests and wake the phone as well.
 */
import { equipmentForm, pdfForm, SIGNING_TIME_MS, workAtHeightForm } from '../demonstration/forms';
import { sendCommand } from '../rules/agent/commands';
import { changePendingIntent, type FilledForm, requestSignature } from '../rules/forms/intents';
import { acceptUploadedPdf } from '../rules/forms/sourcePdf';
import { wakePhoneOf } from './mobileAgent';
import type { ControlParts } from './parts';

export function formControls(parts: ControlParts) {
  const { store, storage, now } = parts;

  /** Answers the id of the request for a signature. */
  function send(workerId: string, fill: (workerName: string) => FilledForm): string {
    // Request and command share one transaction, so a failure in either leaves no request without
    // its command. The name falls back to an empty text when no worker is found.
    const signIntentId = store.transact((db) => {
      const form = fill(db.get('workers', workerId)?.name ?? '');
      const intent = requestSignature(db, { ...form, workerId, expiresAt: now() + SIGNING_TIME_MS }, now());
      // The command needs the id of the stored intent, so the request has to be made first.
      const payload = { documentId: intent.submissionId, signIntentId: intent._id, body: form.preview.name };
      sendCommand(db, workerId, { commandType: 'present_document_v1', payload });
      return intent._id;
    });
    wakePhoneOf(parts, workerId);
    return signIntentId;
  }
  function change(signIntentId: string, changes: Parameters<typeof changePendingIntent>[2]): void {
    // The argument is evaluated first: the change is finished, and has told whose document it is,
    // before the phone is woken.
    wakePhoneOf(parts, store.transact((db) => changePendingIntent(db, signIntentId, changes, now())).workerId);
  }

  return {
    sendDocumentToSign: ({ workerId, kind }: { workerId: string; kind: 'form' | 'pdf' }) =>
      send(workerId, (name) => (kind === 'pdf' ? workAtHeightForm(name, storage) : equipmentForm(name))),
    async uploadPdfToSign({ workerId, fileName, base64 }: { workerId: string; fileName: string; base64: string }) {
      // Awaited before `send`, whose transaction callback is synchronous. If the file is refused
      // with an error, no request is made.
      const pdf = await acceptUploadedPdf(storage, Buffer.from(base64, 'base64'), fileName);
      // Drops a final .pdf in either case from the title, but only after a visible character:
      // `Plan.PDF` becomes `Plan`, while a file called just `.pdf` keeps its name.
      return send(workerId, (name) => pdfForm(name, pdf.fileName.replace(/(?<=\S)\.pdf$/i, ''), pdf));
    },
    /** A signature under the earlier text is refused from then on. */
    changeDocumentToSign: ({ signIntentId, notes }: { signIntentId: string; notes: string }) =>
      change(signIntentId, { notes: notes.trim() || null }),
    withdrawDocumentToSign: ({ signIntentId }: { signIntentId: string }) =>
      change(signIntentId, { status: 'withdrawn' }),
    /** Oldest first. */
    listDocumentsToSign: ({ workerId }: { workerId: string }) =>
      store
        .read((db) => db.all('signIntents', (one) => one.workerId === workerId))
        .value.map((intent) => ({ ...intent, hasExpired: intent.status === 'pending' && intent.expiresAt <= now() })),
  };
}
