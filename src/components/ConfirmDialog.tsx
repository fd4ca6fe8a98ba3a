import { Modal, Pressable, ScrollView, StyleSheet, useWindowDimensions, View } from 'react-native';
import { useSafeAreaInsets } from 'react-native-safe-area-context';
import { useReducedMotion } from '../hooks/useReducedMotion';
import { useMobileCopy } from '../i18n';
import { FONTS } from '../theme/fonts';
import { INK_SURFACES, RADII } from '../theme/ink';
import { Button } from './Button';
import { decorative } from './Icon';
import { FontScaleText } from './text';

interface ConfirmDialogProps {
  visible: boolean;
  title: string;
  message?: string;
  confirmLabel: string;
  cancelLabel?: string;
  /** The confirmed action loses or ends something. */
  destructive?: boolean;
  onConfirm: () => void;
  onClose: () => void;
}

/** A yes-or-no question. It has a window of its own, so it also lies above a sheet or an editor that asks it. */
export function ConfirmDialog({
  visible,
  title,
  message,
  confirmLabel,
  cancelLabel,
  destructive = false,
  onConfirm,
  onClose,
}: ConfirmDialogProps) {
  const { copy } = useMobileCopy();
  const reducedMotion = useReducedMotion();
  const { top, bottom } = useSafeAreaInsets();
  const { height } = useWindowDimensions();

  // A browser stacks windows in the order in which they appear here, so this one waits for its question.
  if (!visible) return null;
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
            <View style={styles.buttons}>
              <Button variant="ghost" label={cancelLabel ?? copy('Anulează')} onPress={onClose} />
              <Button
                variant={destructive ? 'danger' : 'primary'}
                label={confirmLabel}
                onPress={() => {
                  onClose();
                  onConfirm();
                }}
              />
            </View>
          </ScrollView>
        </View>
      </View>
    </Modal>
  );
}

export default ConfirmDialog;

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
