/*
 * Shows the worker what went wrong and offers one way on. It decides nothing about retries: the
 * boundary counts them and passes the result as isPersistent, which switches title, sentence,
 * icon, label and action together. The one state of its own is whether the technical details are
 * unfolded.
 */
import { useState } from 'react';
import { ScrollView, StyleSheet } from 'react-native';
import { useMobileCopy } from '@/i18n';
import { FONTS } from '@/theme/fonts';
import { INK_SURFACES } from '@/theme/ink';
import { Button } from '../Button';
import { FullScreenNotice } from '../FullScreenNotice';
import { type } from '../pageStyles';
import { TextLink } from '../TextLink';
import { CopyText, FontScaleText } from '../text';
import { getUserFriendlyErrorMessage } from './friendlyMessage';

interface ErrorScreenProps {
  /**
   * The boundary has already turned whatever was thrown into an Error. Null is still accepted, and
   * gives a general sentence.
   */
  error: Error | null;
  /** The same failure came back after every retry. */
  isPersistent: boolean;
  /** Where in the component tree it happened; none offers no details. */
  details: string | null;
  /**
   * A press may have no visible effect: the boundary ignores one that comes less than five seconds
   * after the last accepted retry.
   */
  onRetry: () => void;
  /**
   * If the restart fails, the boundary clears its failure and draws its content again, so this
   * screen goes away in that case too.
   */
  onReload: () => void;
}

/**
 * The error's own message is consulted only while a retry is still offered; a persistent failure
 * gets a fixed sentence that asks for a restart.
 */
export function ErrorScreen({ error, isPersistent, details, onRetry, onReload }: ErrorScreenProps) {
  const { copy } = useMobileCopy();
  // Starts closed at each mounting, so the component stack appears only when asked for.
  const [isOpen, setOpen] = useState(false);
  return (
    <FullScreenNotice
      testID="error-boundary-screen"
      text={
        <CopyText style={styles.strong}>
          Pentru a păstra datele locale, nu dezinstala aplicația și nu șterge datele ei.
        </CopyText>
      }
      title={copy(isPersistent ? 'Problema persistă' : 'A apărut o eroare')}
    >
      <FontScaleText style={[type.body, type.centred]}>
        {isPersistent
          ? copy('A apărut o eroare neașteptată. Te rugăm să repornești aplicația.')
          : getUserFriendlyErrorMessage(error)}
      </FontScaleText>
      <Button
        icon={isPersistent ? 'arrow-undo' : 'refresh'}
        label={copy(isPersistent ? 'Repornește aplicația' : 'Încercați din nou')}
        onPress={isPersistent ? onReload : onRetry}
        style={styles.button}
        testID="error-boundary-retry-btn"
      />
      {details !== null && (
        <TextLink
          iconAfter={isOpen ? 'chevron-up' : 'chevron-down'}
          label={copy(isOpen ? 'Ascunde detalii' : 'Arată detalii')}
          onPress={() => setOpen(!isOpen)}
          testID="error-boundary-details-toggle"
        />
      )}
      {isOpen && (
        <ScrollView style={styles.stack} nestedScrollEnabled>
          <FontScaleText style={styles.stackText}>{details}</FontScaleText>
        </ScrollView>
      )}
    </FullScreenNotice>
  );
}

/**
 * The stack scrolls within at most 200 points, so a long one does not stretch the page. On Android
 * nestedScrollEnabled is what lets it scroll inside another scroll view.
 */
const styles = StyleSheet.create({
  strong: { fontFamily: FONTS.bold, fontWeight: '700' },
  button: { backgroundColor: INK_SURFACES.text, borderColor: INK_SURFACES.text },
  stack: { alignSelf: 'stretch', maxHeight: 200, borderRadius: 12, padding: 12, backgroundColor: INK_SURFACES.surface },
  stackText: { fontFamily: 'monospace', fontSize: 11, lineHeight: 16, color: INK_SURFACES.textMuted },
});
