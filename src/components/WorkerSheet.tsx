import { createContext, type ReactNode, useContext, useEffect, useRef, useState } from 'react';
import {
  Animated,
  FlatList,
  type FlatListProps,
  KeyboardAvoidingView,
  Modal,
  ScrollView,
  StyleSheet,
  type TextStyle,
  useWindowDimensions,
  View,
} from 'react-native';
import { useSafeAreaInsets } from 'react-native-safe-area-context';
import { useReducedMotion } from '@/hooks/useReducedMotion';
import { useMobileCopy } from '@/i18n';
import { FONTS } from '@/theme/fonts';
import { INK_SURFACES, RADII, withOpacity } from '@/theme/ink';
import { decorative, Icon } from './Icon';
import { onUiThread, useAnimatedValue } from './motion';
import { Pressable } from './Pressable';
import { SCREENS_MOUNTED, TITLE_SCALE } from './pageStyles';
import { FontScaleText } from './text';
import { useDownwardSwipe } from './useDownwardSwipe';

interface WorkerSheetProps {
  visible: boolean;
  title: string;
  onClose: () => void;
  children?: ReactNode;
  /** A slightly stronger drag handle. */
  dark?: boolean;
  /** A fixed height with a scrolling body, in place of a sheet as high as its content. */
  scrollable?: boolean;
  /** The body in place of the children, which then stand still above it. Only what is seen of it is mounted. */
  list?: SheetList;
  /** Stays in sight below the scrolling body. Of the buttons that send a form only the journal's stands here. */
  footer?: ReactNode;
  /** Names what a sheet of several steps shows: each begins at its top. */
  page?: string;
  /** A part of the window's height. */
  tallest?: number;
  closesBySwipe?: boolean;
  form?: SheetForm;
}

/** What the larger sheet has in place of the usual. Its owner decides at each gesture whether it closes. */
export interface SheetForm {
  hasHandle: boolean;
  hasCloseButton: boolean;
  closesBeside: boolean;
  look: Readonly<Record<'backdrop' | 'sheet' | 'handle' | 'header' | 'title' | 'close', TextStyle>>;
}

type SheetList = Pick<
  // biome-ignore lint/suspicious/noExplicitAny: whoever gives the rows draws them
  FlatListProps<any>,
  'data' | 'keyExtractor' | 'renderItem' | 'ListEmptyComponent' | 'ListFooterComponent'
>;

const SheetScroll = createContext<(y: number) => void>(() => undefined);

/** Scrolls the sheet's content, for what appears beyond its edge. */
export const useSheetScroll = () => useContext(SheetScroll);

/** The sheet from the bottom edge in which screens show details and small forms. */
export function WorkerSheet({ visible, ...sheet }: WorkerSheetProps) {
  if (!visible) return null;
  return (
    <Modal visible transparent statusBarTranslucent navigationBarTranslucent onRequestClose={sheet.onClose}>
      <OpenSheet {...sheet} />
    </Modal>
  );
}

function OpenSheet({
  title,
  onClose,
  children,
  dark = false,
  list,
  scrollable = !!list,
  footer,
  page,
  tallest,
  closesBySwipe = true,
  form,
}: Omit<WorkerSheetProps, 'visible'>) {
  const { copy } = useMobileCopy();
  const reducedMotion = useReducedMotion();
  const insets = useSafeAreaInsets();
  const { height } = useWindowDimensions();
  const room = height - insets.top - 24;
  const limit = tallest ? height * tallest : scrollable ? Math.max(1, Math.min(height * 0.8, room)) : room;

  // From 0, below the edge, to 1, open.
  const opening = useAnimatedValue(0);
  const content = useRef<ScrollView>(null);
  const [scrollTo] = useState(() => (y: number) => content.current?.scrollTo({ y, animated: false }));
  const swipe = useDownwardSwipe({ isEnabled: closesBySwipe, page, onSwipedAway: leave });
  const { offset } = swipe;
  const [closings, setClosings] = useState(0);
  // An owner that keeps the sheet, to ask about unsaved work for example, gets it back in place.
  // biome-ignore lint/correctness/useExhaustiveDependencies: runs also after each attempt to close it
  useEffect(() => {
    offset.setValue(0);
    if (reducedMotion) opening.setValue(1);
    else Animated.spring(opening, { toValue: 1, damping: 26, stiffness: 240, mass: 1, ...onUiThread }).start();
  }, [reducedMotion, opening, offset, closings]);

  function leave(): void {
    if (form) {
      onClose();
      Animated.spring(swipe.offset, { toValue: 0, ...onUiThread }).start();
    } else slideOut();
  }

  function slideOut(): void {
    Animated.timing(opening, { toValue: 0, duration: reducedMotion ? 0 : 200, ...onUiThread }).start(({ finished }) => {
      if (!finished) return;
      onClose();
      // Set here, the phone would draw it whole before React has taken it away.
      setClosings((count) => count + 1);
    });
  }

  const slide = opening.interpolate({ inputRange: [0, 1], outputRange: [height, 0] });
  const clearance = { paddingBottom: form ? insets.bottom + 24 : Math.max(16, insets.bottom) + 8 };
  const body = {
    ...swipe.scrollProps,
    bounces: false,
    keyboardShouldPersistTaps: 'handled' as const,
    showsVerticalScrollIndicator: false,
    style: scrollable ? styles.fill : styles.fit,
    contentContainerStyle: [styles.body, footer ? styles.aboveFooter : clearance],
  };

  return (
    <View style={styles.window}>
      <Animated.View style={[StyleSheet.absoluteFill, { opacity: opening }]}>
        <Pressable
          accessibilityRole="button"
          accessibilityLabel={copy('Închide')}
          accessibilityHint={copy('Închide fereastra.')}
          {...(form && { ...decorative, focusable: false, tabIndex: -1 })}
          onPress={form?.closesBeside === false ? undefined : leave}
          style={[styles.backdrop, form?.look.backdrop]}
        />
      </Animated.View>
      <KeyboardAvoidingView
        behavior="padding"
        keyboardVerticalOffset={form && 20}
        pointerEvents="box-none"
        style={styles.layer}
      >
        <Animated.View
          {...swipe.panHandlers}
          accessibilityViewIsModal
          style={[
            styles.sheet,
            form?.look.sheet,
            scrollable ? { height: limit, flexShrink: 1 } : { maxHeight: limit },
            { transform: [{ translateY: Animated.add(slide, swipe.offset) }] },
          ]}
        >
          {form?.hasHandle !== false && (
            <View
              {...decorative}
              style={[
                styles.handle,
                { backgroundColor: withOpacity(INK_SURFACES.text, dark ? 0.18 : 0.15) },
                form?.look.handle,
              ]}
            />
          )}
          <View style={[styles.header, form?.look.header]}>
            <FontScaleText
              accessibilityRole="header"
              maxFontSizeMultiplier={TITLE_SCALE}
              style={[styles.title, form?.look.title]}
            >
              {title}
            </FontScaleText>
            {form?.hasCloseButton !== false && (
              <Pressable
                accessibilityRole="button"
                accessibilityLabel={copy('Închide')}
                hitSlop={form ? 10 : 8}
                onPress={onClose}
                style={({ pressed }) => [styles.close, form?.look.close, pressed && styles.pressed]}
              >
                <Icon name="close" size={form ? 20 : 24} color={INK_SURFACES.textMuted} />
              </Pressable>
            )}
          </View>
          {list ? (
            <>
              <View style={styles.aboveList}>{children}</View>
              <FlatList {...body} {...list} windowSize={SCREENS_MOUNTED} />
            </>
          ) : (
            <ScrollView key={page} ref={content} {...body}>
              <SheetScroll value={scrollTo}>{children}</SheetScroll>
            </ScrollView>
          )}
          {footer && <View style={[styles.footer, clearance]}>{footer}</View>}
        </Animated.View>
      </KeyboardAvoidingView>
    </View>
  );
}

export default WorkerSheet;

const styles = StyleSheet.create({
  window: { flex: 1 },
  backdrop: { flex: 1, backgroundColor: INK_SURFACES.pageBg, opacity: 0.45 },
  layer: { flex: 1, justifyContent: 'flex-end' },
  sheet: {
    width: '100%',
    maxWidth: 640,
    alignSelf: 'center',
    borderTopLeftRadius: RADII.sheet,
    borderTopRightRadius: RADII.sheet,
    backgroundColor: INK_SURFACES.surface,
    overflow: 'hidden',
  },
  handle: { width: 40, height: 4, borderRadius: 2, alignSelf: 'center', marginTop: 10 },
  header: { flexDirection: 'row', alignItems: 'center', gap: 12, paddingLeft: 20, paddingRight: 8, paddingTop: 6 },
  title: {
    flex: 1,
    fontFamily: FONTS.bold,
    fontWeight: '700',
    fontSize: 20,
    lineHeight: 27,
    color: INK_SURFACES.text,
    paddingVertical: 8,
  },
  close: { width: 48, height: 48, alignItems: 'center', justifyContent: 'center' },
  pressed: { opacity: 0.7 },
  fill: { flex: 1 },
  fit: { flexGrow: 0, flexShrink: 1 },
  body: { paddingHorizontal: 20, paddingTop: 8 },
  aboveList: { paddingHorizontal: 20, paddingVertical: 8 },
  aboveFooter: { paddingBottom: 16 },
  footer: {
    gap: 8,
    paddingHorizontal: 20,
    paddingTop: 12,
    borderTopWidth: 1,
    borderTopColor: INK_SURFACES.surfaceHair,
  },
});
