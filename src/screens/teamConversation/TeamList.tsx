/*
 * Draws the scrolling part of the team screen: rows of teams, or message bubbles with their
 * delivery state. The data comes from the chat state handed in, and taps go back to it through
 * openTeam, retry and showPage. Whether a team is set switches the rows, the wording and the
 * following of the list's end together.
 */
import { ActivityIndicator, ScrollView } from 'react-native';
import { Button } from '@/components/Button';
import { LinkRow } from '@/components/conversations/LinkRow';
import { AlertText, Bubble, chatLayout } from '@/components/conversations/pieces';
import { IconBadge } from '@/components/list';
import { type } from '@/components/pageStyles';
import { TextLink } from '@/components/TextLink';
import { CopyText, FontScaleText } from '@/components/text';
import { useFollowedEnd } from '@/hooks/conversations/useFollowedEnd';
import { useMobileCopy } from '@/i18n';
import { isRead } from '@/services/foundation/readState';
import { GN_ACCENTS } from '@/theme/ink';
import { type ShownTeamMessage, statusCaption, type TeamChannel } from './teamMessages';
import type { TeamChatState } from './useTeamChat';

/** The worker's teams, or the messages of the open one. */
export function TeamList(chat: TeamChatState) {
  const { copy } = useMobileCopy();
  // The list props are spread only with an open team, because its newest messages are at the
  // bottom; the list of teams is read from the top.
  const end = useFollowedEnd();
  const { team, channels, messages, state, error, nextCursor, showPage } = chat;
  // Before an answer the channels are undefined and the messages may be an empty array, which
  // looks the same as having none. So the empty text also waits for a finished read without an
  // error.
  const isEmpty = !(team ? messages : channels)?.length && isRead(state) && !error;
  // A further page replaces the one shown instead of extending it. There is no step back by one
  // page, only the return to the first, for which the cursor is null.
  return (
    <ScrollView ref={end.ref} {...(team && end.listProps)} contentContainerStyle={chatLayout.messages}>
      {(state === 'loading' || state === 'offline') && <ActivityIndicator color={GN_ACCENTS.steel} />}
      {team
        ? messages.map((message) => <TeamBubble key={message.id} message={message} onRetry={chat.retry} />)
        : channels?.map((channel) => (
            <ChannelRow key={channel.id} {...channel} onPress={() => chat.openTeam(channel)} />
          ))}
      {isEmpty && (
        <CopyText style={[type.muted, type.centred]}>
          {team ? 'Niciun mesaj în această pagină.' : 'Nu ești membru în nicio echipă din această pagină.'}
        </CopyText>
      )}
      {nextCursor && (
        <Button
          variant="outline"
          label={copy(team ? 'Mesaje mai vechi' : 'Mai multe echipe')}
          onPress={() => showPage(nextCursor)}
        />
      )}
      {!chat.isFirstPage && (
        <Button
          variant="outline"
          label={copy(team ? 'Ultimele mesaje' : 'Prima pagină')}
          onPress={() => showPage(null)}
        />
      )}
    </ScrollView>
  );
}

/**
 * A missing count and a count of 0 both show no badge, and the label is then the bare title. One
 * unread message needs its own singular wording.
 */
function ChannelRow({ title, unreadCount: count, onPress }: TeamChannel & { onPress(): void }) {
  const { copy } = useMobileCopy();
  const badge = count === 1 ? copy('1 nou') : copy('{{count}} noi', { count: count ?? 0 });
  return (
    <LinkRow
      isAsideNew
      art={<IconBadge ion="people-outline" size={48} />}
      title={title}
      aside={count ? badge : undefined}
      accessibilityLabel={count ? copy('{{team}}, {{count}} mesaje necitite', { team: title, count }) : title}
      onPress={onPress}
    />
  );
}

/**
 * Messages served by the server carry no reply, so the warning and the retry link can appear only
 * on those that come from the phone. A retry is offered for transient_exhausted alone; after a
 * change of membership the worker is asked to write a new message.
 */
function TeamBubble({ message, onRetry }: { message: ShownTeamMessage; onRetry(clientMessageId: string): void }) {
  const { copy } = useMobileCopy();
  const { isOwn, authorName, body, status, reply } = message;
  return (
    <Bubble isOwn={isOwn} author={authorName}>
      <FontScaleText style={type.body}>{body}</FontScaleText>
      <FontScaleText style={type.small}>{statusCaption(status)}</FontScaleText>
      {reply?.lastErrorCode === 'team_membership_changed' && (
        <AlertText>Echipa s-a schimbat. Compune un mesaj nou după verificarea grupului.</AlertText>
      )}
      {reply?.failureDisposition === 'transient_exhausted' && (
        <TextLink tone="amber" label={copy('Reîncearcă trimiterea')} onPress={() => onRetry(reply.clientMessageId)} />
      )}
    </Bubble>
  );
}
