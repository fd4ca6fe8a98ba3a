/*
 * Shows the journal's figures: how many notes there are, when and where the newest was written,
 * and the counts for today, the week and problems. summaryOf does the counting from the logs it is
 * given, so the caller should draw the card only for a journal that was fully read. The three
 * figures stand in a row or a column, depending on the measured width and the size of the letters.
 */
import { useState } from 'react';
import { StyleSheet, useWindowDimensions, View } from 'react-native';
import { layout, TITLE_SCALE, type } from '@/components/pageStyles';
import { FontScaleText } from '@/components/text';
import { useMobileCopy } from '@/i18n';
import type { AssignedProject } from '@/services/fieldWork/assignedProjects';
import type { WorkerDailyLog } from '@/services/fieldWork/workerDailyLogs';
import { INK_SURFACES, RADII, TONES } from '@/theme/ink';
import { formatWorkerDate, formatWorkerTime } from '@/utils/workerDate';
import { entriesWord, isStacked, journalToday, nameOfLocation, summaryOf } from './journalRules';

interface SummaryCardProps {
  logs: readonly WorkerDailyLog[];
  locations: readonly AssignedProject[];
}

export function SummaryCard({ logs, locations }: SummaryCardProps) {
  const { copy, locale } = useMobileCopy();
  const { width: windowWidth, fontScale } = useWindowDimensions();
  // A first guess until onLayout measures the row of figures: a window of 360 gives 294.
  const [width, setWidth] = useState(windowWidth - 66);
  // With no logs there may be no newest entry, and its line is left out.
  const { today, week, withIssues, newest } = summaryOf(logs);
  // The month follows journalToday and not the phone's own date, so it agrees with the count for
  // today.
  const month = formatWorkerDate(journalToday(), { month: 'long' });
  // Problems turn amber only above zero, so a journal without any raises no alarm.
  const figures = [
    { label: 'azi', count: today },
    { label: 'săptămâna asta', count: week },
    { label: 'cu probleme', count: withIssues, color: withIssues > 0 ? TONES.amber.base : undefined },
  ];
  // Both uses of isStacked take the same width and scale, so box and figures change together. The
  // equal shares of the third style are left off in a column, where growth and basis would act on
  // height.
  return (
    <View accessibilityRole="summary" style={[layout.card, styles.card]}>
      <FontScaleText style={type.kicker}>{`${copy('JURNAL ·')} ${month}`.toLocaleUpperCase(locale)}</FontScaleText>
      <FontScaleText
        maxFontSizeMultiplier={TITLE_SCALE}
        style={type.title}
      >{`${logs.length} ${copy(entriesWord(logs.length))}`}</FontScaleText>
      {newest && (
        <FontScaleText style={type.small}>
          {`${copy('Ultima notiță:')} ${formatWorkerTime(newest.createdAt || newest.date)} · ${nameOfLocation(locations, newest.projectId)}`}
        </FontScaleText>
      )}
      <View
        onLayout={({ nativeEvent }) => setWidth(nativeEvent.layout.width)}
        style={[styles.figures, isStacked(width, fontScale) && styles.stacked]}
      >
        {figures.map(({ label, count, color }) => (
          <View accessible key={label} style={[styles.figure, !isStacked(width, fontScale) && styles.third]}>
            <FontScaleText style={[type.heading, color && { color }]}>{count}</FontScaleText>
            <FontScaleText style={type.small}>{copy(label)}</FontScaleText>
          </View>
        ))}
      </View>
    </View>
  );
}

const styles = StyleSheet.create({
  card: { gap: 6 },
  figures: { flexDirection: 'row', gap: 2, marginTop: 8 },
  stacked: { flexDirection: 'column' },
  figure: { padding: 8, borderRadius: RADII.badge, backgroundColor: INK_SURFACES.surfaceRaised },
  third: { flexGrow: 1, flexBasis: 0 },
});
