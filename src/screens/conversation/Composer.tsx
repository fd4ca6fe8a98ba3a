/*
 * Draws what stands below the messages: the text input with its send button, the photo and voice
 * controls and, in the office conversation, the link to a piece of work or a request. The
 * components keep no state of their own. They receive the whole conversation object from the hook,
 * show what its `can` flags allow and call back into it. Text goes through the draft editor first,
 * and sending waits until that draft is saved.
 */
import { router } from 'expo-router';
import { StyleSheet, View } from 'react-native';
import { Button } from '@/components/Button';
import { chatLayout, IconOrSpinner, MessageInput } from '@/components/conversations/pieces';
import { layout, type } from '@/components/pageStyles';
import { TextLink } from '@/components/TextLink';
import { CopyText, FontScaleText } from '@/components/text';
import { useMobileCopy } from '@/i18n';
import { INK_SURFACES, TONES } from '@/theme/ink';
import { asksForProof, subjectTitle } from './conversationRules';
import type { Conversation } from './useConversation';

/**
 * The send button is disabled while a keystroke is still being saved, but it keeps its full
 * opacity as long as sending would be allowed afterwards. Focus and blur write straight into the
 * shared `end` object instead of setting state, so they cause no render by themselves.
 */
export function Composer(conversation: Conversation) {
  const { copy } = useMobileCopy();
  const { draft, can, end, isSending, send, voice, view } = conversation;
  // The recording line and the note about proof photos exclude each other: during a recording only
  // the seconds are shown, and the note returns afterwards if the office still asks for proof.
  return (
    <>
      {conversation.isOffice && <ContextLink {...conversation} />}
      <View style={chatLayout.composerRow}>
        <MessageInput
          accessibilityLabel={copy('Răspuns pentru coordonator')}
          placeholder={copy('Scrie un mesaj…')}
          isDisabled={!can.type}
          value={draft.value?.text ?? ''}
          onChangeText={draft.editor.update}
          onFocus={() => Object.assign(end, { isTyping: true })}
          onBlur={() => Object.assign(end, { isTyping: false })}
        />
        <Button
          icon="arrow-up"
          isBusy={isSending}
          label={copy('Trimite')}
          accessibilityLabel={copy('Trimite răspunsul')}
          isDisabled={!can.sendOnceSaved || draft.status !== 'saved'}
          onPress={() => void send()}
          style={[styles.narrow, can.sendOnceSaved && styles.steady]}
        />
      </View>
      <MediaControls {...conversation} />
      {voice.isRecording && (
        <FontScaleText style={[type.warning, type.centred]}>
          {copy('Se înregistrează · {{seconds}}s din 120s', { seconds: voice.seconds })}
        </FontScaleText>
      )}
      {!voice.isRecording && asksForProof(view) && (
        <CopyText style={[type.small, type.centred]}>
          Dovada foto se salvează criptat pe telefon și se trimite automat când revine internetul.
        </CopyText>
      )}
    </>
  );
}

/**
 * The link page is opened from inside `leave`, which receives the navigation as a callback and so
 * decides when it runs. The page replaces the conversation instead of lying on top of it. The link
 * can be removed only while the draft has no submission, and a failed removal is caught here so
 * that it does not become an unhandled rejection.
 */
function ContextLink({ draft: { value, editor, leave }, can }: Conversation) {
  const { copy } = useMobileCopy();
  // Undefined both before the draft has a value and when it carries no link. Either way the row
  // offers to add one.
  const context = value?.context;
  return (
    <View style={layout.row}>
      <View style={layout.grow}>
        <TextLink
          iconBefore="link-outline"
          label={context ? subjectTitle(context, context.title) : copy('Adaugă o legătură')}
          accessibilityLabel={copy('Leagă mesajul de o lucrare sau cerere')}
          numberOfLines={2}
          isDisabled={!can.link}
          onPress={() => void leave(() => router.replace('/mesaj-context'))}
        />
      </View>
      {context && !value.submission && (
        <Button
          variant="ghost"
          size="sm"
          label={copy('Elimină legătura')}
          accessibilityLabel={copy('Elimină legătura din mesaj')}
          isDisabled={!can.unlink}
          onPress={() => void editor.setContext(null).catch(() => undefined)}
          style={[layout.target, styles.narrow]}
        />
      )}
    </View>
  );
}

/**
 * Only the photo button depends on a media destination; the voice button is drawn in any case.
 * That one button both starts and ends a recording, so its label, icon and colours change with the
 * recording state.
 */
function MediaControls({ view, can, voice, hasMediaDestination, isTakingPhoto, takePhoto }: Conversation) {
  const { copy } = useMobileCopy();
  const { isRecording } = voice;
  const control = [layout.target, styles.narrow, styles.media];
  return (
    <View style={chatLayout.composerRow}>
      {hasMediaDestination && (
        <Button
          variant="secondary"
          size="sm"
          icon="camera-outline"
          isBusy={isTakingPhoto}
          label={copy('Fotografie')}
          accessibilityLabel={copy(asksForProof(view) ? 'Fotografiază dovada cerută' : 'Trimite o fotografie')}
          isDisabled={!can.takePhoto}
          onPress={takePhoto}
          style={[control, styles.oneWord]}
        />
      )}
      <Button
        variant="secondary"
        size="sm"
        label={copy(isRecording ? 'Oprește și trimite' : 'Mesaj vocal')}
        accessibilityLabel={copy(isRecording ? 'Oprește și trimite nota vocală' : 'Înregistrează notă vocală')}
        isDisabled={!can.record}
        onPress={voice.toggle}
        style={[control, isRecording && styles.recording]}
      >
        <IconOrSpinner
          icon={isRecording ? 'stop' : 'mic-outline'}
          isBusy={voice.isSaving}
          color={isRecording ? TONES.red.base : INK_SURFACES.text}
        />
      </Button>
    </View>
  );
}

/**
 * In a style array the later entry wins, so the order at the buttons matters. The photo button
 * gets `media` and then `oneWord`, which turns its flexShrink from 1 back to 0, and the voice
 * button gives way instead.
 */
const styles = StyleSheet.create({
  narrow: { gap: 6, paddingHorizontal: 12 },
  /** Each keystroke is saved, and the button must not blink with it. */
  steady: { opacity: 1 },
  media: { flexGrow: 1, flexShrink: 1 },
  /** Only the other button's label can wrap. */
  oneWord: { flexShrink: 0 },
  recording: { backgroundColor: TONES.amber.tint, borderColor: TONES.amber.base },
});
