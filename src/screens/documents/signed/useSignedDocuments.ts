/*
 * Reads the list of signed documents and the one opened copy, from the server when the phone is
 * online and from the single document kept on the phone otherwise. The first page is read under
 * the session's key; loadMore then reads from the held cursor and amends that same answer.
 * Failures of the first read and of later pages are kept apart, so that retry repeats the step
 * that failed.
 */
import { useState } from 'react';
import { useOneAtATime } from '@/hooks/useOneAtATime';
import { useRead } from '@/hooks/useRead';
import { useWorkerSession } from '@/hooks/useWorkerSession';
import { phoneIsOnline } from '@/services/foundation/phoneOnline';
import { stateOfList } from '@/services/foundation/readState';
import {
  getOfflineWorkerSignedDocument,
  getWorkerSignedDocument,
  listWorkerSignedDocuments,
  type WorkerSignedDocumentPage,
} from '@/services/mobileAgent/bridge';
import { demand } from '@/utils/importValues';

interface SignedPage extends WorkerSignedDocumentPage {
  isOffline: boolean;
  /** Of the one document that the phone keeps. */
  offlineTitle?: string;
}

const FIRST: SignedPage = { page: [], continueCursor: '', isDone: false, isOffline: false };

async function readPage(cursor: string | null): Promise<SignedPage> {
  if (await phoneIsOnline()) return { ...(await listWorkerSignedDocuments({ cursor })), isOffline: false };
  const kept = await getOfflineWorkerSignedDocument();
  // Takes the shape of a server page with one row or none, so the list needs no separate path for
  // offline.
  const page = kept ? [{ signIntentId: kept.signIntentId, signedAt: kept.signedAt }] : [];
  return { page, continueCursor: '', isDone: true, isOffline: true, offlineTitle: kept?.templateName };
}

async function readCopy(signIntentId: string) {
  const isOffline = !(await phoneIsOnline());
  const document = await (isOffline
    ? getOfflineWorkerSignedDocument({ signIntentId })
    : getWorkerSignedDocument({ signIntentId, contentProtocolVersion: 1 }));
  demand(document, 'document_copy_unavailable');
  return { document, isOffline };
}

export type SignedDocumentsState = ReturnType<typeof useSignedDocuments>;

export function useSignedDocuments(openId: string | null) {
  const { key } = useWorkerSession();
  const { answer, error, state, refresh, amend } = useRead(key, () => readPage(null));
  const { continueCursor, ...list } = answer ?? FIRST;
  const [moreError, setMoreError] = useState<unknown>();
  const { isBusy, run } = useOneAtATime();

  const loadMore = () =>
    run(async () => {
      // Cleared first, so that an earlier failure doesn't outlast a new attempt.
      setMoreError(undefined);
      const add = (next: SignedPage) =>
        amend(({ page: held }) => {
          const isNew = ({ signIntentId }: (typeof held)[number]) =>
            !held.some((one) => one.signIntentId === signIntentId);
          // With a and b held, a next page of b and c gives a, b, c, so no held id turns up twice
          // as a list key. The cursor and isDone come from the newer page. An offline page
          // replaces the list, since the phone's one document is no continuation of it.
          return next.isOffline ? next : { ...next, page: [...held, ...next.page.filter(isNew)] };
        });
      await readPage(continueCursor).then(add, setMoreError);
    });
  return {
    ...list,
    state: stateOfList(state, list.page),
    isBusy: isBusy || state === 'loading',
    error: moreError ?? error,
    refresh: () => run(refresh),
    loadMore,
    retry: moreError === undefined ? refresh : loadMore,
    copy: useRead(openId, () => readCopy(openId!)),
  };
}
