import { EnteredDraft } from '@/services/foundation/drafts/enteredDraft';
import { handleMobileAgentRelease1Wake } from '@/services/mobileAgent/bridge';
import { type CompleteSession, maySend } from '@/store/signedIn';
import { photosAtRest, sendPhoto } from '../photoSending';
import type { LucrarePhoto } from '../tasks/lucrarePhoto';
import { uploadProblemPhoto } from './problemPhoto';

/** Those that he has left unsent. On a page that is open he sees them, and taps them. */
export async function sendLeftPhotos(issueId: string, session: CompleteSession): Promise<void> {
  const { companyId, workerId } = session;
  const draft = EnteredDraft.of<LucrarePhoto[]>({ companyId, workerId, form: 'photos', subject: issueId });
  const release = draft.use();
  await draft.load();
  let isChanged = false;
  for (const { uri } of await photosAtRest(draft)) {
    if (draft.isShared || !maySend(session)) break;
    const upload = async () => {
      const { evidenceId } = await uploadProblemPhoto({ session, issueId, fileUri: uri });
      isChanged = true;
      return evidenceId;
    };
    await sendPhoto({ draft, uri, upload });
  }
  release();
  // Whoever resolves it names the state in which he knows it.
  if (isChanged) handleMobileAgentRelease1Wake().catch(() => undefined);
}
