/*
 * Plays a leave request on a phone whose process dies on the way. One half signs in, fills in the
 * form and submits it with a deadly storage fault set; the other starts again from what the
 * storage kept.
 */
import '@simulator/testing/buildSettings';
import { phone } from '@simulator/testing/phone';
import { consentOwner, useAuthStore } from '@/store/authStore';
import { drainPendingSubmissions, pendingSubmissionsService, sendAtOnce } from '.';
import { LeaveDraftEditor } from './leaveDraftEditor';

async function openForm() {
  const editor = new LeaveDraftEditor(consentOwner(useAuthStore.getState()));
  await editor.load();
  return editor;
}

const submit = async (editor: LeaveDraftEditor) =>
  sendAtOnce(await editor.queueRequest(editor.store.getState().value!.operationId));

export async function submitAndDie(link: string, write: { matching: string; after: number }) {
  await useAuthStore.getState().loginWithToken(link);
  const editor = await openForm();
  editor.update({ startDate: '2031-03-03', endDate: '2031-03-04' });
  await editor.flush();
  // Set only after the flush, so that 'after' counts the writes of the submission and not those of
  // filling in the form.
  phone.storage.setFaults([{ store: 'keyValue', operation: 'write', ...write, effect: 'die' }]);
  await submit(editor);
}

/** The next start sends what waits; then the worker sends whatever the form still shows. */
export async function startAgain() {
  await useAuthStore.getState().loadStoredAuth();
  await drainPendingSubmissions();
  const editor = await openForm();
  // Read after the queue was sent but before the form is, so the result shows the phase in which
  // the process died.
  const { phase, startDate } = editor.store.getState().value!;
  if (startDate) await submit(editor);
  return { form: startDate ? phase : 'empty', waiting: await pendingSubmissionsService.list('leave_request') };
}
