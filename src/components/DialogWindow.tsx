import type { ReactNode } from 'react';
import { Modal, Pressable, ScrollView, StyleSheet, useWindowDimensions, View } from 'react-native';
import { useSafeAreaInsets } from 'react-native-safe-area-context';
import { useReducedMotion } from '../hooks/useReducedMotion';
import { FONTS } from '../theme/fonts';
import { INK_SURFACES, RADII } from '../theme/ink';
import { decorative } from './Icon';
import { FontScaleText } from './text';

interface DialogWindowProps {
  title: string;
  message?: string;
  /** Also by a tap beside the dialog, and by the phone's Back button. */
  onClose: () => void;
  /** The buttons, one below the other. */
  children: ReactNode;
}

/**
 * The frame of short questions and messages, in a window of its own above sheets and editors. A browser stacks windows
 * in the order in which they appear here, so draw it only while there is something to say.
 */
export function DialogWindow({ title, message, onClose, children }: DialogWindowProps) {
  const reducedMotion = useReducedMotion();
  const { top, bottom } = useSafeAreaInsets();
  const { height } = useWindowDimensions();
  return (
    <Modal
      visible
      transparent
      statusBarTranslucent
      navigationBarTranslucent
      animationType={reducedMotion ? 'none' : 'fade'}
      onRequestClose={onClose}
    >
      <View style={[styles.window, { paddingTop: top + 20, paddingBottom: bottom + 20 }]}>
        <Pressable {...decorative} focusable={false} onPress={onClose} style={styles.scrim} />
        <View accessibilityViewIsModal style={[styles.dialog, { maxHeight: Math.max(48, height - top - bottom - 40) }]}>
          <ScrollView contentContainerStyle={styles.content}>
            <FontScaleText accessibilityRole="header" style={styles.title}>
              {title}
            </FontScaleText>
            {!!message && <FontScaleText style={styles.message}>{message}</FontScaleText>}
            <View style={styles.buttons}>{children}</View>
          </ScrollView>
        </View>
      </View>
    </Modal>
  );
}

const styles = StyleSheet.create({
  window: { flex: 1, alignItems: 'center', justifyContent: 'center', paddingHorizontal: 20 },
  scrim: { ...StyleSheet.absoluteFill, backgroundColor: INK_SURFACES.scrim },
  dialog: {
    width: '100%',
    maxWidth: 420,
    borderRadius: RADII.card,
    borderWidth: 1,
    borderColor: INK_SURFACES.surfaceHair,
    backgroundColor: INK_SURFACES.surface,
    overflow: 'hidden',
  },
  content: { padding: 24 },
  title: { fontFamily: FONTS.medium, fontWeight: '500', fontSize: 21, lineHeight: 28, color: INK_SURFACES.text },
  message: { fontFamily: FONTS.regular, fontSize: 16, lineHeight: 24, color: INK_SURFACES.textMuted, marginTop: 10 },
  buttons: { gap: 8, marginTop: 24 },
});
