/*
 * Draws the top of the profile page: who the worker is, with their level, and the month's hours
 * and days. Both parts are fed from the same totals and fetch nothing themselves. The two figures
 * stand side by side or stacked, depending on the width available and the phone's font scale; that
 * width is estimated from the window at first and measured after layout.
 */
import { useState } from 'react';
import { StyleSheet, useWindowDimensions, View } from 'react-native';
import { Icon } from '@/components/Icon';
import { InitialsAvatar } from '@/components/list';
import { layout, type } from '@/components/pageStyles';
import { CopyText, FontScaleText } from '@/components/text';
import { useMobileCopy } from '@/i18n';
import { INK_SURFACES, RADII, TONES } from '@/theme/ink';
import { type MonthTotals, mustStackTotals, UNKNOWN } from './profileRules';

/**
 * Used by the profile page as its side padding and by the width estimate below. The two must
 * agree, or the first frame may pick the wrong arrangement.
 */
export const PAGE_PADDING = 18;

/**
 * Without a level the badge tells two cases apart: UNKNOWN while the totals load, and 'Nivel
 * indisponibil' once loading has ended. The avatar then gets no ring progress, and the points line
 * is left out. With level 3 and 120 of 200 points that line reads 'NIVEL 3 · 120 / 200 XP', with
 * its first word translated.
 */
export function Identity({ name, totals: { level, isLoading } }: { name: string; totals: MonthTotals }) {
  const { copy } = useMobileCopy();
  return (
    <View style={[layout.row, styles.identity]}>
      <InitialsAvatar name={name} size={78} ringProgress={level?.progress} />
      <View style={[layout.grow, styles.names]}>
        {/* Beside the picture, a long surname would break if it grew more. */}
        <FontScaleText accessibilityRole="header" maxFontSizeMultiplier={1.2} style={styles.large}>
          {name}
        </FontScaleText>
        <View style={styles.badge}>
          {level && <Icon name="star" size={13} color={TONES.amber.onTint} />}
          <CopyText style={[type.kicker, styles.badgeText]}>
            {level?.title ?? (isLoading ? UNKNOWN : 'Nivel indisponibil')}
          </CopyText>
        </View>
        {level && (
          <FontScaleText style={type.small}>
            {`${copy('NIVEL')} ${level.level} · ${level.xp} / ${level.nextLevelXp} XP`}
          </FontScaleText>
        )}
      </View>
    </View>
  );
}

export function MonthSummary({ totals }: { totals: MonthTotals }) {
  const { copy } = useMobileCopy();
  const { width, fontScale } = useWindowDimensions();
  // Null until the strip reports a usable width.
  const [measured, setMeasured] = useState<number | null>(null);
  // A window 390 wide gives a first estimate of 390 - 2 × 18 = 354. Once a measurement exists it
  // wins, which matters wherever the strip is not as wide as the window less its padding.
  const isStacked = mustStackTotals(measured ?? width - 2 * PAGE_PADDING, fontScale);
  // A zero or non-finite width from onLayout is ignored, as it would displace a usable estimate.
  // Repeating the same width sets equal state and so settles. The notice and the incomplete-data
  // warning are independent, and both can show at once.
  return (
    <>
      <View
        onLayout={({ nativeEvent: { layout: strip } }) =>
          Number.isFinite(strip.width) && strip.width > 0 && setMeasured(strip.width)
        }
        style={[layout.card, styles.strip, !isStacked && styles.sideBySide]}
      >
        <Stat label={copy('Ore înregistrate luna aceasta')} value={totals.hours} isStacked={isStacked} />
        <View style={styles.divider} />
        <Stat label={copy('Zile lucrate luna aceasta')} value={totals.days} isStacked={isStacked} />
      </View>
      <CopyText style={type.small}>
        Aici vezi orele înregistrate pe server. În Orele mele vezi și orele de pe telefon și ce este aprobat pentru
        plată.
      </CopyText>
      {!!totals.notice && (
        <CopyText accessibilityLiveRegion="polite" style={type.warning}>
          {totals.notice}
        </CopyText>
      )}
      {totals.isPartial && <CopyText style={type.warning}>Datele lunii sunt incomplete</CopyText>}
    </>
  );
}

/**
 * The label comes in already translated. Grouping makes a screen reader say it as one phrase,
 * label first, although the figure is drawn above it. The stat grows to share the row only when
 * side by side; in a stack, growing would act on height.
 */
function Stat({ label, value, isStacked }: { label: string; value: string; isStacked: boolean }) {
  return (
    <View accessible accessibilityLabel={`${label}: ${value}`} style={[styles.stat, !isStacked && layout.grow]}>
      <FontScaleText style={[styles.large, styles.figures]}>{value}</FontScaleText>
      <FontScaleText style={[type.small, type.centred]}>{label}</FontScaleText>
    </View>
  );
}

/**
 * The divider has only minimum sizes, so the one style can serve as an upright line in a row and a
 * flat line in a stack. Tabular figures keep digits equally wide when the values change.
 */
const styles = StyleSheet.create({
  identity: { gap: 16 },
  names: { alignItems: 'flex-start', gap: 4 },
  large: { ...type.title, fontSize: 24, lineHeight: 30, maxWidth: '100%' },
  badge: {
    flexDirection: 'row',
    alignItems: 'center',
    gap: 5,
    maxWidth: '100%',
    paddingHorizontal: 10,
    paddingVertical: 3,
    borderRadius: RADII.pill,
    backgroundColor: TONES.amber.tint,
  },
  badgeText: { flexShrink: 1, color: TONES.amber.onTint },
  strip: { padding: 0, overflow: 'hidden' },
  sideBySide: { flexDirection: 'row' },
  divider: { minWidth: 1, minHeight: 1, backgroundColor: INK_SURFACES.surfaceHair },
  stat: { alignItems: 'center', gap: 2, paddingHorizontal: 12, paddingVertical: 16 },
  figures: { fontVariant: ['tabular-nums'] },
});
