import { files } from '#platform/files';
import { wasUnheard } from '@/services/foundation/callFailure';
import { PHOTO_GONE } from '@/services/foundation/captures';
import { EnteredDraft } from '@/services/foundation/drafts/enteredDraft';
import { phoneIsOnline } from '@/services/foundation/phoneOnline';
import { ANSWER_LIMIT_MS } from '@/services/foundation/silence';
import { handleMobileAgentRelease1Wake } from '@/services/mobileAgent/bridge';
import { type CompleteSession, maySend } from '@/store/signedIn';
import { errorText } from '@/utils/errorText';
import { answerWithin } from '@/utils/timeLimit';
import { uploadProblemPhoto } from './issues/problemPhoto';
import { NOT_CONFIRMED } from './onlineCall';
import { type LucrarePhoto, NO_INTERNET_FOR_PHOTOS } from './tasks/lucrarePhoto';

/** By their addresses those that this process is sending, also after their screen was left. */
const underWay = new Map<string, Promise<void>>();

interface PhotoSending {
  /** Has been read. */
  draft: EnteredDraft<LucrarePhoto[]>;
  uri: string;
  /** Answers the evidence id. */
  upload(): Promise<string>;
  /** What has to follow before he sees it sent. Never rejects. */
  settle?(): Promise<unknown>;
  isOnline?(): Promise<boolean>;
  /** Shows why it was not sent, or takes that away. */
  say?(error: string | null): void;
}

/** Sends it unless that has been done, or is just being done, by somebody else. Never rejects. */
export async function sendPhoto(photo: PhotoSending): Promise<void> {
  const { draft, uri } = photo;
  const isUnsent = draft.store.getState().value?.some((one) => one.uri === uri && one.state !== 'ready');
  if (!isUnsent || underWay.has(uri)) return;
  const release = draft.use();
  const sending = sendNow(photo).finally(() => {
    underWay.delete(uri);
    release();
  });
  underWay.set(uri, sending);
  await sending;
}

async function sendNow({ draft, uri, upload, settle, isOnline = phoneIsOnline, say }: PhotoSending): Promise<void> {
  const photo = () => draft.store.getState().value?.find((one) => one.uri === uri);
  const mark = (change: Partial<LucrarePhoto>) =>
    draft.set(
      (draft.store.getState().value ?? []).map((one) =>
        one.uri === uri ? { ...one, isUnheard: undefined, ...change } : one,
      ),
    );
  say?.(null);
  mark({ state: 'uploading' });
  try {
    if (!(await isOnline())) throw new Error('no_internet');
    // Noted at once: an application that ends before he sees it sent would send it again.
    if (!photo()?.evidenceId) mark({ evidenceId: await upload() });
    await settle?.();
    mark({ state: 'ready' });
  } catch (error) {
    const hasNetwork = await isOnline().catch(() => true);
    // He may have taken it out meanwhile.
    if (!photo()) return;
    const isUnheard = wasUnheard(error);
    mark({ state: 'failed', isUnheard });
    if (!(await files.exists(uri).catch(() => true))) say?.(PHOTO_GONE);
    else if (!hasNetwork) say?.(NO_INTERNET_FOR_PHOTOS);
    else say?.(isUnheard ? NOT_CONFIRMED : 'Poza nu s-a trimis. Atinge-o ca să încerci din nou.');
  }
}

/** Those of a problem that he has left unsent. On an open page he taps them. Rejects where the network carries none. */
export async function sendLeftPhotos(issueId: string, session: CompleteSession): Promise<void> {
  const { companyId, workerId } = session;
  const draft = EnteredDraft.of<LucrarePhoto[]>({ companyId, workerId, form: 'photos', subject: issueId });
  const release = draft.use();
  await draft.load();
  const photos = () => draft.store.getState().value ?? [];
  // Of a page that was left, and has them under way.
  await Promise.all(photos().map(({ uri }) => underWay.get(uri)));
  let lost: unknown;
  for (const { uri } of photos()) {
    if (lost || draft.isShared || !maySend(session)) break;
    const upload = async () => {
      const { evidenceId } = await uploadProblemPhoto({ session, issueId, fileUri: uri }).catch((error) => {
        if (wasUnheard(error) || /_timeout$/.test(errorText(error))) lost = error;
        throw error;
      });
      return evidenceId;
    };
    // Whoever resolves it names the state in which he knows it, and may do so as soon as he sees the photo sent.
    const settle = () => answerWithin(handleMobileAgentRelease1Wake(), ANSWER_LIMIT_MS).catch(() => undefined);
    await sendPhoto({ draft, uri, upload, settle });
  }
  release();
  if (lost) throw lost;
}
