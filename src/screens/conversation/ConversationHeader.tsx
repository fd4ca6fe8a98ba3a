/*
 * Draws what stands above the messages: the way back, the name and connection state, a refresh
 * button, a notice when reading has a problem, and the card of the subject under discussion. The
 * texts are worked out by the conversation rules from the view and the state, and the actions come
 * from the conversation hook. Only signing in and opening the subject's details go to the router
 * directly.
 */
import { router } from 'expo-router';
import { StyleSheet, useWindowDimensions, View } from 'react-native';
import { AuroraIdentity, AuroraRule } from '@/components/Aurora';
import { Button } from '@/components/Button';
import { chatLayout } from '@/components/conversations/pieces';
import { Icon } from '@/components/Icon';
import { IconControl } from '@/components/IconControl';
import { Pressable } from '@/components/Pressable';
import { LARGE_FONT_SCALE, layout, type } from '@/components/pageStyles';
import { BackButton } from '@/components/ScreenHeader';
import { CopyText, FontScaleText } from '@/components/text';
import type { FieldSubject } from '@/database/mobileAgentV1';
import { useMobileCopy } from '@/i18n';
import { INK_SURFACES, TONES } from '@/theme/ink';
import { connectionLine, readNoticeOf, subjectTitle, titleOf } from './conversationRules';
import type { Conversation } from './useConversation';

/**
 * The view may be missing. The name then falls back to a general word, as it does for an empty
 * title, and the offline icon is shown, because a connection counts only once the view reports it.
 * Going back runs through `leave`, not the router, so that the worker can be held while a draft or
 * a voice note would be lost.
 */
export function ConversationHeader({ view, isOffice, ...conversation }: Conversation) {
  const { state, isLoading, refresh, leave } = conversation;
  const { copy } = useMobileCopy();
  // Above this font scale the notice stands over its button instead of beside it, where the text
  // would have too little width.
  const isLarge = useWindowDimensions().fontScale > LARGE_FONT_SCALE;
  // Without a notice the whole band is left out, its button included.
  const notice = readNoticeOf(view, state);
  // Trying again cannot help without a session, so the same button then leads to the login page
  // instead of reading once more.
  const needsSignIn = view?.readStatus === 'session_required';
  // Shared by the refresh icon and the notice's button. The flag tells the hook that a person
  // asked for this reading.
  const readAgain = () => void refresh({ isExplicit: true });
  return (
    <>
      <View style={chatLayout.header}>
        <BackButton label={copy('Înapoi')} onPress={() => void leave()} />
        <AuroraIdentity name={view?.title || copy(isOffice ? 'Birou' : 'Conversație')} size={40} />
        <View style={layout.grow}>
          {/* What stands still above the messages must leave them some room. */}
          <FontScaleText accessibilityRole="header" maxFontSizeMultiplier={1.3} numberOfLines={1} style={type.heading}>
            {titleOf(isOffice, view)}
          </FontScaleText>
          <View style={styles.connection}>
            {!view?.remoteAvailable && <Icon name="cloud-offline-outline" size={13} color={INK_SURFACES.textMuted} />}
            <FontScaleText maxFontSizeMultiplier={1.4} style={[type.small, layout.grow, styles.connectionText]}>
              {connectionLine(view, state)}
            </FontScaleText>
          </View>
        </View>
        <IconControl
          icon="refresh"
          label={copy('Actualizează')}
          accessibilityLabel={copy('Actualizează conversația')}
          onPress={readAgain}
        />
      </View>
      <AuroraRule />
      {notice && (
        <View style={[isLarge ? styles.stacked : layout.row, styles.band, styles.notice]}>
          <FontScaleText
            accessibilityLiveRegion="polite"
            maxFontSizeMultiplier={1.4}
            style={[type.small, !isLarge && layout.grow, styles.noticeText]}
          >
            {notice}
          </FontScaleText>
          <Button
            variant="outline"
            size="sm"
            label={copy(needsSignIn ? 'Intră în cont' : 'Încearcă din nou')}
            aria-busy={isLoading}
            isDisabled={isLoading}
            onPress={needsSignIn ? () => router.push('/(auth)/login') : readAgain}
            style={layout.target}
          />
        </View>
      )}
      {!isOffice && view?.subject && (
        <SubjectCard subject={view.subject} title={subjectTitle(view.subject, view.title)} />
      )}
    </>
  );
}

/**
 * Used only outside the office conversation and only when the view has a subject. The whole card
 * is one button, and its spoken label contains the title.
 */
function SubjectCard({
  subject: { subjectType, subjectId, projectId },
  title,
}: {
  subject: FieldSubject;
  title: string;
}) {
  const { copy } = useMobileCopy();
  // The project is added only if there is one. Spreading undefined or an empty string adds no key,
  // so the detail page gets no empty projectId parameter.
  const params = { subjectType, subjectId, ...(projectId && { projectId }) };
  return (
    <Pressable
      accessibilityRole="button"
      accessibilityLabel={copy('Deschide detaliile: {{title}}', { title })}
      onPress={() => router.push({ pathname: '/teren-detaliu', params })}
      style={({ pressed }) => [layout.row, styles.band, styles.subject, pressed && layout.pressed]}
    >
      <View style={layout.grow}>
        <CopyText style={type.kicker}>Discutăm despre</CopyText>
        <FontScaleText numberOfLines={2} style={type.strong}>
          {title}
        </FontScaleText>
      </View>
      <Icon name="chevron-forward" size={18} color={INK_SURFACES.textMuted} />
    </Pressable>
  );
}

/**
 * `band` holds the padding that the notice and the subject card share, so their contents begin at
 * the same left edge.
 */
const styles = StyleSheet.create({
  connection: { flexDirection: 'row', alignItems: 'center', gap: 4 },
  connectionText: { fontSize: 12, lineHeight: 16 },
  band: { paddingHorizontal: 16, paddingVertical: 8 },
  stacked: { gap: 6 },
  notice: { backgroundColor: TONES.amber.tint },
  noticeText: { color: TONES.amber.onTint },
  subject: { backgroundColor: INK_SURFACES.surface },
});
