/*
 * Shows where and when the worker is expected tomorrow, as one band with a badge, the hours and
 * the name of the site. Missing parts of the schedule are bridged: a general phrase stands in for
 * the site, and the hours shrink to the start or vanish. The same fallbacks feed the spoken label,
 * so the band can be read out as a single sentence.
 */
import { memo } from 'react';
import { StyleSheet, useWindowDimensions, View } from 'react-native';
import { look } from '@/components/hours/look';
import { InkGlow } from '@/components/InkGlow';
import { IconBadge } from '@/components/list/ListRow';
import { layout, type } from '@/components/pageStyles';
import { CopyText, FontScaleText } from '@/components/text';
import { useMobileCopy } from '@/i18n';
import { TONES } from '@/theme/ink';
import type { ResolvedScheduleDay } from '@/utils/workerSchedule';

export const TomorrowBand = memo(({ siteName, startTime, endTime }: ResolvedScheduleDay) => {
  const { copy } = useMobileCopy();
  // Who has chosen larger letters gets more lines instead.
  const shrinksToFit = useWindowDimensions().fontScale <= 1;
  // An empty name falls back too, not just a missing one.
  const site = siteName || copy('locul tău de muncă');
  // Carries its own leading comma, so that without a start time the sentence simply ends after the
  // site.
  const from = startTime ? `, ${copy('de la {{time}}', { time: startTime })}` : '';
  // The band is one accessible element, so its label replaces the separate texts inside. An end
  // time is shown only together with a start: both give "start–end", a start alone stands by
  // itself, and an end alone shows nothing.
  return (
    <View
      accessible
      accessibilityLabel={`${copy('Mâine:')} ${site}${from}`}
      role="group"
      style={[look.card, layout.row, styles.band]}
    >
      <InkGlow color={TONES.amber.base} intensity={0.1} cx={0.5} radius={1} aspect={5} />
      <IconBadge ion="partly-sunny-outline" tone="amber" />
      <View style={[layout.grow, styles.lines]}>
        <View style={styles.when}>
          <CopyText style={[look.kicker, { color: TONES.amber.base }]}>MÂINE</CopyText>
          {!!startTime && (
            <FontScaleText style={look.label}>{endTime ? `${startTime}–${endTime}` : startTime}</FontScaleText>
          )}
        </View>
        <FontScaleText
          adjustsFontSizeToFit={shrinksToFit}
          minimumFontScale={0.86}
          numberOfLines={1}
          style={type.strong}
        >
          {site}
        </FontScaleText>
      </View>
    </View>
  );
});

const styles = StyleSheet.create({
  band: { padding: 14, paddingRight: 18, borderRadius: 22 },
  lines: { gap: 1 },
  when: {
    flexDirection: 'row',
    flexWrap: 'wrap',
    alignItems: 'center',
    justifyContent: 'space-between',
    columnGap: 12,
  },
});
