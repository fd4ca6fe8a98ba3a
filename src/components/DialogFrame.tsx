import { type ReactNode, useEffect, useState } from 'react';
import { Modal, ScrollView, StyleSheet, useWindowDimensions, View } from 'react-native';
import { useSafeAreaInsets } from 'react-native-safe-area-context';
import { useReducedMotion } from '@/hooks/useReducedMotion';
import { INK_SURFACES, RADII } from '@/theme/ink';
import { timers } from '@/utils/time';
import { decorative } from './Icon';
import { Pressable } from './Pressable';

interface DialogFrameProps {
  /** The phone's Back button. */
  onBack?: () => void;
  onPressBeside?: () => void;
  children: ReactNode;
  /** Below a text of any length they can always be seen: most workers do not scroll in a dialog. */
  buttons: ReactNode;
}

/** With the largest letters some text has to stay in sight, too. */
const MOST_FOR_BUTTONS = 0.7;

/**
 * A card in a window of its own above sheets and editors. A browser stacks windows in the order in which they appear
 * here, so draw it only while there is something to say.
 */
export function DialogFrame({ onBack, onPressBeside, children, buttons }: DialogFrameProps) {
  const reducedMotion = useReducedMotion();
  const { top, bottom } = useSafeAreaInsets();
  const { height } = useWindowDimensions();
  const maxHeight = Math.max(48, height - top - bottom - 40);
  return (
    <Modal
      visible
      transparent
      statusBarTranslucent
      navigationBarTranslucent
      animationType={reducedMotion ? 'none' : 'fade'}
      onRequestClose={onBack}
    >
      <View style={[styles.window, { paddingTop: top + 20, paddingBottom: bottom + 20 }]}>
        <Pressable {...decorative} focusable={false} tabIndex={-1} onPress={onPressBeside} style={styles.scrim} />
        <View accessibilityViewIsModal style={[styles.card, { maxHeight }]}>
          <ScrollView persistentScrollbar contentContainerStyle={styles.content}>
            {children}
          </ScrollView>
          <ScrollView
            style={[styles.fixed, { maxHeight: maxHeight * MOST_FOR_BUTTONS }]}
            contentContainerStyle={styles.buttons}
          >
            {buttons}
          </ScrollView>
        </View>
        <FirstMoment />
      </View>
    </Modal>
  );
}

/** As long as Android waits for the second of two taps, and a little more for a phone that draws slowly. */
const FIRST_MOMENT_MS = 400;

/** The last thing in a window that opens by itself: it catches the tap that was meant for the page below. */
export function FirstMoment() {
  const [isOver, setOver] = useState(false);
  useEffect(() => {
    const timer = timers.setTimeout(() => setOver(true), FIRST_MOMENT_MS);
    return () => timers.clearTimeout(timer);
  }, []);
  return !isOver && <View {...decorative} onStartShouldSetResponder={() => true} style={StyleSheet.absoluteFill} />;
}

const styles = StyleSheet.create({
  window: { flex: 1, alignItems: 'center', justifyContent: 'center', paddingHorizontal: 20 },
  scrim: { ...StyleSheet.absoluteFill, backgroundColor: INK_SURFACES.scrim },
  card: {
    width: '100%',
    maxWidth: 420,
    borderRadius: RADII.card,
    borderWidth: 1,
    borderColor: INK_SURFACES.surfaceHair,
    backgroundColor: INK_SURFACES.surface,
    overflow: 'hidden',
  },
  content: { paddingHorizontal: 24, paddingTop: 24 },
  fixed: { flexGrow: 0, flexShrink: 0 },
  buttons: { padding: 24, gap: 8 },
});
