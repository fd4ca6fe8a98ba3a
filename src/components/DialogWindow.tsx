import type { ReactNode } from 'react';
import { StyleSheet } from 'react-native';
import { FONTS } from '@/theme/fonts';
import { INK_SURFACES } from '@/theme/ink';
import { DialogFrame } from './DialogFrame';
import { FontScaleText } from './text';

interface DialogWindowProps {
  title: string;
  message?: string;
  /** Also by a tap beside the dialog, and by the phone's Back button. */
  onClose: () => void;
  /** The buttons, one below the other. */
  children: ReactNode;
}

/** Short questions and messages. */
export function DialogWindow({ title, message, onClose, children }: DialogWindowProps) {
  return (
    <DialogFrame onBack={onClose} onPressBeside={onClose} buttons={children}>
      <FontScaleText accessibilityRole="header" style={styles.title}>
        {title}
      </FontScaleText>
      {!!message && <FontScaleText style={styles.message}>{message}</FontScaleText>}
    </DialogFrame>
  );
}

const styles = StyleSheet.create({
  title: { fontFamily: FONTS.medium, fontWeight: '500', fontSize: 21, lineHeight: 28, color: INK_SURFACES.text },
  message: { fontFamily: FONTS.regular, fontSize: 16, lineHeight: 24, color: INK_SURFACES.textMuted, marginTop: 10 },
});
