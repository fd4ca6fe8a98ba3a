/*
 * Shows a level as a coloured disc with an icon, or as a small pill of text. Both take their
 * colour from the level's tier through one lookup that has a fallback. The disc can carry a
 * pulsing glow, which is a component of its own and so animates only while it is mounted.
 */
import { useEffect } from 'react';
import { Animated, type StyleProp, StyleSheet, View, type ViewStyle } from 'react-native';
import { useReducedMotion } from '@/hooks/useReducedMotion';
import { useMobileCopy } from '@/i18n';
import { INK_SURFACES } from '@/theme/ink';
import { Icon } from '../../Icon';
import { swing, useAnimatedValue } from '../../motion';
import { type } from '../../pageStyles';
import { FontScaleText } from '../../text';
import { disc, shapes } from './shapes';
import { findLevelTier, LEVEL_TIERS } from './tiers';

/**
 * The badge and icon entries are widths, the title and level entries font sizes.
 */
const SIZES = {
  small: { badge: 36, icon: 16, title: 10, level: 12 },
  medium: { badge: 56, icon: 24, title: 12, level: 16 },
  large: { badge: 80, icon: 32, title: 14, level: 24 },
} as const;
/**
 * The first level that glows: 29 does not, 30 does.
 */
const GLOWING_LEVEL = 30;

/**
 * Levels outside the tiers take the first one, so 150 gets the same look as 1.
 */
const tierOf = (level: number) => findLevelTier(level) ?? LEVEL_TIERS[0];

interface LevelBadgeProps {
  level: number;
  title?: string;
  size?: keyof typeof SIZES;
  /**
   * Only permits the glow; the level and the motion setting must allow it too.
   */
  showGlow?: boolean;
  style?: StyleProp<ViewStyle>;
}

export function LevelBadge({ level, title, size = 'medium', showGlow = true, style }: LevelBadgeProps) {
  const reducedMotion = useReducedMotion();
  const tier = tierOf(level);
  const sizes = SIZES[size];
  // The inner view holds just the glow and the disc, so the glow is centred on the disc and not on
  // the whole column with its texts. At medium size it is 76 wide behind a disc of 56.
  return (
    <View style={[shapes.centre, style]}>
      <View style={shapes.centre}>
        {showGlow && level >= GLOWING_LEVEL && !reducedMotion && <Glow shape={disc(sizes.badge + 20, tier.color)} />}
        <View style={disc(sizes.badge, tier.color)}>
          <Icon name={tier.icon} size={sizes.icon} color={INK_SURFACES.text} />
        </View>
      </View>
      {size !== 'small' && (
        <>
          <FontScaleText style={[type.heading, styles.level, { fontSize: sizes.level }]}>{level}</FontScaleText>
          <FontScaleText style={[type.small, { fontSize: sizes.title }]}>{title || tier.name}</FontScaleText>
        </>
      )}
    </View>
  );
}

function Glow({ shape }: { shape: ViewStyle }) {
  const opacity = useAnimatedValue(0.5);
  const scale = useAnimatedValue(1);
  useEffect(() => {
    // Shared by both swings, so that brightness and size keep the same time.
    const leg = { duration: 1000 };
    const glowing = Animated.parallel([swing(opacity, [0.8, 0.4], leg), swing(scale, [1.1, 1], leg)]);
    glowing.start();
    return () => glowing.stop();
  }, [opacity, scale]);
  return <Animated.View style={[shape, shapes.behind, { opacity, transform: [{ scale }] }]} testID="level-glow" />;
}

export function LevelIndicator({ level }: { level: number }) {
  const { copy } = useMobileCopy();
  // The pill appends alpha digits to this colour, so tiers need colours in the #rrggbb form.
  const { color } = tierOf(level);
  return (
    <View style={[shapes.pill, { backgroundColor: `${color}20` }]}>
      <FontScaleText style={[type.kicker, { color }]}>{`${copy('Nv.')}${level}`}</FontScaleText>
    </View>
  );
}

const styles = StyleSheet.create({ level: { marginTop: 12 } });
