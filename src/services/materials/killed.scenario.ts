/*
 * Holds the two halves of a test in which the phone's process is killed while material work is
 * being sent. The first half signs in, fills a form and sends it with a deadly storage fault in
 * place; the second starts again on what was stored and works until the outbox holds one finished
 * action. They share no memory, so whatever the second half knows comes from storage.
 */
import '@simulator/testing/buildSettings';
import { phone } from '@simulator/testing/phone';
import { until } from '@simulator/testing/until';
import type { StorageFault } from '@/platform/simulated/storageFault.types';
import { handleMobileAgentRelease1Wake, listMobileAgentRelease1FieldActions } from '@/services/mobileAgent/bridge';
import { consentOwner, useAuthStore } from '@/store/authStore';
import { MaterialDraftEditor } from './drafts/draftEditor';
import type { MaterialDraft, MaterialDraftService } from './drafts/draftService';
import { materialRequestDraftService } from './drafts/requestDraft';
import { materialUseDraftService } from './drafts/usageDraft';

const FORMS = { request: materialRequestDraftService, use: materialUseDraftService };
type Form = keyof typeof FORMS;

async function openForm(form: Form) {
  // The two services have different draft types. The scenario sets just the fields they have in
  // common, so it treats both as the plain material draft.
  const service = FORMS[form] as unknown as MaterialDraftService<MaterialDraft>;
  const editor = new MaterialDraftEditor(service, consentOwner(useAuthStore.getState()));
  await editor.load();
  return editor;
}

export async function sendAndDie(link: string, form: Form, projectId: string, fault: Omit<StorageFault, 'effect'>) {
  await useAuthStore.getState().loginWithToken(link);
  const editor = await openForm(form);
  editor.update({ materialId: 'material_cement', materialName: 'Ciment 42,5 R', unit: 'sac', quantity: '2,5' });
  await editor.flush();
  // Set only after the text is flushed. Otherwise the write of the typed text could set off the
  // fault, or use up the one write that "after: 1" lets pass.
  phone.storage.setFaults([{ ...fault, effect: 'die' }]);
  await editor.send(projectId, () => true);
  // Reached when sending survived; it gives faults that lie in a later outbox write their chance
  // to strike.
  await handleMobileAgentRelease1Wake();
}

/** The next start sends what waits, and the worker whatever the form still shows. Ends when one action is through. */
export async function startAgain(form: Form, projectId: string) {
  await useAuthStore.getState().loadStoredAuth();
  await handleMobileAgentRelease1Wake();
  const editor = await openForm(form);
  // An empty name means that the form was emptied after its action had been recorded, so there is
  // nothing left for the worker to send.
  if (editor.store.getState().value!.materialName) await editor.send(projectId, () => true);
  // What the killed process had taken for sending is free again only after a while.
  await phone.time.advance(10 * 60_000);
  await until(async () => {
    await handleMobileAgentRelease1Wake();
    // The states are joined to check their number too: an empty outbox gives "" and a doubled
    // action "done,done", and both count as not finished.
    const states = (await listMobileAgentRelease1FieldActions()).map(({ state }) => state);
    if (states.join() !== 'done') throw new Error(`In the outbox: ${states.join()}`);
  });
}
