/*
 * Shows the month's worked, approved and still unverified hours as three figures, with notes
 * below. The figures stand in a row or under each other, depending on the room that the text has.
 * Hours not yet sent are no part of the figures and are told in a note of their own, only when
 * there are some.
 */
import { StyleSheet, useWindowDimensions, View } from 'react-native';
import { look } from '@/components/hours/look';
import { type } from '@/components/pageStyles';
import { FontScaleText } from '@/components/text';
import { useMobileCopy } from '@/i18n';
import type { MonthPay } from '@/services/hours/payrollSummary';
import { INK_SURFACES, TONES } from '@/theme/ink';
import { formatHoursMinutes } from '@/utils/gamificationUtils';

const LEAST_WIDTH_SIDE_BY_SIDE = 360;

/** How much of what the company knows to be worked this month has been approved. */
export function ComparisonCard({ workedHours, payableHours, toSend }: MonthPay & { toSend: number }) {
  const { copy } = useMobileCopy();
  const { width, fontScale } = useWindowDimensions();
  // Larger text needs more room, so the width is divided by the font scale: 390 wide at scale 1
  // stays 390 and side by side, while at 1.3 it counts as 300 and is stacked.
  const isStacked = width / fontScale < LEAST_WIDTH_SIDE_BY_SIDE;
  // What is unverified is the difference, but never below zero: 160 worked and 170 approved gives
  // 0, not minus 10.
  const figures = [
    { label: copy('LUCRATE'), hours: workedHours, color: INK_SURFACES.text },
    { label: copy('APROBATE'), hours: payableHours, color: TONES.green.base },
    { label: copy('ÎN VERIFICARE'), hours: Math.max(0, workedHours - payableHours), color: TONES.amber.base },
  ];
  // Each figure is one accessible element, so a screen reader reads the hours and their label
  // together.
  return (
    <View style={look.card}>
      <View style={isStacked ? styles.stack : styles.spread}>
        {figures.map(({ label, hours, color }) => (
          <View key={label} accessible style={isStacked ? styles.spread : styles.figure}>
            <FontScaleText style={[type.strong, { color }]}>{formatHoursMinutes(hours)}</FontScaleText>
            <FontScaleText style={look.kicker}>{label}</FontScaleText>
          </View>
        ))}
      </View>
      {toSend > 0 && (
        <FontScaleText style={look.note}>
          {copy('Orele netrimise ({{hours}}) se adaugă aici după ce le primește firma.', {
            hours: formatHoursMinutes(toSend),
          })}
        </FontScaleText>
      )}
      <View style={look.rule} />
      <FontScaleText style={look.note}>
        {copy('Aprobarea orelor nu înseamnă că salariul a fost deja plătit.')}
      </FontScaleText>
    </View>
  );
}

/**
 * The spread style has two uses: for the whole row when the figures are side by side, and for each
 * single figure when they are stacked.
 */
const styles = StyleSheet.create({
  stack: { gap: 8 },
  spread: { flexDirection: 'row', alignItems: 'center', justifyContent: 'space-between', gap: 8 },
  figure: { gap: 2 },
});
