import { useState } from 'react';
import { Pressable, ScrollView, StatusBar, StyleSheet, View } from 'react-native';
import { useMobileCopy } from '@/i18n';
import { FONTS } from '@/theme/fonts';
import { INK_SURFACES, TONES } from '@/theme/ink';
import { Icon } from '../Icon';
import { FontScaleText } from '../text';
import { getUserFriendlyErrorMessage } from './friendlyMessage';

interface ErrorScreenProps {
  error: Error | null;
  /** The same failure came back after every retry. */
  isPersistent: boolean;
  /** Where in the component tree it happened; none offers no details. */
  details: string | null;
  onRetry: () => void;
  onReload: () => void;
}

export function ErrorScreen({ error, isPersistent, details, onRetry, onReload }: ErrorScreenProps) {
  const { copy } = useMobileCopy();
  return (
    <View style={styles.page} testID="error-boundary-screen">
      <StatusBar barStyle="light-content" />
      <ScrollView contentContainerStyle={styles.content}>
        <View style={styles.well}>
          <Icon name="warning-outline" size={44} color={TONES.red.gradient[0]} />
        </View>
        <FontScaleText style={styles.title} accessibilityRole="header">
          {isPersistent ? copy('Problema persistă') : copy('A apărut o eroare')}
        </FontScaleText>
        <FontScaleText style={styles.reassurance}>
          {copy('Pentru a păstra datele locale, nu dezinstala aplicația și nu șterge datele ei.')}
        </FontScaleText>
        <FontScaleText style={styles.message}>
          {isPersistent
            ? copy('A apărut o eroare neașteptată. Te rugăm să repornești aplicația.')
            : getUserFriendlyErrorMessage(error)}
        </FontScaleText>
        <Pressable
          accessibilityRole="button"
          onPress={isPersistent ? onReload : onRetry}
          style={({ pressed }) => [styles.button, pressed && styles.pressed]}
          testID="error-boundary-retry-btn"
        >
          <Icon name={isPersistent ? 'arrow-undo' : 'refresh'} size={20} color={INK_SURFACES.pageBg} />
          <FontScaleText style={styles.buttonLabel}>
            {isPersistent ? copy('Repornește aplicația') : copy('Încercați din nou')}
          </FontScaleText>
        </Pressable>
        {details !== null && <Details text={details} />}
      </ScrollView>
    </View>
  );
}

function Details({ text }: { text: string }) {
  const { copy } = useMobileCopy();
  const [isOpen, setOpen] = useState(false);
  return (
    <View style={styles.details}>
      <Pressable
        accessibilityRole="button"
        aria-expanded={isOpen}
        onPress={() => setOpen(!isOpen)}
        style={styles.toggle}
        testID="error-boundary-details-toggle"
      >
        <FontScaleText style={styles.toggleLabel}>
          {isOpen ? copy('Ascunde detalii') : copy('Arată detalii')}
        </FontScaleText>
        <Icon name={isOpen ? 'chevron-up' : 'chevron-down'} size={16} color={INK_SURFACES.textMuted} />
      </Pressable>
      {isOpen && (
        <ScrollView style={styles.stack} nestedScrollEnabled>
          <FontScaleText style={styles.stackText}>{text}</FontScaleText>
        </ScrollView>
      )}
    </View>
  );
}

const styles = StyleSheet.create({
  page: { flex: 1, backgroundColor: INK_SURFACES.pageBg },
  content: { flexGrow: 1, alignItems: 'center', justifyContent: 'center', padding: 28 },
  well: {
    width: 92,
    height: 92,
    borderRadius: 46,
    alignItems: 'center',
    justifyContent: 'center',
    backgroundColor: INK_SURFACES.surface,
    marginBottom: 24,
  },
  title: {
    fontFamily: FONTS.bold,
    fontWeight: '700',
    fontSize: 24,
    lineHeight: 31,
    color: INK_SURFACES.text,
    textAlign: 'center',
  },
  reassurance: {
    fontFamily: FONTS.bold,
    fontWeight: '700',
    fontSize: 15,
    lineHeight: 22,
    color: INK_SURFACES.textMuted,
    textAlign: 'center',
    marginTop: 14,
    maxWidth: 420,
  },
  message: {
    fontFamily: FONTS.regular,
    fontSize: 16,
    lineHeight: 24,
    color: INK_SURFACES.text,
    textAlign: 'center',
    marginTop: 14,
    maxWidth: 420,
  },
  button: {
    flexDirection: 'row',
    alignItems: 'center',
    justifyContent: 'center',
    gap: 10,
    minHeight: 56,
    paddingHorizontal: 28,
    paddingVertical: 12,
    borderRadius: 16,
    backgroundColor: INK_SURFACES.text,
    marginTop: 30,
  },
  pressed: { opacity: 0.85 },
  buttonLabel: {
    flexShrink: 1,
    fontFamily: FONTS.semibold,
    fontWeight: '600',
    fontSize: 16,
    color: INK_SURFACES.pageBg,
    textAlign: 'center',
  },
  details: { alignSelf: 'stretch', alignItems: 'center', marginTop: 14 },
  toggle: { flexDirection: 'row', alignItems: 'center', gap: 6, minHeight: 48 },
  toggleLabel: { fontFamily: FONTS.medium, fontWeight: '500', fontSize: 14, color: INK_SURFACES.textMuted },
  stack: {
    alignSelf: 'stretch',
    maxHeight: 200,
    borderRadius: 12,
    padding: 12,
    backgroundColor: INK_SURFACES.surface,
  },
  stackText: { fontFamily: 'monospace', fontSize: 11, lineHeight: 16, color: INK_SURFACES.textMuted },
});
