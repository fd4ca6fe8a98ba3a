/*
 * Shows the worker's status over the map as a rounded pill with an icon, a title and an optional
 * second line. The kind picks colours and icon from one table and also decides whether the pill
 * pulses. Two animations run side by side: a short entrance on the scale for each new kind, and a
 * slow pulse on the opacity.
 */
import { useEffect } from 'react';
import { Animated, Easing, StyleSheet, View } from 'react-native';
import { useLiquidMotion } from '@/hooks/liquidMotion';
import { GN_ACCENTS, INK_SURFACES, TONES, withOpacity } from '@/theme/ink';
import { Icon, type IconName } from '../../Icon';
import { between, move, useAnimatedValue, usePulse } from '../../motion';
import { layout, type } from '../../pageStyles';
import { FontScaleText } from '../../text';
import type { SiteMapStatus } from '../mapStatus';

const RAISED = INK_SURFACES.surfaceRaised;

/**
 * Kinds without pulses hold still. Arriving and leaving, the two transitions, have a tinted
 * surface as well; the others share the raised one.
 */
const LOOKS: Record<SiteMapStatus['kind'], { surface: string; accent: string; icon: IconName; pulses?: true }> = {
  arriving: { surface: TONES.blue.tint, accent: TONES.blue.base, icon: 'enter-outline', pulses: true },
  leaving: { surface: TONES.amber.tint, accent: TONES.amber.base, icon: 'exit-outline', pulses: true },
  inside: { surface: RAISED, accent: GN_ACCENTS.lime, icon: 'checkmark' },
  verifying: { surface: RAISED, accent: GN_ACCENTS.steel, icon: 'locate-outline' },
  outside: { surface: RAISED, accent: INK_SURFACES.textMuted, icon: 'navigate-outline' },
};

export function StatusPill({
  status: { kind, title, sublabel },
  isMoving,
}: {
  /**
   * Title and sublabel are shown as they come, without a lookup; an empty sublabel takes no line.
   */
  status: SiteMapStatus;
  isMoving: boolean;
}) {
  // Both the motion setting and the caller must agree; either one stops entrance and pulse
  // together.
  const moves = useLiquidMotion().motionEnabled && isMoving;
  const scale = useAnimatedValue(1);
  const { surface, accent, icon, pulses } = LOOKS[kind];
  // At its faintest the pill keeps 88 % opacity, so the text stays readable through the pulse.
  const opacity = between(usePulse(moves && pulses === true, 1200), 1, 0.88);

  // biome-ignore lint/correctness/useExhaustiveDependencies: each new kind makes its entrance
  useEffect(() => {
    // Without motion the scale is left at 1, its starting value.
    if (!moves) return;
    // Set at once, so the 240 ms entrance grows from 98 % to full size.
    scale.setValue(0.98);
    const entrance = move(scale, 1, { duration: 240, easing: Easing.out(Easing.cubic) });
    entrance.start();
    // Runs before the next entrance and on unmount. Without the reset, switching motion off
    // halfway would leave the pill slightly too small.
    return () => {
      entrance.stop();
      scale.setValue(1);
    };
  }, [kind, moves, scale]);

  return (
    <Animated.View
      style={[layout.row, styles.pill, { backgroundColor: surface, opacity, transform: [{ scale }] }]}
      testID="map-status"
    >
      <View style={[styles.well, { backgroundColor: withOpacity(accent, 0.14) }]}>
        <Icon name={icon} size={20} color={accent} />
      </View>
      <View style={styles.texts}>
        {/* More lines would reach up to the accuracy. */}
        <FontScaleText
          ellipsizeMode="tail"
          maxFontSizeMultiplier={1.4}
          numberOfLines={3}
          style={[type.strong, styles.title]}
        >
          {title}
        </FontScaleText>
        {!!sublabel && (
          <FontScaleText maxFontSizeMultiplier={1.4} numberOfLines={2} style={[type.small, styles.figures]}>
            {sublabel}
          </FontScaleText>
        )}
      </View>
    </Animated.View>
  );
}

const styles = StyleSheet.create({
  pill: {
    paddingVertical: 10,
    paddingLeft: 10,
    paddingRight: 16,
    borderRadius: 22,
    borderWidth: 1,
    borderColor: INK_SURFACES.surfaceHair,
    maxWidth: '100%',
  },
  well: { width: 38, height: 38, borderRadius: 19, alignItems: 'center', justifyContent: 'center' },
  texts: { flexShrink: 1 },
  title: { fontSize: 15, lineHeight: 20 },
  figures: { fontVariant: ['tabular-nums'] },
});
