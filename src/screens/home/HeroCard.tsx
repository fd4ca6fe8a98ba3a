/*
 * Draws today's attendance as one pressable card: a title with a badge, a large figure, a fill
 * bar, a caption and up to two notes. The texts and numbers come ready in the hero state; nothing
 * is computed here but the look. The phase picks a tone, and the tone decides whether shadow,
 * glow, border, title and badge turn green. A press opens the attendance tab, except in the
 * unreadable phase, where it asks the parent to read the history again.
 */
import { memo } from 'react';
import { StyleSheet, View } from 'react-native';
import { haptics } from '#platform/haptics';
import { AnimatedCounter } from '@/components/AnimatedCounter';
import { look } from '@/components/hours/look';
import { decorative, Icon } from '@/components/Icon';
import { InkGlow } from '@/components/InkGlow';
import { openScreen } from '@/components/openScreen';
import { layout, type } from '@/components/pageStyles';
import { PulsingDot } from '@/components/pontaj/PulsingDot';
import { ScalePressable } from '@/components/pontaj/ScalePressable';
import { FontScaleText } from '@/components/text';
import { useReducedMotion } from '@/hooks/useReducedMotion';
import { useMobileCopy } from '@/i18n';
import { GN_ACCENTS, INK_SURFACES, RADII, TONES, withOpacity } from '@/theme/ink';
import { shadow } from '@/theme/shadow';
import { formatHoursMinutes } from '@/utils/gamificationUtils';
import { HeroFillBar } from './heroPieces';
import type { HeroState } from './heroState';

const GREEN = TONES.green.base;

/**
 * The record is keyed by the phase type, so a phase added to HeroState does not compile until it
 * has a tone here.
 */
const TONE_OF: Readonly<Record<HeroState['phase'], string>> = {
  reading: INK_SURFACES.text,
  unreadable: INK_SURFACES.text,
  unknown_departure: INK_SURFACES.text,
  on_shift: GREEN,
  ended: GREEN,
  free: INK_SURFACES.textMuted,
};

/**
 * It stands outside the component, so the card hands on the same function at each render.
 */
function openAttendance(): void {
  haptics.impact('medium');
  openScreen('/(tabs)/pontaj');
}

/**
 * The fields of HeroState arrive as separate props, not as one object. The memo therefore compares
 * them one by one, and a new hero object with equal fields draws nothing again, as long as
 * onReadAgain also keeps its identity.
 */
interface HeroCardProps extends HeroState {
  isFocused: boolean;
  onReadAgain(): void;
}

/** Today in one look: on shift or not, and for how long. */
export const HeroCard = memo(({ isFocused, onReadAgain, ...hero }: HeroCardProps) => {
  const { copy } = useMobileCopy();
  const reducedMotion = useReducedMotion();
  const tone = TONE_OF[hero.phase];
  // Green is decided by the colour, not by the phase: on_shift and ended share GREEN, so both get
  // the stronger shadow (0.14) and glow (0.26). A free day has the muted tone and gets 0.05 and
  // 0.12. Any phase given GREEN in TONE_OF takes on the whole green look.
  const isGreen = tone === GREEN;
  // Both ways of showing the figure share this style. Hours of null show hero.value as plain text
  // that shrinks to fit one line; a number, zero included, goes to the counter and is formatted as
  // hours and minutes.
  const figure = [look.largeFigure, styles.value];
  // It steers the spoken hint and the press together, so the two must change together. The arrow
  // in onPress keeps the press event from reaching onReadAgain as an argument.
  const isUnreadable = hero.phase === 'unreadable';
  return (
    <ScalePressable
      accessibilityRole="button"
      accessibilityHint={copy(
        isUnreadable ? 'Apasă dublu pentru a reîncerca citirea' : 'Apasă dublu pentru a deschide pontajul',
      )}
      accessibilityLabel={hero.label}
      onPress={isUnreadable ? () => onReadAgain() : openAttendance}
      style={[styles.lift, shadow(tone, 8, isGreen ? 0.14 : 0.05, 24, 6)]}
      testID="home-hero"
    >
      <View style={[look.card, styles.card, isGreen && styles.greenCard]}>
        <InkGlow
          color={isGreen ? GREEN : GN_ACCENTS.steel}
          intensity={isGreen ? 0.26 : 0.12}
          cx={0.92}
          radius={1.05}
          aspect={1.3}
        />
        <View style={layout.row}>
          <FontScaleText
            numberOfLines={1}
            style={[look.kicker, layout.grow, styles.title, isGreen && { color: GREEN }]}
          >
            {hero.title}
          </FontScaleText>
          <View {...decorative} style={[styles.badge, isGreen && styles.greenBadge]}>
            {hero.isCheckedIn ? (
              <PulsingDot
                accessibilityLabel={copy(isFocused ? 'Status activ' : 'Status inactiv')}
                active={isFocused}
                growsTo={1.3}
                reducedMotion={reducedMotion}
                style={[styles.live, { backgroundColor: tone }]}
              />
            ) : (
              <Icon name={hero.phase === 'ended' ? 'checkmark-done' : 'time-outline'} size={18} color={tone} />
            )}
          </View>
        </View>
        {hero.hours === null ? (
          <FontScaleText adjustsFontSizeToFit numberOfLines={1} style={figure}>
            {hero.value}
          </FontScaleText>
        ) : (
          <AnimatedCounter duration={900} formatValue={formatHoursMinutes} style={figure} value={hero.hours} />
        )}
        <View style={styles.fillZone}>
          <HeroFillBar color={tone} progress={hero.progress} reducedMotion={reducedMotion} />
          <View style={layout.row}>
            <FontScaleText numberOfLines={1} style={[type.small, layout.grow]}>
              {hero.caption}
            </FontScaleText>
            {hero.programme && <FontScaleText style={look.label}>{hero.programme}</FontScaleText>}
          </View>
          {[hero.overtime, hero.review].map(
            (note) =>
              note && (
                <View key={note} style={look.tightRow}>
                  <View style={styles.noteDot} />
                  <FontScaleText style={[look.label, { color: TONES.amber.base }]}>{note}</FontScaleText>
                </View>
              ),
          )}
        </View>
      </View>
    </ScalePressable>
  );
});

/**
 * The round shapes rely on a radius of half the side: 36 and 18, 14 and 7, 6 and 3. Change one and
 * the other must follow. The lift and the card share RADII.hero, so that the shadowed surface does
 * not show past the card's corners.
 */
const styles = StyleSheet.create({
  lift: { borderRadius: RADII.hero, backgroundColor: INK_SURFACES.surface },
  card: { gap: 2, paddingHorizontal: 20, paddingTop: 14, paddingBottom: 18, borderRadius: RADII.hero },
  greenCard: { borderColor: withOpacity(GREEN, 0.35) },
  title: { letterSpacing: 0.5, color: INK_SURFACES.text },
  badge: {
    width: 36,
    height: 36,
    marginRight: -6,
    borderRadius: 18,
    alignItems: 'center',
    justifyContent: 'center',
    backgroundColor: INK_SURFACES.surfaceRaised,
  },
  greenBadge: { backgroundColor: withOpacity(GREEN, 0.2) },
  live: { width: 14, height: 14, borderRadius: 7 },
  value: { fontSize: 56, lineHeight: 66, letterSpacing: -2 },
  fillZone: { gap: 10, marginTop: 12 },
  noteDot: { width: 6, height: 6, borderRadius: 3, backgroundColor: TONES.amber.base },
});
