/*
 * Shows the hours approved for a month's pay as the large figure, with the paid days below and the
 * recorded hours split into bands. The pay figures are turned into segments, the segments into
 * words, and those words go into the one label that CardButton gives the whole card. With a press
 * handler the card becomes a button and shows a link.
 */
import { memo } from 'react';
import { StyleSheet, View } from 'react-native';
import { copy, useMobileCopy } from '@/i18n';
import type { MonthPay } from '@/services/hours/payrollSummary';
import { GN_ACCENTS, TONES } from '@/theme/ink';
import { formatHoursMinutes } from '@/utils/gamificationUtils';
import { Icon } from '../Icon';
import { InkGlow } from '../InkGlow';
import { layout, type } from '../pageStyles';
import { FontScaleText } from '../text';
import { CardButton } from './CardButton';
import { describeHourBands, HourBands, type HourSegment } from './HourBands';
import { look } from './look';

interface SalaryInkCardProps extends MonthPay {
  /**
   * Also decides whether the link with its chevron is drawn.
   */
  onPress?: () => void;
  /** The card of the hours screen, which has room for whole words. */
  spelledOut?: boolean;
}

function segmentsOf({ workedHours, overtimeHours, nightHours }: MonthPay): HourSegment[] {
  return [
    { kind: 'program', hours: Math.max(0, workedHours - overtimeHours - nightHours) },
    { kind: 'suplimentare', hours: overtimeHours },
    { kind: 'noapte', hours: nightHours },
  ];
}

/**
 * Tells in words what the card shows in figures, so a figure added to the card has to be added
 * here too.
 */
function describePay({ monthLabel, payableHours, workedHours, paidDays }: MonthPay, bands: string): string {
  // Filtering drops an empty month label, and with it the comma that would otherwise trail.
  const subject = [copy('Ce intră la salariu'), monthLabel].filter(Boolean).join(', ');
  const payable = `${formatHoursMinutes(payableHours)} ${copy('aprobate pentru salariu')}`;
  const days = copy('{{count}} zile aprobate pentru salariu', { count: paidDays });
  const recorded = `${copy('Ore înregistrate')}: ${formatHoursMinutes(workedHours)}`;
  // With no bands the last part is an empty string, so the sentence ends after the recorded hours.
  return `${subject}: ${payable}, ${days}. ${recorded}.${bands && ` ${bands}.`}`;
}

/** What goes into this month's pay. */
export const SalaryInkCard = memo(({ onPress, spelledOut = false, ...pay }: SalaryInkCardProps) => {
  useMobileCopy();
  // The bands divide the worked hours, while the large figure is the payable ones, so the two need
  // not add up to the same.
  const segments = segmentsOf(pay);
  // Used twice: as part of the label, and, when empty, as the sign to leave out the whole section
  // with its caption.
  const bands = describeHourBands(segments);
  const heading = [copy(spelledOut ? 'Ce intră la salariu' : 'Salariu'), pay.monthLabel].filter(Boolean).join(' · ');
  return (
    <CardButton
      glow={<InkGlow color={TONES.amber.base} intensity={0.13} cx={0.95} radius={0.9} aspect={1.4} />}
      hint={copy('Apasă dublu pentru detalii')}
      label={describePay(pay, bands)}
      onPress={onPress}
      testID="salary-card"
    >
      <View style={styles.group}>
        <View style={layout.row}>
          <FontScaleText style={[look.label, layout.grow, styles.heading]}>{heading}</FontScaleText>
          {onPress && (
            <View style={styles.link}>
              <FontScaleText style={[look.label, styles.linkText]}>{copy('Ore')}</FontScaleText>
              <Icon name="chevron-forward" size={16} color={GN_ACCENTS.steel} />
            </View>
          )}
        </View>
        <FontScaleText style={look.largeFigure}>{formatHoursMinutes(pay.payableHours)}</FontScaleText>
        <FontScaleText style={type.small}>
          {copy('Aprobate pentru salariu · {{count}} zile', { count: pay.paidDays })}
        </FontScaleText>
      </View>
      {bands !== '' && (
        <View style={styles.bands}>
          <FontScaleText style={look.note}>{copy('Ore înregistrate')}</FontScaleText>
          <HourBands onDark dense={!spelledOut} segments={segments} />
        </View>
      )}
    </CardButton>
  );
});

const styles = StyleSheet.create({
  group: { gap: 4 },
  heading: { color: TONES.amber.base },
  link: { flexDirection: 'row', alignItems: 'center', gap: 2 },
  linkText: { color: GN_ACCENTS.steel },
  bands: { gap: 8 },
});
