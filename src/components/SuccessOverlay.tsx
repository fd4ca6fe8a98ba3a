/*
 * Covers the screen with a message that closes on a tap, on the system's back action or after a
 * delay. The component draws it; useOverlayMotion runs the entrance, the delay and the exit, and
 * hands back `dismiss` with the animated styles. These ways out all go through `dismiss`, which
 * fades the content and then calls the owner's `onDismiss`. The message stays mounted until the
 * owner turns `visible` off, and that change also clears the timers.
 */
import { useCallback, useEffect, useRef, useState } from 'react';
import { Animated, Easing, Modal, StyleSheet, View } from 'react-native';
import { haptics } from '#platform/haptics';
import { useLatest } from '@/hooks/useLatest';
import { useReducedMotion } from '@/hooks/useReducedMotion';
import { useMobileCopy } from '@/i18n';
import { colors } from '@/theme';
import { FONTS } from '@/theme/fonts';
import { INK_SURFACES, TONES } from '@/theme/ink';
import { type TimerHandle, timers } from '@/utils/time';
import { ConfirmationSeal } from './ConfirmationSeal';
import { decorative, Icon } from './Icon';
import { onUiThread, useAnimatedValue } from './motion';
import { Pressable } from './Pressable';
import { type } from './pageStyles';
import { FontScaleText } from './text';

/**
 * The keys are also the permitted values of `type`. The texts are looked up through `copy` when
 * the owner gives no title.
 */
const titles = {
  'check-in': 'Gata! Tura a început',
  'check-out': 'Tura s-a încheiat',
  achievement: 'Realizare deblocată!',
  'level-up': 'Nivel nou!',
} as const;

/**
 * Shared by the exit animations and the timer that reports the exit, so that the owner hears of it
 * as the fade ends.
 */
const LEAVING_MS = 200;

interface SuccessOverlayProps {
  visible: boolean;
  type: keyof typeof titles;
  /** Both come looked up already. */
  title?: string;
  /**
   * An empty one draws no line, while an empty `title` still replaces the usual one.
   */
  subtitle?: string;
  /**
   * In milliseconds from the start of the showing, entrance included.
   */
  autoDismissDelay?: number;
  /** The owner then turns `visible` off. */
  onDismiss?: () => void;
  hapticFeedback?: boolean;
}

/** Tells the worker, over the whole screen, that a step of the day is done. */
export function SuccessOverlay({ visible, type, title, subtitle, ...behaviour }: SuccessOverlayProps) {
  const { copy } = useMobileCopy();
  const { dismiss, backdrop, emblem, texts } = useOverlayMotion({ visible, ...behaviour });
  // It has gone for whoever taps it away, though it still fades: what lies below counts again from then on.
  const [presses, setPresses] = useState(0);
  const press = () => {
    setPresses(presses + 1);
    dismiss();
  };
  // Stands below the hooks, which React needs in the same order at each render. The animated
  // values therefore live on between two showings.
  if (!visible) return null;

  // A new type gets the seal unless it is added here.
  const isReward = type === 'achievement' || type === 'level-up';
  return (
    <Modal visible transparent statusBarTranslucent navigationBarTranslucent onRequestClose={dismiss}>
      <View style={styles.window}>
        <Animated.View style={[styles.backdrop, backdrop]} />
        <Animated.View style={[styles.emblem, emblem]}>
          {isReward ? <Icon name="ribbon-outline" size={48} color={TONES.blue.base} /> : <ConfirmationSeal />}
        </Animated.View>
        <Animated.View accessibilityLiveRegion="assertive" style={[styles.texts, texts]}>
          <FontScaleText style={styles.title}>{title ?? copy(titles[type])}</FontScaleText>
          {!!subtitle && <FontScaleText style={styles.subtitle}>{subtitle}</FontScaleText>}
          <FontScaleText {...decorative} style={styles.hint}>
            {copy('Apasă pentru a continua')}
          </FontScaleText>
        </Animated.View>
      </View>
      <Pressable
        key={presses}
        accessibilityRole="button"
        accessibilityLabel={copy('Apasă pentru a continua')}
        onPress={press}
        style={StyleSheet.absoluteFill}
      />
    </Modal>
  );
}

function useOverlayMotion({
  visible,
  autoDismissDelay = 2500,
  onDismiss,
  hapticFeedback = true,
}: Pick<SuccessOverlayProps, 'visible' | 'autoDismissDelay' | 'onDismiss' | 'hapticFeedback'>) {
  const reducedMotion = useReducedMotion();
  const backdropOpacity = useAnimatedValue(0);
  const contentScale = useAnimatedValue(0.8);
  const contentOpacity = useAnimatedValue(0);
  const textTranslateY = useAnimatedValue(6);
  const textOpacity = useAnimatedValue(0);
  const leaving = useRef<TimerHandle | null>(null);
  // Keeps the callback out of the dependencies below: an owner that passes a new function at each
  // render would otherwise restart the effect, with its vibration and its delay.
  const latestOnDismiss = useLatest(onDismiss);

  const dismiss = useCallback(() => {
    // One exit at a time. With the usual delay, a tap at 2400 ms reports at 2600; the automatic
    // dismissal at 2500 finds this timer set and does nothing.
    if (leaving.current) return;
    if (reducedMotion) {
      // No fade, so no timer: the owner is told at once.
      latestOnDismiss.current?.();
      return;
    }
    Animated.parallel([
      Animated.timing(backdropOpacity, { toValue: 0, duration: LEAVING_MS, ...onUiThread }),
      Animated.timing(contentScale, { toValue: 0.98, duration: LEAVING_MS, ...onUiThread }),
      Animated.timing(contentOpacity, { toValue: 0, duration: LEAVING_MS, ...onUiThread }),
      Animated.timing(textOpacity, { toValue: 0, duration: 150, ...onUiThread }),
    ]).start();
    leaving.current = timers.setTimeout(() => {
      // Cleared before the call, so that a message which stays visible can be dismissed again.
      leaving.current = null;
      latestOnDismiss.current?.();
    }, LEAVING_MS);
  }, [reducedMotion, backdropOpacity, contentScale, contentOpacity, textOpacity, latestOnDismiss]);

  useEffect(() => {
    if (!visible) return;
    if (hapticFeedback) haptics.notification('success');
    // Goes straight to the end values, the same ones the entrance below arrives at.
    if (reducedMotion) {
      for (const value of [backdropOpacity, contentScale, contentOpacity, textOpacity]) value.setValue(1);
      textTranslateY.setValue(0);
    } else {
      // Overrides the initial 0.8, so that an animated entrance takes the same small step, from
      // 0.98 to 1, that the exit takes back.
      contentScale.setValue(0.98);
      Animated.parallel([
        Animated.timing(backdropOpacity, { toValue: 1, duration: 300, ...onUiThread }),
        Animated.timing(contentScale, { toValue: 1, duration: 200, ...onUiThread }),
        Animated.timing(contentOpacity, { toValue: 1, duration: 200, ...onUiThread }),
        Animated.timing(textTranslateY, {
          toValue: 0,
          duration: 220,
          delay: 100,
          easing: Easing.out(Easing.cubic),
          ...onUiThread,
        }),
        Animated.timing(textOpacity, { toValue: 1, duration: 200, delay: 100, ...onUiThread }),
      ]).start();
    }
    const autoDismissal = timers.setTimeout(dismiss, autoDismissDelay);
    // Runs when `visible` turns off, on unmount and before the effect starts over for a changed
    // dependency.
    return () => {
      timers.clearTimeout(autoDismissal);
      // What is left of this dismissal would close the next message.
      timers.clearTimeout(leaving.current);
      leaving.current = null;
    };
  }, [
    visible,
    hapticFeedback,
    autoDismissDelay,
    reducedMotion,
    dismiss,
    backdropOpacity,
    contentScale,
    contentOpacity,
    textTranslateY,
    textOpacity,
  ]);

  return {
    dismiss,
    backdrop: { opacity: backdropOpacity },
    emblem: { opacity: contentOpacity, transform: [{ scale: contentScale }] },
    texts: { opacity: textOpacity, transform: [{ translateY: textTranslateY }] },
  };
}

export default SuccessOverlay;

const styles = StyleSheet.create({
  window: { flex: 1, alignItems: 'center', justifyContent: 'center', padding: 28 },
  backdrop: { ...StyleSheet.absoluteFill, backgroundColor: INK_SURFACES.pageBg },
  emblem: { width: 96, height: 96, alignItems: 'center', justifyContent: 'center' },
  texts: { alignItems: 'center', marginTop: 24 },
  title: {
    fontFamily: FONTS.extrabold,
    fontWeight: '800',
    fontSize: 28,
    lineHeight: 36,
    color: INK_SURFACES.text,
    textAlign: 'center',
  },
  subtitle: { ...type.body, color: colors.slate[300], textAlign: 'center', marginTop: 8 },
  hint: { ...type.small, color: colors.slate[500], textAlign: 'center', marginTop: 24 },
});
