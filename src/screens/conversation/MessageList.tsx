/*
 * Shows the messages in the order in which the view holds them, with a day heading where the date
 * changes and a way to older ones on top. While the conversation loads, a spinner stands in place
 * of the list; without messages, a title and perhaps a line say why. The scroll position is handed
 * to the native list, which relies on the order of the children.
 */
import { memo } from 'react';
import { ActivityIndicator, ScrollView, StyleSheet, View } from 'react-native';
import { Button } from '@/components/Button';
import { chatLayout } from '@/components/conversations/pieces';
import { Icon } from '@/components/Icon';
import { layout, type } from '@/components/pageStyles';
import { CopyText, FontScaleText } from '@/components/text';
import type { FollowedEnd } from '@/hooks/conversations/useFollowedEnd';
import { useMobileCopy } from '@/i18n';
import type { ReadState } from '@/services/foundation/readState';
import type { ConversationThreadView } from '@/services/mobileAgent/bridge';
import { conversationHistoryRequest } from '@/services/mobileAgent/conversations/history';
import { isReadRefused } from '@/services/mobileAgent/conversations/officeConversation';
import { GN_ACCENTS } from '@/theme/ink';
import { messageDay } from '@/utils/messageTime';
import { beginsDay, emptyListWords } from './conversationRules';
import { type BubbleActions, MessageBubble } from './MessageBubble';

/**
 * The const assertion keeps the literal types, such as 'numeric', which date format options ask
 * for instead of a plain string.
 */
const DAY = { day: 'numeric', month: 'long', year: 'numeric' } as const;
/** The first child is the way to older messages, which stays on top. */
const ANCHOR = { minIndexForVisible: 1 };

interface MessageListProps extends BubbleActions {
  view: ConversationThreadView | null;
  end: FollowedEnd;
  state: ReadState;
  isLoadingOlder: boolean;
  /**
   * Message whose media is being opened, or null when there is none.
   */
  openingId: string | null;
  onLoadOlder(): void;
}

/** Nothing that it is given changes with a keystroke, so typing costs the same in a conversation of any length. */
export const MessageList = memo(function MessageList(props: MessageListProps) {
  const { view, end, state, openingId, onOpenMedia, onRetry } = props;
  // The result is not used here: emptyListWords takes its words from the plain copy function,
  // which cannot by itself make a memoized component render again.
  useMobileCopy();
  if (state === 'loading') {
    return (
      <View style={[layout.centre, styles.middle]}>
        <ActivityIndicator color={GN_ACCENTS.steel} size="large" />
        <CopyText style={type.muted}>Se deschide conversația…</CopyText>
      </View>
    );
  }
  const messages = view?.messages ?? [];
  // The first wrapper is drawn even when it is empty, so that the messages begin at child index 1,
  // as ANCHOR expects. Without collapsable={false} Android may flatten a wrapper away, and the
  // native indices would no longer match. The null test on openingId matters too: a queued message
  // without an id would otherwise equal a null openingId and look busy.
  return (
    <ScrollView
      ref={end.ref}
      {...end.listProps}
      maintainVisibleContentPosition={ANCHOR}
      style={layout.grow}
      contentContainerStyle={chatLayout.messages}
    >
      <View collapsable={false}>{view?.hasMore && !isReadRefused(view) && <OlderMessages {...props} />}</View>
      {messages.map((message, index) => (
        <View key={message.key} collapsable={false}>
          {beginsDay(message, messages[index - 1]) && (
            <FontScaleText style={[type.kicker, type.centred, styles.day]}>
              {messageDay(message.createdAt, DAY)}
            </FontScaleText>
          )}
          <MessageBubble
            isOpening={openingId !== null && message.messageId === openingId}
            message={message}
            onOpenMedia={onOpenMedia}
            onRetry={onRetry}
          />
        </View>
      ))}
      {messages.length === 0 && <NoMessages {...emptyListWords(view, state)} />}
    </ScrollView>
  );
});

function OlderMessages({ view, isLoadingOlder, state, onLoadOlder }: MessageListProps) {
  const { copy } = useMobileCopy();
  // More history is known to exist, but without a request that could fetch it a button would do
  // nothing, so a line of text takes its place.
  if (!conversationHistoryRequest(view)) {
    return (
      <CopyText style={[type.small, type.centred]}>
        Istoricul este parțial. Actualizează conversația pentru a încerca din nou.
      </CopyText>
    );
  }
  // The button is disabled during a load, which keeps a second tap from asking for the same page,
  // and also offline.
  return (
    <Button
      variant="outline"
      label={copy(isLoadingOlder ? 'Se încarcă mesajele…' : 'Mesaje mai vechi')}
      aria-busy={isLoadingOlder}
      isDisabled={isLoadingOlder || state === 'offline'}
      onPress={onLoadOlder}
    >
      {isLoadingOlder && <ActivityIndicator color={GN_ACCENTS.steel} />}
    </Button>
  );
}

/**
 * Title and line arrive already translated, so they are drawn as plain text; the line may be
 * absent.
 */
function NoMessages({ title, line }: ReturnType<typeof emptyListWords>) {
  return (
    <View style={[layout.centre, styles.middle]}>
      <Icon name="chatbubbles-outline" size={32} color={GN_ACCENTS.steel} />
      <FontScaleText style={[type.heading, type.centred]}>{title}</FontScaleText>
      {line && <FontScaleText style={[type.muted, type.centred]}>{line}</FontScaleText>}
    </View>
  );
}

const styles = StyleSheet.create({
  middle: { gap: 10, paddingHorizontal: 16 },
  day: { marginTop: 4, marginBottom: 12 },
});
