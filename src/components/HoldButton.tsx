import { useEffect, useRef } from 'react';
import { ActivityIndicator, Animated, type GestureResponderEvent, StyleSheet, View } from 'react-native';
import { useIsScreenFocused } from '@/hooks/useIsScreenFocused';
import { useMobileCopy } from '@/i18n';
import { COLORS } from '@/theme';
import { FONTS } from '@/theme/fonts';
import { INK_SURFACES, TONES, withOpacity } from '@/theme/ink';
import { Icon } from './Icon';
import { onUiThread, useAnimatedValue } from './motion';
import { Pressable } from './Pressable';
import { FontScaleText } from './text';
import { useHold } from './useHold';

const colors = { default: COLORS.orange, danger: TONES.red.base, success: TONES.green.base } as const;

/** How far a finger may stray beyond the edge, as with every other button. */
const STRAY = 20;

interface HoldButtonProps {
  /** Called once, when the button was held for the whole duration. */
  onComplete: () => void;
  /** Comes looked up already. */
  label: string;
  color?: string;
  /** Milliseconds. */
  duration?: number;
  isLoading?: boolean;
  disabled?: boolean;
  /** Allows the glow while the button waits; the fill that answers a finger always moves. */
  motionEnabled?: boolean;
  variant?: keyof typeof colors;
  testID?: string;
}

/** By a screen reader, a switch or a key, which cannot rest on a button. A browser counts the clicks of a finger. */
const isWithoutFinger = ({ nativeEvent }: GestureResponderEvent) =>
  !('touches' in nativeEvent) && !(nativeEvent as UIEvent).detail;

/**
 * For a step that must not happen by accident: the finger has to stay on the button while it fills. Whoever cannot do that
 * presses once, so what follows has to ask first.
 */
export function HoldButton({
  onComplete,
  label,
  variant = 'default',
  color = colors[variant],
  duration = 1500,
  isLoading = false,
  disabled = false,
  motionEnabled = true,
  testID,
}: HoldButtonProps) {
  const { copy } = useMobileCopy();
  const isScreenFocused = useIsScreenFocused();
  const isBlocked = disabled || isLoading;
  const { isHolding, press, release, fill, scale } = useHold({
    duration,
    isAllowed: !isBlocked && isScreenFocused,
    onComplete,
  });
  const size = useRef({ width: Number.POSITIVE_INFINITY, height: Number.POSITIVE_INFINITY });

  // A browser keeps telling the button about a finger that has left it.
  const releaseOutside = ({ nativeEvent: { locationX: x, locationY: y } }: GestureResponderEvent) => {
    const { width, height } = size.current;
    if (x < -STRAY || y < -STRAY || x > width + STRAY || y > height + STRAY) release();
  };

  return (
    <Animated.View style={{ transform: [{ scale }] }}>
      <Pressable
        accessibilityRole="button"
        aria-busy={isLoading}
        accessibilityHint={copy('Apasă dublu, apoi confirmă')}
        disabled={isBlocked}
        onBlur={release}
        onLayout={({ nativeEvent }) => {
          size.current = nativeEvent.layout;
        }}
        // Without it, a browser opens a menu under a finger that rests, and takes the touch away.
        onLongPress={() => undefined}
        onPress={(event) => isWithoutFinger(event) && onComplete()}
        onPressIn={(event) => !isWithoutFinger(event) && press()}
        onPressMove={releaseOutside}
        onPressOut={release}
        // The toolkit holds that back after a short press, for as long as the phone's clock was set back meanwhile.
        onTouchEnd={release}
        onTouchCancel={release}
        style={[styles.button, disabled && styles.disabled]}
        testID={testID}
      >
        <Animated.View
          style={[
            styles.fill,
            {
              // The label is read over the fill as well as beside it.
              backgroundColor: withOpacity(color, 0.4),
              width: fill.interpolate({ inputRange: [0, 1], outputRange: ['0%', '100%'] }),
            },
          ]}
        />
        {motionEnabled && !isHolding && !isBlocked && <Glow color={color} />}
        <View style={styles.content}>
          {isLoading ? (
            <ActivityIndicator size="small" color={INK_SURFACES.text} />
          ) : (
            <>
              <Icon name="stop-circle-outline" size={20} color={INK_SURFACES.text} />
              <FontScaleText style={styles.label}>{isHolding ? copy('CONTINUĂ SĂ ȚII...') : label}</FontScaleText>
            </>
          )}
        </View>
      </Pressable>
    </Animated.View>
  );
}

function Glow({ color }: { color: string }) {
  const opacity = useAnimatedValue(0.5);
  useEffect(() => {
    const pulse = Animated.loop(
      Animated.sequence([
        Animated.timing(opacity, { toValue: 0.8, duration: 1000, ...onUiThread }),
        Animated.timing(opacity, { toValue: 0.5, duration: 1000, ...onUiThread }),
      ]),
    );
    pulse.start();
    return () => pulse.stop();
  }, [opacity]);
  return <Animated.View style={[styles.glow, { borderColor: color, opacity }]} />;
}

export default HoldButton;

const styles = StyleSheet.create({
  button: {
    width: '100%',
    minHeight: 56,
    justifyContent: 'center',
    borderRadius: 28,
    backgroundColor: INK_SURFACES.surfaceRaised,
    overflow: 'hidden',
    userSelect: 'none',
  },
  disabled: { opacity: 0.5 },
  fill: { position: 'absolute', top: 0, bottom: 0, left: 0, borderRadius: 28, pointerEvents: 'none' },
  glow: { ...StyleSheet.absoluteFill, borderWidth: 2, borderRadius: 28, pointerEvents: 'none' },
  content: {
    flexDirection: 'row',
    alignItems: 'center',
    justifyContent: 'center',
    gap: 12,
    paddingHorizontal: 20,
    paddingVertical: 8,
    pointerEvents: 'none',
  },
  label: {
    flexShrink: 1,
    fontFamily: FONTS.black,
    fontWeight: '900',
    fontSize: 13,
    letterSpacing: 1.5,
    color: INK_SURFACES.text,
    textAlign: 'center',
  },
});
