/*
 * Shows a worker's day on one card: the figure inside a ring of progress, the hours against the
 * goal, badges for level and streak, and a title. The card works out the progress once and gives
 * it both to the ring and to the entrance hook. That hook returns four animated values, which the
 * card binds to itself, the figure and the row of badges.
 */
import { useEffect } from 'react';
import { Animated, StyleSheet, View } from 'react-native';
import { useReducedMotion } from '@/hooks/useReducedMotion';
import { COLORS } from '@/theme';
import { INK_SURFACES } from '@/theme/ink';
import { Icon, type IconName } from '../../Icon';
import { move, useAnimatedValue } from '../../motion';
import { layout, type } from '../../pageStyles';
import { FontScaleText } from '../../text';
import { ActivityRing } from './ActivityRing';
import { Character, type CharacterState } from './Character';
import { shapes } from './shapes';
import { findLevelTier, MILESTONE_DAYS } from './tiers';

interface HeroProfileCardProps {
  level: number;
  streak: number;
  hoursToday: number;
  goalHours: number;
  characterState?: CharacterState;
  rankTitle?: string;
  onCharacterPress?(): void;
  /**
   * Milliseconds before the card starts to appear. The figure follows 100 ms later and the badges
   * 300 ms later, so with the default of 100 they start at 100, 200 and 400.
   */
  delay?: number;
  /** None of these three is shown. */
  userName?: string;
  xp?: number;
  xpToNextLevel?: number;
}

export function HeroProfileCard(props: HeroProfileCardProps) {
  const { level, streak, hoursToday, goalHours, characterState, rankTitle, onCharacterPress, delay = 100 } = props;
  // Capped at 1, so 10 hours of 8 fill the ring and no more. With 0 hours and a goal of 0 the
  // division gives NaN, which the last part turns into 0.
  const progress = Math.min(hoursToday / goalHours, 1) || 0;
  const { scale, opacity, character, badges } = useEntrance(delay, progress);
  // The streak badge is left out at 0, and its flame is filled from MILESTONE_DAYS on. A missing
  // rankTitle gives way to the name of the level's tier; a level outside every tier, such as 101,
  // gets the fixed word at the end.
  return (
    <Animated.View style={[layout.card, styles.card, { opacity, transform: [{ scale }] }]}>
      <ActivityRing currentHours={hoursToday} goalHours={goalHours} progress={progress} size={180} strokeWidth={10}>
        <Animated.View style={{ transform: [{ scale: character }] }}>
          <Character onPress={() => onCharacterPress?.()} size={100} state={characterState} />
        </Animated.View>
      </ActivityRing>
      <FontScaleText style={type.heading}>{`${hoursToday.toFixed(1)}h / ${goalHours}h`}</FontScaleText>
      <Animated.View style={[shapes.row, { transform: [{ scale: badges }] }]}>
        <Badge color={COLORS.yellow} icon="star" text={`Niv.${level}`} />
        {streak > 0 && (
          <Badge
            color={COLORS.orange}
            icon={streak >= MILESTONE_DAYS ? 'flame' : 'flame-outline'}
            text={`${streak} zile`}
          />
        )}
      </Animated.View>
      <FontScaleText style={type.muted}>{rankTitle || (findLevelTier(level)?.name ?? 'Profesionist')}</FontScaleText>
    </Animated.View>
  );
}

function Badge({ icon, color, text }: { icon: IconName; color: string; text: string }) {
  return (
    <View style={[shapes.pill, styles.badge]}>
      <Icon name={icon} size={16} color={color} />
      <FontScaleText style={type.strong}>{text}</FontScaleText>
    </View>
  );
}

/**
 * The progress is not read here; it only makes the effect run again. By then the card and the
 * figure have normally reached 1 and do not visibly move, while the badges go to 1.1 and back.
 */
function useEntrance(delay: number, progress: number) {
  const reducedMotion = useReducedMotion();
  const scale = useAnimatedValue(0.95);
  const opacity = useAnimatedValue(0);
  const character = useAnimatedValue(0);
  const badges = useAnimatedValue(0);
  // biome-ignore lint/correctness/useExhaustiveDependencies: the badges bounce again at every step towards the goal
  useEffect(() => {
    // The values start at 0 or 0.95, so without this step the card would stay invisible when
    // motion is reduced.
    if (reducedMotion) {
      for (const value of [scale, opacity, character, badges]) value.setValue(1);
      return;
    }
    const entrance = Animated.parallel([
      move(scale, 1, { delay, damping: 15, stiffness: 150 }),
      move(opacity, 1, { delay, duration: 400 }),
      move(character, 1, { delay: delay + 100, damping: 10, stiffness: 200 }),
      Animated.sequence([
        move(badges, 1.1, { delay: delay + 300, damping: 8, stiffness: 300 }),
        move(badges, 1, { damping: 12, stiffness: 200 }),
      ]),
    ]);
    entrance.start();
    // Stopping keeps the values as they are, so an entrance cut short by new progress goes on from
    // there instead of starting over.
    return () => entrance.stop();
  }, [delay, progress, reducedMotion, scale, opacity, character, badges]);
  return { scale, opacity, character, badges };
}

const styles = StyleSheet.create({
  card: { alignItems: 'center', gap: 14, paddingTop: 28 },
  badge: { backgroundColor: INK_SURFACES.surfaceRaised },
});
