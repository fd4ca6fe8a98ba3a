/*
 * Shows an earned achievement in a modal above the screen, with a haptic signal and a staged
 * entry. Opening starts the motion and a timer; the timer, a tap and a close request from the
 * system all end in the same dismiss function. That function plays the exit first and then tells
 * the parent, which has to set `visible` to false. With reduced motion both the entry and the exit
 * are skipped.
 */
import { useCallback, useEffect } from 'react';
import { Animated, Modal, StyleSheet, View } from 'react-native';
import { haptics } from '#platform/haptics';
import { useLatest } from '@/hooks/useLatest';
import { useReducedMotion } from '@/hooks/useReducedMotion';
import { colors } from '@/theme';
import { GN_ACCENTS, INK_SURFACES, TONES, withOpacity } from '@/theme/ink';
import { timers } from '@/utils/time';
import { Icon } from '../../Icon';
import { Pressable } from '../../Pressable';
import { layout, type } from '../../pageStyles';
import { CopyText, FontScaleText } from '../../text';
import { disc, shapes } from './shapes';
import { LEAVING_MS, usePopupMotion } from './usePopupMotion';

/**
 * Translates the names used in achievements into those the Icon component takes.
 */
const ICONS = {
  trophy: 'trophy',
  star: 'star',
  clock: 'time',
  flame: 'flame',
  target: 'locate',
  award: 'ribbon',
} as const;

/**
 * `circle` fills the disc behind the icon, `color` the label and its pill. The pill appends "15"
 * to `color` as two hex digits of opacity, 21 of 255 or about 8%, so these colours have to be
 * written with six hex digits.
 */
const RARITIES = {
  common: { label: 'Comun', circle: INK_SURFACES.textMuted, color: colors.slate[600] },
  rare: { label: 'Rar', circle: TONES.blue.base, color: colors.blue[600] },
  epic: { label: 'Epic', circle: TONES.blue.base, color: colors.purple[600] },
  legendary: { label: 'Legendar', circle: TONES.amber.base, color: colors.amber[600] },
} as const;

export type AchievementRarity = keyof typeof RARITIES;

export interface PopupAchievement {
  icon: keyof typeof ICONS;
  rarity: AchievementRarity;
  title: string;
  description: string;
  xpReward: number;
}

interface AchievementPopupProps {
  visible: boolean;
  /**
   * With null nothing is drawn and no timer starts, even when `visible` is true.
   */
  achievement: PopupAchievement | null;
  /** The popup does not hide itself. */
  onDismiss(): void;
  /**
   * Milliseconds, counted from the start of the entry and not from its end.
   */
  autoDismissDelay?: number;
}

export function AchievementPopup({ visible, achievement, onDismiss, autoDismissDelay = 4000 }: AchievementPopupProps) {
  const reducedMotion = useReducedMotion();
  const motion = usePopupMotion();
  // Read only at the moment of the call, so a parent that passes a new function on each render
  // does not change `dismiss`. Otherwise the effect below would run again, with another haptic
  // signal and a fresh timer.
  const latestOnDismiss = useLatest(onDismiss);
  const dismiss = useCallback(() => {
    if (reducedMotion) return latestOnDismiss.current();
    motion.leave();
    // The modal has to stay mounted while the exit plays, so the parent hears of it only after
    // that time.
    timers.setTimeout(() => latestOnDismiss.current(), LEAVING_MS);
  }, [reducedMotion, motion, latestOnDismiss]);

  // Runs when the popup opens and again when another achievement arrives while it is open, which
  // then gets its own signal, entry and full delay.
  useEffect(() => {
    if (!visible || !achievement) return;
    haptics.notification('success');
    if (reducedMotion) motion.showAtOnce();
    else motion.enter();
    const timer = timers.setTimeout(dismiss, autoDismissDelay);
    // Cancels the timer when the popup is hidden, unmounted or given another achievement, so an
    // old timer cannot close the next one.
    return () => timers.clearTimeout(timer);
  }, [visible, achievement, reducedMotion, autoDismissDelay, motion, dismiss]);

  // Has to stay below the hooks, which React needs to run in the same order on every render.
  if (!achievement) return null;
  // The type rules out an unknown rarity, but data at run time may still hold one; it is drawn as
  // common, and an unknown icon as the trophy.
  const rarity = RARITIES[achievement.rarity] ?? RARITIES.common;
  // The offset stands before the scale, so the distance travelled is not itself scaled.
  const card = { opacity: motion.card, transform: [{ translateY: motion.cardOffset }, { scale: motion.cardScale }] };
  // The modal's own animation is off because the animated values do that work. The pressable
  // encloses backdrop and card alike, so a tap anywhere dismisses, and `onRequestClose` does the
  // same for the Android back button.
  return (
    <Modal statusBarTranslucent transparent animationType="none" onRequestClose={dismiss} visible={visible}>
      <Pressable accessibilityRole="button" onPress={dismiss} style={layout.centre}>
        <Animated.View style={[styles.backdrop, { opacity: motion.backdrop }]} />
        <Animated.View style={[layout.card, styles.stack, styles.card, card]}>
          <Animated.View style={[disc(72, rarity.circle), { transform: [{ scale: motion.icon }] }]}>
            <Icon name={ICONS[achievement.icon] ?? ICONS.trophy} size={32} color={INK_SURFACES.text} />
          </Animated.View>
          <Animated.View style={[styles.stack, { opacity: motion.texts }]}>
            <View style={[shapes.pill, { backgroundColor: `${rarity.color}15` }]}>
              <FontScaleText style={[type.kicker, styles.rarity, { color: rarity.color }]}>
                {rarity.label}
              </FontScaleText>
            </View>
            <FontScaleText style={[type.heading, type.centred]}>{achievement.title}</FontScaleText>
            <FontScaleText style={[type.small, type.centred]}>{achievement.description}</FontScaleText>
          </Animated.View>
          <Animated.View
            style={[shapes.row, { opacity: motion.reward, transform: [{ translateY: motion.rewardOffset }] }]}
          >
            <FontScaleText style={[type.title, styles.amber]}>{`+${achievement.xpReward}`}</FontScaleText>
            <FontScaleText style={[type.strong, styles.amber]}>XP</FontScaleText>
          </Animated.View>
          <CopyText style={type.small}>Apasă pentru a continua</CopyText>
        </Animated.View>
      </Pressable>
    </Modal>
  );
}

/**
 * The card is 300 wide but never more than 88% of its parent: in one 320 wide it gets about 282.
 */
const styles = StyleSheet.create({
  backdrop: { ...StyleSheet.absoluteFill, backgroundColor: withOpacity(GN_ACCENTS.ink, 0.75) },
  stack: { alignItems: 'center', gap: 12 },
  card: { width: 300, maxWidth: '88%', padding: 24 },
  rarity: { letterSpacing: 1, textTransform: 'uppercase' },
  amber: { color: TONES.amber.base },
});
