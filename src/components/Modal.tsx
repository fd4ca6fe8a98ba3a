import { type ReactNode, useEffect } from 'react';
import {
  Animated,
  KeyboardAvoidingView,
  Pressable,
  Modal as ReactNativeModal,
  ScrollView,
  StyleSheet,
  useWindowDimensions,
  View,
} from 'react-native';
import { useSafeAreaInsets } from 'react-native-safe-area-context';
import { useLatest } from '@/hooks/useLatest';
import { useReducedMotion } from '@/hooks/useReducedMotion';
import { useMobileCopy } from '@/i18n';
import { colors, theme } from '@/theme';
import { FONTS } from '@/theme/fonts';
import { GN_ACCENTS, INK_SURFACES, withOpacity } from '@/theme/ink';
import { shadow } from '@/theme/shadow';
import { decorative, Icon } from './Icon';
import { onUiThread, useAnimatedValue } from './motion';
import { TapShield } from './TapShield';
import { FontScaleText } from './text';
import { useDownwardSwipe } from './useDownwardSwipe';

/** Parts of the window's height. */
const sizes = {
  sm: { tallest: 0.4, isFixed: false },
  md: { tallest: 0.55, isFixed: false },
  lg: { tallest: 0.7, isFixed: false },
  xl: { tallest: 0.85, isFixed: true },
  full: { tallest: 0.95, isFixed: true },
} as const;

interface ModalProps {
  isOpen: boolean;
  onClose: () => void;
  title?: string;
  children?: ReactNode;
  size?: keyof typeof sizes;
  showCloseButton?: boolean;
  dismissOnBackdrop?: boolean;
  swipeToDismiss?: boolean;
  dark?: boolean;
  /** Names what a sheet of several steps shows: each begins at its top. */
  page?: string;
}

/** The larger sheet, for forms and details that need most of the screen. */
export function Modal({
  isOpen,
  onClose,
  title,
  children,
  size = 'md',
  showCloseButton = true,
  dismissOnBackdrop = true,
  swipeToDismiss = true,
  dark = true,
  page,
}: ModalProps) {
  const { copy } = useMobileCopy();
  const reducedMotion = useReducedMotion();
  const { bottom } = useSafeAreaInsets();
  const { height } = useWindowDimensions();

  const backdrop = useAnimatedValue(0);
  const slide = useAnimatedValue(height);
  const swipe = useDownwardSwipe({
    isEnabled: swipeToDismiss,
    page,
    onSwipedAway: () => {
      onClose();
      Animated.spring(swipe.offset, { toValue: 0, ...onUiThread }).start();
    },
  });

  const windowHeight = useLatest(height);
  useEffect(() => {
    if (reducedMotion) {
      backdrop.setValue(isOpen ? 1 : 0);
      slide.setValue(isOpen ? 0 : windowHeight.current);
      return;
    }
    const motion = isOpen
      ? Animated.parallel([
          Animated.timing(backdrop, { toValue: 1, duration: 250, ...onUiThread }),
          Animated.spring(slide, { toValue: 0, damping: 20, stiffness: 150, ...onUiThread }),
        ])
      : Animated.parallel([
          Animated.timing(backdrop, { toValue: 0, duration: 200, ...onUiThread }),
          Animated.timing(slide, { toValue: windowHeight.current, duration: 250, ...onUiThread }),
        ]);
    motion.start();
    return () => motion.stop();
  }, [isOpen, reducedMotion, backdrop, slide, windowHeight]);

  if (!isOpen) return null;
  const look = dark ? darkLook : lightLook;
  const { tallest, isFixed } = sizes[size];
  return (
    <ReactNativeModal visible transparent statusBarTranslucent navigationBarTranslucent onRequestClose={onClose}>
      <KeyboardAvoidingView behavior="padding" keyboardVerticalOffset={20} style={styles.layer}>
        <Animated.View style={[StyleSheet.absoluteFill, { opacity: backdrop }]}>
          <Pressable
            {...decorative}
            focusable={false}
            tabIndex={-1}
            onPress={dismissOnBackdrop ? onClose : undefined}
            style={styles.backdrop}
          />
        </Animated.View>
        <Animated.View
          {...swipe.panHandlers}
          accessibilityViewIsModal
          style={[
            styles.sheet,
            { backgroundColor: look.sheet, maxHeight: height * tallest },
            isFixed && { height: height * tallest },
            { transform: [{ translateY: Animated.add(slide, swipe.offset) }] },
          ]}
        >
          {swipeToDismiss && <View {...decorative} style={[styles.handle, { backgroundColor: look.handle }]} />}
          <View style={[styles.header, { borderBottomColor: look.line }]}>
            <FontScaleText accessibilityRole="header" style={styles.title}>
              {title}
            </FontScaleText>
            {showCloseButton && (
              <Pressable
                accessibilityRole="button"
                accessibilityLabel={copy('Închide')}
                hitSlop={10}
                onPress={onClose}
                style={({ pressed }) => [styles.close, { backgroundColor: look.well }, pressed && styles.pressed]}
              >
                <Icon name="close" size={22} color={look.cross} />
              </Pressable>
            )}
          </View>
          <ScrollView
            key={page}
            {...swipe.scrollProps}
            bounces={false}
            keyboardShouldPersistTaps="handled"
            showsVerticalScrollIndicator={false}
            style={isFixed ? styles.fill : styles.fit}
            contentContainerStyle={{ paddingBottom: bottom + 24 }}
          >
            {children}
          </ScrollView>
        </Animated.View>
        <TapShield />
      </KeyboardAvoidingView>
    </ReactNativeModal>
  );
}

export default Modal;

const darkLook = {
  sheet: INK_SURFACES.pageBg,
  handle: INK_SURFACES.surfaceHair,
  line: INK_SURFACES.surfaceHair,
  well: INK_SURFACES.surface,
  cross: INK_SURFACES.textMuted,
};

const lightLook = {
  sheet: INK_SURFACES.surface,
  handle: colors.slate[200],
  line: colors.slate[100],
  well: colors.slate[50],
  cross: colors.slate[500],
};

const styles = StyleSheet.create({
  layer: { flex: 1, justifyContent: 'flex-end' },
  backdrop: { flex: 1, backgroundColor: withOpacity(GN_ACCENTS.ink, 0.5) },
  sheet: {
    borderTopLeftRadius: 32,
    borderTopRightRadius: 32,
    overflow: 'hidden',
    ...shadow(GN_ACCENTS.ink, -4, 0.15, 20, 20),
  },
  handle: { width: 40, height: 4, borderRadius: 2, alignSelf: 'center', marginTop: 10 },
  header: {
    flexDirection: 'row',
    alignItems: 'center',
    gap: 12,
    paddingHorizontal: 20,
    paddingVertical: 12,
    borderBottomWidth: 1,
  },
  title: {
    flex: 1,
    fontFamily: FONTS.medium,
    fontWeight: '500',
    fontSize: theme.fontSize.xl,
    lineHeight: 27,
    color: INK_SURFACES.text,
  },
  close: { width: 48, height: 48, borderRadius: 18, alignItems: 'center', justifyContent: 'center' },
  pressed: { opacity: 0.7 },
  fill: { flex: 1 },
  fit: { flexGrow: 0, flexShrink: 1 },
});
