/*
 * Slides short messages in from above the screen and out again. ToastContainer turns a list into
 * one Toast each; a Toast takes its colours and its haptic signal from `looks`, and its movement
 * from useToastMotion. The cross, the action, the timer and a swipe all end in `leave`, which lets
 * the first of them through, plays the exit and then calls `onDismiss`. In the container that call
 * names the id, and the toast goes once the owner has taken it off the list.
 */
import { useCallback, useEffect, useRef, useState } from 'react';
import { Animated, Dimensions, PanResponder, StyleSheet, View } from 'react-native';
import { useSafeAreaInsets } from 'react-native-safe-area-context';
import { haptics } from '#platform/haptics';
import { useLatest } from '@/hooks/useLatest';
import { useMobileCopy } from '@/i18n';
import type { ToastMessage, ToastType } from '@/services/feedback/toastService';
import { FONTS } from '@/theme/fonts';
import { DEPTH, INK_SURFACES, TONES, withOpacity } from '@/theme/ink';
import { timers } from '@/utils/time';
import { Icon, type IconName } from './Icon';
import { onUiThread, useAnimatedValue } from './motion';
import { Pressable } from './Pressable';
import { FontScaleText } from './text';

/**
 * `accent` colours the icon, its well and the action button; `text` colours the two texts and,
 * fainter, the cross.
 */
interface Look {
  icon: IconName;
  background: string;
  border: string;
  accent: string;
  text: string;
  feel: () => void;
}

const { amber, blue, green, red } = TONES;
const calm = INK_SURFACES.text;

const looks: Readonly<Record<ToastType, Look>> = {
  success: {
    icon: 'checkmark-circle-outline',
    background: green.tint,
    border: green.tint,
    accent: green.base,
    text: calm,
    feel: () => haptics.notification('success'),
  },
  error: {
    icon: 'close-circle-outline',
    background: red.tint,
    border: red.tint,
    accent: red.base,
    text: red.base,
    feel: () => haptics.notification('error'),
  },
  warning: {
    icon: 'warning-outline',
    background: amber.tint,
    border: amber.tint,
    accent: amber.base,
    text: amber.base,
    feel: () => haptics.notification('warning'),
  },
  info: {
    icon: 'information-circle-outline',
    background: blue.tint,
    border: blue.tint,
    accent: blue.base,
    text: calm,
    feel: () => haptics.impact('light'),
  },
  achievement: {
    icon: 'trophy-outline',
    background: amber.tint,
    border: amber.base,
    accent: amber.base,
    text: calm,
    feel: () => haptics.notification('success'),
  },
  levelup: {
    icon: 'flash-outline',
    background: blue.tint,
    border: blue.base,
    accent: blue.base,
    text: blue.base,
    feel: () => haptics.notification('success'),
  },
};

/**
 * Where a toast waits, relative to its place: it enters from here and is put back here.
 */
const ABOVE_SCREEN = -200;
/**
 * Used when no duration is given; 0 or less sets no timer, and the toast stays until something
 * else dismisses it.
 */
const DEFAULT_DURATION_MS = 4000;
const SWIPE_UP = 50;
const SWIPE_SIDEWAYS = 0.3;
const DRAG_START = 10;

export interface ToastProps extends Pick<ToastMessage, 'type' | 'message' | 'description' | 'duration' | 'action'> {
  visible: boolean;
  /** Called once the toast has left the screen. */
  onDismiss?: () => void;
}

export function Toast({
  type,
  message,
  description,
  duration = DEFAULT_DURATION_MS,
  action,
  visible,
  onDismiss,
}: ToastProps) {
  const { copy } = useMobileCopy();
  const { top } = useSafeAreaInsets();
  const { dismiss, panHandlers, style } = useToastMotion({ visible, duration, feel: looks[type].feel, onDismiss });
  if (!visible) return null;

  const look = looks[type];
  return (
    <Animated.View
      {...panHandlers}
      accessibilityLiveRegion="polite"
      role="alert"
      style={[styles.toast, { top: top + 8, backgroundColor: look.background, borderColor: look.border }, style]}
    >
      <View style={[styles.well, { backgroundColor: withOpacity(look.accent, 0.14) }]}>
        <Icon name={look.icon} size={21} color={look.accent} />
      </View>
      <View style={styles.texts}>
        <FontScaleText style={[styles.message, { color: look.text }]}>{copy(message)}</FontScaleText>
        {!!description && (
          <FontScaleText style={[styles.description, { color: look.text }]}>{copy(description)}</FontScaleText>
        )}
      </View>
      {action ? (
        <Pressable
          accessibilityRole="button"
          hitSlop={6}
          onPress={() => {
            // Called first, while the toast is still in place; the exit starts without waiting for
            // what the action may have begun.
            action.onPress();
            dismiss();
          }}
          style={({ pressed }) => [styles.action, { backgroundColor: look.accent }, pressed && styles.pressed]}
        >
          <FontScaleText style={styles.actionLabel}>{action.label}</FontScaleText>
        </Pressable>
      ) : (
        <Pressable
          accessibilityRole="button"
          accessibilityLabel={copy('Închide')}
          hitSlop={6}
          onPress={dismiss}
          style={({ pressed }) => [styles.close, pressed && styles.pressed]}
        >
          <Icon name="close" size={20} color={withOpacity(look.text, 0.6)} />
        </Pressable>
      )}
    </Animated.View>
  );
}

function useToastMotion({
  visible,
  duration,
  feel,
  onDismiss,
}: {
  visible: boolean;
  duration: number;
  feel: () => void;
  onDismiss?: () => void;
}) {
  const offsetY = useAnimatedValue(ABOVE_SCREEN);
  const offsetX = useAnimatedValue(0);
  const opacity = useAnimatedValue(0);
  // A toast that is on its way out takes no more gestures: they would stop it half-way, unseen but in the way.
  const isLeaving = useRef(false);
  // The effect and the exit read both from here, so that a new function from the owner neither
  // restarts the showing nor goes unnoticed.
  const latest = useLatest({ feel, onDismiss });

  // `offsetYAfterwards` is for a swipe, which ends at -100 and still has to be put back at
  // ABOVE_SCREEN.
  const leave = useCallback(
    (animations: Animated.CompositeAnimation[], offsetYAfterwards?: number) => {
      // With a duration of 4000 and a swipe let go at 3900, the timer's `dismiss` ends here and
      // the swipe's exit goes on.
      if (isLeaving.current) return;
      isLeaving.current = true;
      Animated.parallel(animations).start(({ finished }) => {
        // A new animation or `setValue` on the same value stops this one. An exit cut short like
        // that, by a new showing for example, must not report a dismissal.
        if (!finished) return;
        offsetX.setValue(0);
        if (offsetYAfterwards !== undefined) offsetY.setValue(offsetYAfterwards);
        latest.current.onDismiss?.();
      });
    },
    [offsetX, offsetY, latest],
  );

  const dismiss = useCallback(() => {
    leave([
      Animated.timing(offsetY, { toValue: ABOVE_SCREEN, duration: 200, ...onUiThread }),
      Animated.timing(opacity, { toValue: 0, duration: 200, ...onUiThread }),
    ]);
  }, [leave, offsetY, opacity]);

  useEffect(() => {
    if (!visible) {
      offsetY.setValue(ABOVE_SCREEN);
      opacity.setValue(0);
      return;
    }
    // Has to be lifted at each showing, or a toast shown again could not be dismissed.
    isLeaving.current = false;
    latest.current.feel();
    Animated.parallel([
      Animated.spring(offsetY, { toValue: 0, tension: 80, friction: 10, ...onUiThread }),
      Animated.timing(opacity, { toValue: 1, duration: 200, ...onUiThread }),
    ]).start();
    if (duration <= 0) return;
    // The time runs from the start of the entrance and goes on during a drag. By default the exit
    // starts after 4000 ms and the owner hears of it about 200 ms later.
    const timer = timers.setTimeout(dismiss, duration);
    return () => timers.clearTimeout(timer);
  }, [visible, duration, dismiss, offsetY, opacity, latest]);

  // Made once, so a gesture keeps its handlers across renders. They hold on to the `leave` and
  // `springBack` of the first render, which works because both reach what changes through refs and
  // animated values.
  const [{ panHandlers }] = useState(() =>
    PanResponder.create({
      onStartShouldSetPanResponder: () => true,
      // Lets a drag that began on a button inside become a swipe; up to 10 in both directions it
      // stays a tap.
      onMoveShouldSetPanResponder: (_event, { dx, dy }) => Math.abs(dx) > DRAG_START || Math.abs(dy) > DRAG_START,
      onPanResponderMove: (_event, { dx, dy }) => {
        if (isLeaving.current) return;
        offsetX.setValue(dx);
        // A drag downwards does not move the toast; upwards it follows the finger.
        if (dy < 0) offsetY.setValue(dy);
      },
      onPanResponderRelease: (_event, { dx, dy }) => {
        const { width } = Dimensions.get('window');
        // In a window 400 wide, 51 up or 121 to a side dismisses; 50 and 120 spring back.
        if (dy < -SWIPE_UP || Math.abs(dx) > width * SWIPE_SIDEWAYS) {
          leave(
            [
              Animated.timing(offsetX, { toValue: dx > 0 ? width : -width, duration: 200, ...onUiThread }),
              Animated.timing(offsetY, { toValue: -100, duration: 200, ...onUiThread }),
            ],
            ABOVE_SCREEN,
          );
        } else {
          springBack();
        }
      },
      // Something else has taken over the touch, so the drag counts as given up, however far it
      // went.
      onPanResponderTerminate: () => springBack(),
    }),
  );

  function springBack(): void {
    if (isLeaving.current) return;
    for (const offset of [offsetX, offsetY]) {
      Animated.spring(offset, { toValue: 0, tension: 100, friction: 10, ...onUiThread }).start();
    }
  }

  return {
    dismiss,
    panHandlers,
    style: { opacity, transform: [{ translateX: offsetX }, { translateY: offsetY }] },
  };
}

/** The first of the list lies on top; each further one shows a little lower behind it. */
export function ToastContainer({
  toasts,
  onDismiss,
}: {
  toasts: readonly ToastMessage[];
  /**
   * Each toast here is `visible` for as long as it is listed, so the owner has to drop the id.
   */
  onDismiss: (id: string) => void;
}) {
  // With a top inset of 24, the toast at place 0 lies at 24 + 8 = 32 with zIndex 1000, the one at
  // place 2 at 48 with 998. Keyed by id, a toast keeps its motion and its timer when one before it
  // goes. `box-none` leaves touches beside the toast to what lies below.
  return toasts.map(({ id, type, message, description, duration, action }, place) => (
    <View key={id} pointerEvents="box-none" style={[styles.holder, { top: 8 * place, zIndex: 1000 - place }]}>
      <Toast
        visible
        type={type}
        message={message}
        description={description}
        duration={duration}
        action={action}
        onDismiss={() => onDismiss(id)}
      />
    </View>
  ));
}

export default Toast;

const styles = StyleSheet.create({
  holder: { position: 'absolute', left: 0, right: 0, bottom: 0 },
  toast: {
    position: 'absolute',
    left: 16,
    right: 16,
    zIndex: 1000,
    flexDirection: 'row',
    alignItems: 'center',
    gap: 12,
    paddingVertical: 10,
    paddingLeft: 12,
    paddingRight: 8,
    minHeight: 64,
    borderRadius: 18,
    borderWidth: 1,
    ...DEPTH.floating,
  },
  well: { width: 38, height: 38, borderRadius: 12, alignItems: 'center', justifyContent: 'center' },
  texts: { flex: 1, paddingVertical: 2 },
  message: { fontFamily: FONTS.semibold, fontWeight: '600', fontSize: 15, lineHeight: 21 },
  description: { fontFamily: FONTS.regular, fontSize: 13.5, lineHeight: 19, opacity: 0.85, marginTop: 2 },
  action: {
    minHeight: 40,
    maxWidth: '45%',
    justifyContent: 'center',
    paddingHorizontal: 14,
    paddingVertical: 6,
    borderRadius: 12,
    marginRight: 2,
  },
  actionLabel: {
    fontFamily: FONTS.semibold,
    fontWeight: '600',
    fontSize: 14,
    color: INK_SURFACES.pageBg,
    textAlign: 'center',
  },
  close: { width: 44, height: 44, alignItems: 'center', justifyContent: 'center' },
  pressed: { opacity: 0.7 },
});
