import { useCallback, useEffect, useState } from 'react';
import { useNewestTurn } from '@/hooks/useNewestTurn';
import { useWorkerSession } from '@/hooks/useWorkerSession';
import { phoneIsOnline } from '@/services/foundation/phoneOnline';
import { readStateOf } from '@/services/foundation/readState';
import {
  getOfflineWorkerSignedDocument,
  getWorkerSignedDocument,
  listWorkerSignedDocuments,
  type WorkerSignedDocumentCopy,
  type WorkerSignedDocumentPage,
} from '@/services/mobileAgent/bridge';
import { demand } from '@/utils/importValues';
import { documentLoadErrorMessage } from '../failureWording';

type Items = WorkerSignedDocumentPage['page'];

interface State {
  items: Items;
  cursor: string | null;
  isDone: boolean;
  isBusy: boolean;
  isListOffline: boolean;
  offlineTitle?: string;
  error?: string;
  /** Without it the list is shown. */
  openId?: string;
  document?: WorkerSignedDocumentCopy;
  isCopyOffline: boolean;
}

type Show = (changes: Partial<State> | ((held: State) => Partial<State>)) => void;

const START: State = {
  items: [],
  cursor: null,
  isDone: false,
  isBusy: true,
  isListOffline: false,
  isCopyOffline: false,
};

const joined = (held: Items, page: Items) => [
  ...held,
  ...page.filter(({ signIntentId }) => !held.some((one) => one.signIntentId === signIntentId)),
];

async function loadPage(cursor: string | null, isOffline: boolean, show: Show): Promise<void> {
  show({ isListOffline: isOffline, offlineTitle: undefined });
  if (isOffline) {
    const kept = await getOfflineWorkerSignedDocument();
    const items = kept ? [{ signIntentId: kept.signIntentId, signedAt: kept.signedAt }] : [];
    return show({ items, offlineTitle: kept?.templateName, cursor: null, isDone: true });
  }
  const { page, continueCursor, isDone } = await listWorkerSignedDocuments({ cursor });
  show((held) => ({ items: joined(cursor ? held.items : [], page), cursor: continueCursor, isDone }));
}

async function loadCopy(signIntentId: string, isOffline: boolean, show: Show): Promise<void> {
  const document = await (isOffline
    ? getOfflineWorkerSignedDocument({ signIntentId })
    : getWorkerSignedDocument({ signIntentId, contentProtocolVersion: 1 }));
  demand(document, 'document_copy_unavailable');
  show({ document, isCopyOffline: isOffline });
}

export type SignedDocumentsState = ReturnType<typeof useSignedDocuments>;

export function useSignedDocuments() {
  const { isCurrent: isShown } = useWorkerSession();
  const [state, setState] = useState(START);
  const beginStep = useNewestTurn();

  /** Only the latest step counts: whatever an earlier one finds is dropped. */
  const run = useCallback(
    async (start: Partial<State>, step: (isOffline: boolean, show: Show) => Promise<void>) => {
      const isNewest = beginStep();
      const isCurrent = () => isShown() && isNewest();
      const show: Show = (changes) => {
        if (isCurrent())
          setState((held) => ({ ...held, ...(typeof changes === 'function' ? changes(held) : changes) }));
      };
      show({ ...start, isBusy: true, error: undefined });
      try {
        const isOffline = !(await phoneIsOnline());
        if (isCurrent()) await step(isOffline, show);
      } catch (error) {
        show({ error: documentLoadErrorMessage(error) });
      }
      show({ isBusy: false });
    },
    [isShown, beginStep],
  );
  const load = useCallback((cursor: string | null) => run({}, (...found) => loadPage(cursor, ...found)), [run]);

  useEffect(() => void load(null), [load]);

  const { isBusy, error, items } = state;
  return {
    ...state,
    state: readStateOf({ answer: isBusy || error ? undefined : items, error }),
    load,
    open: (openId: string) => run({ openId, document: undefined }, (...found) => loadCopy(openId, ...found)),
    back() {
      beginStep();
      setState((held) => ({ ...held, openId: undefined, document: undefined, error: undefined, isBusy: false }));
    },
  };
}
