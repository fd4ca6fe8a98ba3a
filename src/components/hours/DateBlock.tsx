/*
 * Turns a day key into the weekday and number at the head of a row, and draws the two one above
 * the other. The component takes exactly what the function returns, so a caller can spread the
 * result into it.
 */
import { StyleSheet, View } from 'react-native';
import { copy } from '@/i18n';
import { INK_SURFACES, TONES } from '@/theme/ink';
import { addDaysToKey } from '@/utils/romaniaDay';
import { formatRomaniaDay } from '@/utils/workerDate';
import { FontScaleText } from '../text';
import { look } from './look';

export function dateBlock(dayKey: string, todayKey?: string): { wd: string; num: string; isToday: boolean } {
  // A key that gives no day becomes a dot without a weekday, before any formatting is tried on it.
  if (!addDaysToKey(dayKey, 0)) return { wd: '', num: '·', isToday: false };
  const isToday = dayKey === todayKey;
  const weekday = formatRomaniaDay(dayKey, { weekday: 'short' }).replaceAll('.', '').toUpperCase();
  // The day starts at the ninth character, and Number drops its leading zero: '2024-03-05' gives
  // '5'.
  return { wd: isToday ? copy('AZI') : weekday, num: String(Number(dayKey.slice(8))), isToday };
}

/** The day at the head of a row. */
export function DateBlock({ wd, num, isToday }: ReturnType<typeof dateBlock>) {
  return (
    <View style={styles.block}>
      <FontScaleText maxFontSizeMultiplier={1.4} style={[look.kicker, isToday && { color: TONES.green.base }]}>
        {wd}
      </FontScaleText>
      <FontScaleText maxFontSizeMultiplier={1.4} style={[look.figure, styles.number, !isToday && styles.earlier]}>
        {num}
      </FontScaleText>
    </View>
  );
}

const styles = StyleSheet.create({
  block: { minWidth: 38, alignItems: 'center' },
  number: { fontSize: 22, lineHeight: 27 },
  earlier: { color: INK_SURFACES.textMuted },
});
