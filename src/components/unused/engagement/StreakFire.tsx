/*
 * Shows a streak of days in three ways: a flame with a count, a pill, and a bar towards the next
 * milestone. All three take their colour from the same thresholds. The flame decides first whether
 * it is lively, and that one answer governs its growth, its icon and its label. The bar contains a
 * small flame.
 */
import { useEffect } from 'react';
import { Animated, type StyleProp, StyleSheet, View, type ViewStyle } from 'react-native';
import { useReducedMotion } from '@/hooks/useReducedMotion';
import { copy, useMobileCopy } from '@/i18n';
import { INK_SURFACES, RADII } from '@/theme/ink';
import { Icon } from '../../Icon';
import { move, useAnimatedValue } from '../../motion';
import { type } from '../../pageStyles';
import { FontScaleText } from '../../text';
import { shapes } from './shapes';
import { getMilestoneColor, MILESTONE_DAYS } from './tiers';

const SIZES = {
  small: { flame: 16, count: 12 },
  medium: { flame: 24, count: 16 },
  large: { flame: 36, count: 24 },
} as const;

/**
 * Tested from the highest threshold down, so 45 stops at the second line. Streaks of 5 to 9 are
 * lively but get no label.
 */
function getMilestoneLabel(days: number): string | null {
  if (days >= 100) return 'Legendar!';
  if (days >= 30) return 'Imbatabil!';
  return days >= 10 ? copy('Pe val!') : null;
}

interface StreakFireProps {
  streak: number;
  showCount?: boolean;
  size?: keyof typeof SIZES;
  animated?: boolean;
  style?: StyleProp<ViewStyle>;
}

export function StreakFire({ streak, showCount = true, size = 'medium', animated = true, style }: StreakFireProps) {
  useMobileCopy();
  // The hook has to stay first: behind a condition that is false it would be skipped, and React
  // needs the same hooks at every render.
  const isLively = !useReducedMotion() && animated && streak >= MILESTONE_DAYS;
  const scale = useAnimatedValue(1);
  // Grows once from 0.98 to 1 on becoming lively. Going from 4 to 5 days plays it; going from 5 to
  // 6 does not, as the streak itself is no dependency. When liveliness ends, the scale is put back
  // to 1 in case the growth was cut short.
  useEffect(() => {
    scale.setValue(isLively ? 0.98 : 1);
    if (!isLively) return;
    const growth = move(scale, 1, { duration: 220 });
    growth.start();
    return () => growth.stop();
  }, [isLively, scale]);

  const color = getMilestoneColor(streak);
  // At 12 days the label shows, but not with animated off or at the small size. It also sits
  // inside the count's block, so hiding the count hides it.
  const label = isLively && size !== 'small' ? getMilestoneLabel(streak) : null;
  return (
    <Animated.View style={[shapes.row, style, { transform: [{ scale }] }]}>
      <Icon name={isLively ? 'flame-outline' : 'flame'} size={SIZES[size].flame} color={color} />
      {showCount && (
        <View>
          <FontScaleText style={[type.strong, { color, fontSize: SIZES[size].count }]}>{streak}</FontScaleText>
          {label && <FontScaleText style={[type.kicker, { color }]}>{label}</FontScaleText>}
        </View>
      )}
    </Animated.View>
  );
}

export function StreakBadge({ streak }: { streak: number }) {
  useMobileCopy();
  // Gets two alpha digits appended for the background, about 8 percent, so it must be in the
  // #rrggbb form.
  const color = getMilestoneColor(streak);
  return (
    <View style={[shapes.pill, { backgroundColor: `${color}15` }]}>
      <Icon name={streak >= MILESTONE_DAYS ? 'flame' : 'flame-outline'} size={14} color={color} />
      <FontScaleText style={[type.kicker, { color }]}>{`${streak}  ${copy('zile')}`}</FontScaleText>
    </View>
  );
}

export function StreakMilestone({ streak, nextMilestone }: { streak: number; nextMilestone: number }) {
  useMobileCopy();
  // Capped so that the fill stays inside its track: 3 of 10 gives 30, and 15 of 10 gives 100
  // instead of 150. Needs a nextMilestone above 0.
  const percent = Math.min((streak / nextMilestone) * 100, 100);
  return (
    <View style={styles.milestone}>
      <View style={[shapes.row, styles.header]}>
        <StreakFire size="small" streak={streak} />
        <FontScaleText style={type.small}>{`${streak}/${nextMilestone} ${copy('zile')}`}</FontScaleText>
      </View>
      <View style={styles.track}>
        <View style={[styles.track, { width: `${percent}%`, backgroundColor: getMilestoneColor(streak) }]} />
      </View>
    </View>
  );
}

const styles = StyleSheet.create({
  milestone: { gap: 8 },
  header: { justifyContent: 'space-between' },
  track: { height: 6, borderRadius: RADII.pill, backgroundColor: INK_SURFACES.surfaceHair },
});
