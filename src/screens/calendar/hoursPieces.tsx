/*
 * Draws the hours of the calendar page: a container for readouts, the single readout with its
 * icon, figure and label, and a help text that folds out. Container and readout ask the same hook
 * whether to stack, so they change between column and wrapping row together. Figures are worded by
 * formatKnownHours, which also takes null for hours that are not known.
 */
import { type ReactNode, useState } from 'react';
import { StyleSheet, useWindowDimensions, View } from 'react-native';
import { look } from '@/components/hours/look';
import { Icon, type IconName } from '@/components/Icon';
import { Pressable } from '@/components/Pressable';
import { layout, type } from '@/components/pageStyles';
import { CopyText, FontScaleText } from '@/components/text';
import { useIsNarrow } from '@/hooks/useIsNarrow';
import { useMobileCopy } from '@/i18n';
import { formatKnownHours } from '@/services/hours/entryWording';
import { GN_ACCENTS, INK_SURFACES } from '@/theme/ink';

/** What "10h 36m" takes on one line. */
const NARROWEST_READOUT = 100;

/**
 * Shared by Readouts and HoursReadout on purpose: with separate thresholds, a cell could get its
 * row width and growth inside a column.
 */
export const useIsStacked = () => useIsNarrow(32);

export function Readouts({ children }: { children: ReactNode }) {
  return <View style={[styles.readouts, !useIsStacked() && styles.sideBySide]}>{children}</View>;
}

interface HoursReadoutProps {
  icon: IconName;
  label: string;
  spokenLabel?: string;
  hours: number | null;
  isPrimary?: boolean;
}

/**
 * The whole card is one accessible element, read as label and figure in one phrase. Pass
 * spokenLabel when the visible label is too terse to be heard without its surroundings.
 */
export function HoursReadout({ icon, label, spokenLabel = label, hours, isPrimary = false }: HoursReadoutProps) {
  const figure = formatKnownHours(hours);
  // Follows the system's text size: at a font scale of 1.5 the cell asks for 150, so the row wraps
  // sooner instead of breaking the figure over two lines.
  const minWidth = NARROWEST_READOUT * useWindowDimensions().fontScale;
  return (
    <View
      accessible
      accessibilityLabel={`${spokenLabel}: ${figure}`}
      role="group"
      style={[look.card, styles.readout, !useIsStacked() && [layout.grow, { minWidth }]]}
    >
      <Icon name={icon} size={20} color={isPrimary ? GN_ACCENTS.lime : INK_SURFACES.textMuted} />
      <View>
        <FontScaleText style={[look.figure, isPrimary && styles.primary]}>{figure}</FontScaleText>
        <FontScaleText style={look.note}>{label}</FontScaleText>
      </View>
    </View>
  );
}

/**
 * Each line serves as source text and as React key, so no two may be equal.
 */
const HELP = [
  'Telefon: ore salvate aici. Server: ore primite de firmă. Aprobate: ore acceptate pentru plată.',
  'Orele nu se adună între telefon și server.',
  'Aprobarea orelor nu înseamnă că salariul a fost deja plătit.',
  'O liniuță înseamnă că valoarea nu este încă disponibilă, nu zero ore.',
];

/**
 * The open state lives here and starts closed, so it is lost when the component unmounts.
 */
export function HoursHelp() {
  const { copy } = useMobileCopy();
  const [isOpen, setOpen] = useState(false);
  return (
    <View style={styles.help}>
      <Pressable
        accessibilityRole="button"
        aria-expanded={isOpen}
        onPress={() => setOpen(!isOpen)}
        style={({ pressed }) => [layout.row, styles.question, pressed && layout.pressed]}
      >
        <Icon name="help-circle-outline" size={20} color={INK_SURFACES.textMuted} />
        <FontScaleText style={[look.label, layout.grow]}>{copy('Ce înseamnă aceste ore?')}</FontScaleText>
        <Icon name={isOpen ? 'chevron-up' : 'chevron-down'} size={18} color={INK_SURFACES.textMuted} />
      </Pressable>
      {isOpen &&
        HELP.map((line) => (
          <CopyText key={line} style={type.small}>
            {line}
          </CopyText>
        ))}
    </View>
  );
}

const styles = StyleSheet.create({
  readouts: { gap: 8 },
  sideBySide: { flexDirection: 'row', flexWrap: 'wrap' },
  readout: { gap: 8, padding: 12, borderRadius: 20 },
  primary: { fontSize: 24, lineHeight: 26 },
  help: { gap: 6, paddingHorizontal: 4 },
  question: { minHeight: 48 },
});
