/*
 * Draws one message with what can be done about it: open its voice note or photo, go to the
 * subject or task it concerns, or send it again. Which of these appear is decided by the rules in
 * conversationRules and by the message's own fields. Media and retries go up through the
 * callbacks, while links navigate from here.
 */
import { memo } from 'react';
import { StyleSheet } from 'react-native';
import { Button } from '@/components/Button';
import { Bubble } from '@/components/conversations/pieces';
import { wordsOf } from '@/components/conversations/wording';
import { openScreen } from '@/components/openScreen';
import { type } from '@/components/pageStyles';
import { TextLink } from '@/components/TextLink';
import { FontScaleText } from '@/components/text';
import type { FieldSubject, MediaKind } from '@/database/mobileAgentV1';
import { useMobileCopy } from '@/i18n';
import { reminderTaskId } from '@/services/mobileAgent/bridge';
import type { ConversationMessage } from '@/services/mobileAgent/conversationMessages';
import { INK_SURFACES } from '@/theme/ink';
import { messageTime } from '@/utils/messageTime';
import { canBeRetried, openableMediaOf, subjectTitle, syncLabel } from './conversationRules';

export interface BubbleActions {
  /**
   * The id here is that of a message which has arrived, since openableMediaOf gives null for one
   * without an id.
   */
  onOpenMedia(media: { messageId: string; mediaKind: MediaKind }): void;
  onRetry(message: ConversationMessage): void;
}

interface MessageBubbleProps extends BubbleActions {
  message: ConversationMessage;
  isOpening: boolean;
}

/**
 * A site has its place in the projects tab, which takes the subject's id as its projectId. The
 * other subject types share one detail screen and must bring their type along, because the id
 * alone does not tell them apart.
 */
function openSubject({ subjectType, subjectId }: FieldSubject): void {
  if (subjectType === 'site') openScreen({ pathname: '/(tabs)/projects', params: { projectId: subjectId } });
  else openScreen({ pathname: '/teren-detaliu', params: { subjectType, subjectId } });
}

/**
 * Memoized by shallow comparison, so a bubble is spared a render from its parent as long as the
 * message object and both callbacks keep their identity.
 */
export const MessageBubble = memo(function MessageBubble({
  message,
  isOpening,
  onOpenMedia,
  onRetry,
}: MessageBubbleProps) {
  const { copy } = useMobileCopy();
  const { context, body } = message;
  const isOwn = message.direction === 'from_worker';
  // Whoever is not the assistant reads as coordinator. The name is passed on for incoming messages
  // alone; the worker's own bubble gets undefined.
  const author = copy(message.authorKind === 'assistant' ? 'Asistent de șantier' : 'Coordonator');
  const media = openableMediaOf(message);
  const isVoice = message.mediaKind === 'voice';
  // The worker wrote no words to his recording or photo: its text is the system's.
  const isCaption = isOwn && (isVoice || message.mediaKind === 'photo');
  // A reminder carries its task in the intent, apart from the context, so one message may show
  // both links.
  const taskId = reminderTaskId(message.intent);
  return (
    <Bubble isOwn={isOwn} author={isOwn ? undefined : author}>
      <FontScaleText style={type.body}>{isCaption ? copy(body) : wordsOf(message)}</FontScaleText>
      {media && (
        <Button
          variant="outline"
          label={copy(isVoice ? 'Ascultă' : 'Deschide fotografia')}
          accessibilityLabel={copy(isVoice ? 'Ascultă nota vocală' : 'Deschide fotografia')}
          icon={isVoice ? 'play' : 'image-outline'}
          isBusy={isOpening}
          onPress={() => onOpenMedia(media)}
          style={[styles.media, !isVoice && styles.photo]}
        />
      )}
      {context && (
        <TextLink
          iconBefore="link-outline"
          label={subjectTitle(context, context.title)}
          accessibilityLabel={copy('Deschide detaliile: {{title}}', { title: subjectTitle(context, context.title) })}
          onPress={() => openSubject(context)}
        />
      )}
      {!!taskId && (
        <TextLink
          label={copy('Deschide lucrarea')}
          onPress={() => openSubject({ subjectType: 'task', subjectId: taskId })}
        />
      )}
      <FontScaleText style={[type.small, styles.meta]}>
        {[messageTime(message.createdAt), syncLabel(message)].filter(Boolean).join(' · ')}
      </FontScaleText>
      {canBeRetried(message) && (
        <TextLink
          tone="amber"
          iconBefore="refresh"
          label={copy('Încearcă din nou')}
          accessibilityLabel={copy('Încearcă din nou trimiterea mesajului')}
          onPress={() => onRetry(message)}
        />
      )}
    </Bubble>
  );
});

const styles = StyleSheet.create({
  media: { marginVertical: 4, backgroundColor: INK_SURFACES.surface },
  photo: { minHeight: 80 },
  meta: { alignSelf: 'flex-end', fontSize: 13 },
});
