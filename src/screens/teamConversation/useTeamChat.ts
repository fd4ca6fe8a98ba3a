/*
 * Holds the state of the team screen: the open team and page, the drafts, the message being stored
 * and the error to show. A live server page and the replies on the phone, read again every three
 * seconds, are merged for display. Sending records the message through the bridge and then reads
 * the local replies anew, so that it appears without waiting for the next round. One reload
 * counter is handed to both readers.
 */
import { useCallback, useEffect, useRef, useState } from 'react';
import { appState } from '#platform/appState';
import type { WorkerReply } from '@/database/mobileAgentV1';
import { useBackendConnected } from '@/hooks/useBackendConnected';
import { useWorkerQuery } from '@/hooks/useLiveQuery';
import { useWorkerSession } from '@/hooks/useWorkerSession';
import { callNow } from '@/services/foundation/callNow';
import {
  createWorkerReplyClientMessageId,
  listMobileAgentRelease1TeamReplies,
  recordMobileAgentRelease1TeamReply,
  retryMobileAgentRelease1WorkerReply,
} from '@/services/mobileAgent/bridge';
import { timers } from '@/utils/time';
import { type ChannelPage, mergeTeamMessages, type TeamChannel, type TeamMessagesPage } from './teamMessages';

const PAGE_SIZE = 20;
const READ_REPLIES_EVERY_MS = 3000;

export type TeamChatState = ReturnType<typeof useTeamChat>;

/** One page of the worker's teams, or of the open team's messages, followed live. */
function useServerPage(teamId: string | null, cursor: string | null, reloads: number) {
  // teamId picks both the query and the shape of its answer, and the casts below depend on the
  // same choice, so they have to change together.
  const { answer, state } = useWorkerQuery<ChannelPage | TeamMessagesPage>(
    teamId ? 'teamConversations:listMessagesForSession' : 'teamConversations:listChannelsForSession',
    { ...(teamId && { teamId }), paginationOpts: { cursor, numItems: PAGE_SIZE } },
    reloads,
  );
  return {
    teamPage: teamId ? (answer as TeamMessagesPage | undefined) : undefined,
    channels: teamId ? undefined : (answer as ChannelPage | undefined)?.page,
    nextCursor: answer && !answer.isDone ? answer.continueCursor : null,
    state,
  };
}

function useLocalReplies(teamId: string | null, reloads: number, showError: (text: string) => void) {
  const [replies, setReplies] = useState<WorkerReply[]>([]);
  // Points to the reader of the latest effect run, so a caller from outside the effect reads for
  // the team that is open now.
  const readNow = useRef(async () => {});
  // biome-ignore lint/correctness/useExhaustiveDependencies: a reload starts the reader anew
  useEffect(() => {
    // A read that ends after the team has changed must not put the former team's messages or error
    // on the screen.
    let isWanted = true;
    const read = async () => {
      // The timer keeps running while the app is not active, but its rounds read nothing.
      if (!teamId || appState.current() !== 'active') return;
      const rows = await listMobileAgentRelease1TeamReplies(teamId).catch(() => null);
      if (!isWanted) return;
      // A failed read leaves the replies shown so far in place.
      if (rows) setReplies(rows);
      else showError('Mesajele salvate pe telefon nu pot fi citite acum.');
    };
    readNow.current = read;
    void read();
    const timer = timers.setInterval(read, READ_REPLIES_EVERY_MS);
    return () => {
      isWanted = false;
      timers.clearInterval(timer);
      // Emptied with the team, so that the next one does not start with these messages.
      setReplies([]);
    };
  }, [teamId, reloads, showError]);
  return { replies, readReplies: () => readNow.current() };
}

export function useTeamChat(initialTeamId: string | undefined) {
  const { session: worker } = useWorkerSession();
  const [team, setTeam] = useState<TeamChannel | null>(initialTeamId ? { id: initialTeamId, title: '' } : null);
  const [cursor, setCursor] = useState<string | null>(null);
  const [reloads, setReloads] = useState(0);
  const [drafts, setDrafts] = useState<Partial<Record<string, string>>>({});
  const [error, setError] = useState<string | null>(null);
  const [isSending, setSending] = useState(false);
  // The message whose storing is not confirmed yet. It outlives a failure together with its id,
  // and gives way only to a confirmed store or to another text or team.
  const pendingSend = useRef<Parameters<typeof recordMobileAgentRelease1TeamReply>[0] | null>(null);

  const teamId = team?.id ?? null;
  const server = useServerPage(teamId, cursor, reloads);
  const { teamPage, state } = server;
  const isConnected = useBackendConnected(state);
  const { replies, readReplies } = useLocalReplies(teamId, reloads, setError);
  // biome-ignore lint/correctness/useExhaustiveDependencies: another page, or news of this one, ends a complaint
  useEffect(() => setError(null), [teamId, cursor, reloads, teamPage]);

  // Older pages have no newest id, so leafing through them marks nothing as read. A new first row
  // on the first page changes the id and marks the team again.
  const newestId = cursor === null ? teamPage?.page[0]?.id : undefined;
  useEffect(() => {
    if (!teamId || !newestId) return;
    callNow(worker, 'teamConversations:markTeamReadForSession', { teamId }).catch(() => undefined);
  }, [worker, teamId, newestId]);

  // Drafts are kept by team, so a half-written text is still there after a visit to another team.
  const draft = (teamId && drafts[teamId]) || '';
  const setDraft = (text: string) => teamId && setDrafts((all) => ({ ...all, [teamId]: text }));
  const canType = teamPage?.canSend === true && !isSending;
  const canSend = canType && draft.trim() !== '';

  async function send(): Promise<void> {
    if (!teamId || !teamPage || !canSend) return;
    const body = draft.trim();
    // The same text after a failure is the same message: the first try may have been stored.
    if (pendingSend.current?.teamId !== teamId || pendingSend.current.body !== body) {
      // The revision is fixed together with the id, so a second try repeats the membership under
      // which the text was first sent.
      const { membershipRevision } = teamPage;
      pendingSend.current = { teamId, body, membershipRevision, clientMessageId: createWorkerReplyClientMessageId() };
    }
    const reply = pendingSend.current;
    setSending(true);
    setError(null);
    const result = await recordMobileAgentRelease1TeamReply(reply).catch(() => null);
    // Only an answer that names this very id counts as stored. Anything else, a rejection
    // included, keeps the draft and the pending message for another try.
    if (result?.status === 'recorded' && result.id === reply.clientMessageId) {
      pendingSend.current = null;
      // This setter belongs to the team that was open when sending began, so it empties the right
      // draft even if another team has been opened since.
      setDraft('');
      await readReplies();
    } else {
      setError('Mesajul nu este încă salvat pe telefon. Textul a rămas aici; încearcă din nou.');
    }
    setSending(false);
  }

  const reload = useCallback(() => setReloads((count) => count + 1), []);
  // An error set here goes before that of the query. Being offline counts as an error only while
  // isConnected is true; otherwise the page's own notice tells of it.
  return {
    ...server,
    team,
    messages: mergeTeamMessages(teamPage, replies, cursor === null),
    isConnected,
    isFirstPage: cursor === null,
    error:
      error ??
      (state === 'error' || (state === 'offline' && isConnected)
        ? 'Conversația nu poate fi citită acum. Verifică accesul și conexiunea.'
        : null),
    draft,
    setDraft,
    canType,
    canSend,
    isSending,
    send,
    reload,
    showPage: setCursor,
    /** None is the list of teams. */
    openTeam(next: TeamChannel | null): void {
      setTeam(next);
      // A cursor belongs to one query, so it cannot be carried over to another team or to the
      // list.
      setCursor(null);
    },
    retry(clientMessageId: string): void {
      retryMobileAgentRelease1WorkerReply(clientMessageId).then(reload, () =>
        setError('Reîncercarea nu a putut fi pornită.'),
      );
    },
  };
}
