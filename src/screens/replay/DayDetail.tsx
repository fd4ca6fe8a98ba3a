/*
 * Lays out one recorded day from top to bottom: its figures, the share of each activity, its first
 * moments and its GPS trail. The day comes in ready-made and is handed down unchanged. The parts
 * keep no state of their own and take shares, looks and durations from replayRules. The delays
 * given to Appearing rise down the page, from 100 for the date to 700 for the map, so a new card
 * needs a delay that fits its place.
 */
import { ScrollView, StyleSheet, View } from 'react-native';
import { Icon, type IconName } from '@/components/Icon';
import { layout, type } from '@/components/pageStyles';
import { TextLink } from '@/components/TextLink';
import { FontScaleText } from '@/components/text';
import { useBackKeyWhile } from '@/hooks/useBackKeyWhile';
import { useMobileCopy } from '@/i18n';
import { GN_ACCENTS } from '@/theme/ink';
import { formatRomaniaDay, formatWorkerTime } from '@/utils/workerDate';
import { Appearing } from './Appearing';
import { GpsTrailMap } from './GpsTrailMap';
import { look } from './look';
import { ACTIVITY_LOOKS, activityOf, formatDuration, lookOf, type ReplayDay, sharesOf } from './replayRules';

/**
 * Each moment is an animated view of its own in a plain ScrollView, which mounts all its children
 * at once, so a long day has to be cut. With 50 moments the last one gets the delay 650 + 20 * 49
 * = 1630.
 */
const TIMELINE_LENGTH = 50;

/**
 * The day is open through state of the screen, not through a route of its own, so the back key is
 * tied to the same onBack as the link. The hook gets a constant true because this component is
 * mounted just while a day is open.
 */
export function DayDetail({ day, onBack }: { day: ReplayDay; onBack(): void }) {
  useBackKeyWhile(true, onBack);
  const { copy } = useMobileCopy();
  return (
    <Appearing duration={300} style={styles.column}>
      <Appearing duration={200} from="right">
        <TextLink iconBefore="chevron-back" label={copy('Înapoi')} onPress={onBack} />
      </Appearing>
      <Appearing delay={100} from="above">
        <FontScaleText accessibilityRole="header" style={[type.heading, look.day]}>
          {formatRomaniaDay(day.date)}
        </FontScaleText>
      </Appearing>
      <Figures day={day} />
      <Activities day={day} />
      <Timeline day={day} />
      <Appearing delay={700} from="above" style={look.card}>
        <GpsTrailMap samples={day.samples} />
      </Appearing>
    </Appearing>
  );
}

function Figures({ day: { stats } }: { day: ReplayDay }) {
  const { copy } = useMobileCopy();
  // Icon, value and caption of each tile. The icon also serves as the React key, so two tiles must
  // not share one. Distance stays in metres however long it is, and 150 minutes read "2h 30m".
  const figures: [IconName, string, string][] = [
    ['time-outline', formatDuration(stats.duration), copy('DURATA')],
    ['footsteps-outline', stats.totalSteps.toLocaleString(), copy('PAȘI')],
    ['location-outline', `${stats.totalDistance.toLocaleString()}m`, copy('DISTANȚĂ')],
    ['trending-up-outline', String(stats.floorsClimbed), copy('ETAJE')],
  ];
  // A tile is at least 45% wide and may grow, so two fit in a row and a third wraps. The delays
  // run 200, 250, 300 and 350, ahead of the activities at 400.
  return (
    <View style={styles.tiles}>
      {figures.map(([icon, value, caption], place) => (
        <Appearing
          key={icon}
          delay={200 + 50 * place}
          duration="spring"
          from="below"
          style={[layout.card, styles.tile]}
        >
          <Icon color={GN_ACCENTS.steel} name={icon} size={20} />
          <FontScaleText style={type.heading}>{value}</FontScaleText>
          <FontScaleText style={type.kicker}>{caption}</FontScaleText>
        </Appearing>
      ))}
    </View>
  );
}

/**
 * Lists every activity of the day, the rare ones too, unlike barOf, which cuts the list. Each
 * share is rounded by itself, so the column need not add up to 100: three equal activities show
 * 33% each.
 */
function Activities({ day }: { day: ReplayDay }) {
  const { copy } = useMobileCopy();
  return (
    <Appearing delay={400} from="above" style={look.card}>
      <FontScaleText style={type.kicker}>{copy('ACTIVITĂȚI')}</FontScaleText>
      {sharesOf(day).map(({ activity, percent }, place) => {
        // An activity without a look of its own gets the emoji and colour of the unknown one, but
        // is listed under its raw name, so that different unlisted activities can still be told
        // apart.
        const { emoji, label, color } = lookOf(activity);
        // The same string is the text and the width of the bar. Without "as const" its type would
        // widen to string, which the width style does not accept.
        const share = `${Math.round(percent)}%` as const;
        return (
          <Appearing key={activity} delay={450 + 50 * place} duration={300} from="right" style={layout.row}>
            <FontScaleText style={look.emoji}>{emoji}</FontScaleText>
            <View style={[layout.grow, styles.named]}>
              <FontScaleText style={type.body}>{ACTIVITY_LOOKS.has(activity) ? copy(label) : activity}</FontScaleText>
              <View style={look.track}>
                <Appearing delay={500 + 50 * place} style={{ width: share, backgroundColor: color }} />
              </View>
            </View>
            <FontScaleText style={[type.strong, styles.share]}>{share}</FontScaleText>
          </Appearing>
        );
      })}
    </Appearing>
  );
}

/**
 * Samples are ordered oldest first, so the cut keeps the start of the day. The figures and the map
 * above and below still count all samples.
 */
function Timeline({ day }: { day: ReplayDay }) {
  const { copy } = useMobileCopy();
  return (
    <Appearing delay={600} from="above" style={look.card}>
      <FontScaleText style={type.kicker}>{copy('TIMELINE')}</FontScaleText>
      <ScrollView contentContainerStyle={layout.row} horizontal showsHorizontalScrollIndicator={false}>
        {day.samples.slice(0, TIMELINE_LENGTH).map((sample, place) => {
          const { emoji, color } = lookOf(activityOf(sample));
          return (
            <Appearing key={sample.id} delay={650 + 20 * place} duration={200} from="below" style={styles.moment}>
              <View style={[look.dot, { backgroundColor: color }]} />
              <FontScaleText style={type.small}>{formatWorkerTime(sample.timestamp)}</FontScaleText>
              <FontScaleText style={look.emoji}>{emoji}</FontScaleText>
            </Appearing>
          );
        })}
      </ScrollView>
    </Appearing>
  );
}

/**
 * The least width of a share keeps short and long percentages in one column, so that the tracks
 * beside them end at the same place.
 */
const styles = StyleSheet.create({
  column: { gap: 12 },
  tiles: { flexDirection: 'row', flexWrap: 'wrap', gap: 12 },
  tile: { minWidth: '45%', flexGrow: 1, gap: 4 },
  named: { gap: 4 },
  share: { minWidth: 48, textAlign: 'right' },
  moment: { alignItems: 'center', gap: 4 },
});
