/*
 * Shows the activity that a phone reports for one worker, live, as a card or as a single row.
 * ActivityRecordingView keeps the latest update in its state, fed by a listener that is registered
 * while the view is mounted. Until a first update for this worker arrives, a pulsing dot and a
 * waiting text stand in for the figures. After that the compact form draws its row directly, while
 * the full form hands the update to FullView, which turns accuracy and intensity into words and
 * colours for its badges and statistics.
 */
import { useEffect, useState } from 'react';
import { Animated, StyleSheet, View } from 'react-native';
import { useMobileCopy } from '@/i18n';
import { activityCollectionService } from '@/services/activity/activityCollectionService';
import { COLORS, colors } from '@/theme';
import { FONTS } from '@/theme/fonts';
import { INK_SURFACES, TONES } from '@/theme/ink';
import { Icon, type IconName } from '../Icon';
import { move, useAnimatedValue } from '../motion';
import { FontScaleText } from '../text';

/**
 * A new update replaces the last one as a whole and nothing is added up here, so stepsSinceCheckin
 * has to arrive as a total.
 */
export interface ActivityUpdate {
  workerId: string;
  activityEmoji: string;
  activityLabel: string;
  /** Whole percent. */
  confidence: number;
  /**
   * 'high' and 'medium' have a word and colour of their own; any other value is shown as low.
   */
  intensity: string;
  stepsSinceCheckin: number;
  /** Metres, 0 when the phone does not tell. */
  location: { accuracy: number } | null;
  isOnSite: boolean;
}

interface ActivityRecordingViewProps {
  workerId: string;
  projectId?: string;
  compact?: boolean;
  /** What collects the activity; answers how to stop listening. */
  subscribe?: (listener: (update: ActivityUpdate) => void) => () => void;
}

/** What the phone notices of the work during a shift. */
export function ActivityRecordingView({
  workerId,
  compact = false,
  subscribe = activityCollectionService.subscribe,
}: ActivityRecordingViewProps) {
  const { copy } = useMobileCopy();
  const [update, setUpdate] = useState<ActivityUpdate | null>(null);
  // React calls the function that subscribe returns on unmounting, and before registering again
  // when the worker or the source changes, so no old listener stays behind. A caller should pass a
  // stable function: one built anew in each render would drop and renew the listener each time.
  useEffect(
    () =>
      subscribe((latest) => {
        // An update for another worker leaves the state, and so the screen, untouched.
        if (latest.workerId === workerId) setUpdate(latest);
      }),
    [workerId, subscribe],
  );

  // Null means that nothing has arrived for this worker yet. Both forms wait with the same text;
  // compact only shrinks the dot from 10 to 8.
  if (!update) {
    return (
      <View style={styles.row}>
        <RecordingDot size={compact ? 8 : 10} />
        <FontScaleText style={styles.quiet}>{copy('Se inregistreaza activitatea...')}</FontScaleText>
      </View>
    );
  }
  const { activityEmoji, activityLabel, stepsSinceCheckin } = update;
  if (compact) {
    return (
      <View style={styles.row}>
        <RecordingDot size={8} />
        <FontScaleText style={styles.strong}>{activityEmoji}</FontScaleText>
        <FontScaleText style={[styles.strong, styles.fill]}>{activityLabel}</FontScaleText>
        <FontScaleText style={styles.quiet}>{`${stepsSinceCheckin} ${copy('pasi')}`}</FontScaleText>
      </View>
    );
  }
  return <FullView update={update} />;
}

/**
 * A Map answers undefined for a key it does not hold, and FullView then falls back to
 * lowIntensity. That is why low has no entry here.
 */
const intensities = new Map([
  ['high', { word: 'Intens', color: colors.emerald[500] }],
  ['medium', { word: 'Moderat', color: COLORS.yellow }],
]);
const lowIntensity = { word: 'Redus', color: colors.slate[400] };

/**
 * Smaller is better, and both limits belong to the better word: 10 is still excellent, 10.4 and 30
 * are good, 31 is weak.
 */
function gpsQuality(accuracy: number): { word: string; color: string } {
  // 0 stands for an unknown accuracy. It has to be caught first, or it would pass the test for 10
  // metres and read as excellent.
  if (!accuracy) return { word: 'GPS...', color: colors.slate[400] };
  if (accuracy <= 10) return { word: 'GPS Excelent', color: colors.emerald[500] };
  if (accuracy <= 30) return { word: 'GPS Bun', color: colors.amber[500] };
  return { word: 'GPS Slab', color: colors.red[500] };
}

function FullView({ update }: { update: ActivityUpdate }) {
  const { copy } = useMobileCopy();
  const { activityEmoji, activityLabel, confidence, stepsSinceCheckin, isOnSite } = update;
  // No location and an accuracy of 0 mean the same from here on: a grey 'GPS...' with '...' as its
  // value. Otherwise the word is chosen before rounding, so 10.4 reads '10m' and yet counts as
  // good.
  const accuracy = update.location?.accuracy ?? 0;
  const gps = gpsQuality(accuracy);
  const intensity = intensities.get(update.intensity) ?? lowIntensity;
  const place = isOnSite ? TONES.green : TONES.amber;
  return (
    <View style={styles.card}>
      <View style={styles.row}>
        <RecordingDot size={10} />
        <FontScaleText style={styles.recording}>{copy('INREGISTRARE ACTIVA')}</FontScaleText>
      </View>
      <FontScaleText allowFontScaling={false} style={styles.emoji}>
        {activityEmoji}
      </FontScaleText>
      <FontScaleText style={styles.activity}>{activityLabel}</FontScaleText>
      <View style={styles.row}>
        <View style={styles.confidence}>
          <View style={[styles.confidenceFill, { width: `${confidence}%` }]} />
        </View>
        <FontScaleText style={styles.quiet}>{`${confidence}%`}</FontScaleText>
      </View>
      <Badge icon="pulse" color={intensity.color} background={`${intensity.color}20`} text={intensity.word} />
      <View style={styles.statistics}>
        <Statistic icon="footsteps" value={String(stepsSinceCheckin)} label={copy('PASI')} />
        <Statistic
          icon="location"
          color={gps.color}
          value={accuracy ? `${Math.round(accuracy)}m` : '...'}
          label={copy(gps.word).toUpperCase()}
        />
        <Statistic icon="speedometer" value={`${confidence}%`} label={copy('INCREDERE')} />
      </View>
      <Badge
        icon="trending-up"
        color={place.onTint}
        background={place.tint}
        text={isOnSite ? copy('La locul de muncă') : copy('În afara zonei')}
      />
    </View>
  );
}

/**
 * One pulse takes two seconds, from 1 up to 1.2 and back. Ending at the size it began with lets
 * the loop repeat without a jump.
 */
function RecordingDot({ size }: { size: number }) {
  const scale = useAnimatedValue(1);
  useEffect(() => {
    const pulse = Animated.loop(
      Animated.sequence([move(scale, 1.2, { duration: 1000 }), move(scale, 1, { duration: 1000 })]),
    );
    pulse.start();
    // A loop has no end of its own, so it must be stopped when the dot goes away, as when the
    // waiting row gives way to the card.
    return () => pulse.stop();
  }, [scale]);
  return (
    <Animated.View
      style={{
        width: size,
        height: size,
        borderRadius: size / 2,
        backgroundColor: colors.red[500],
        transform: [{ scale }],
      }}
    />
  );
}

/**
 * Takes its background ready made, unlike Statistic: the intensity badge passes a paler form of
 * its own colour, the place badge the tint of its tone.
 */
function Badge({ icon, color, background, text }: { icon: IconName; color: string; background: string; text: string }) {
  return (
    <View style={[styles.badge, { backgroundColor: background }]}>
      <Icon name={icon} size={16} color={color} />
      <FontScaleText style={[styles.badgeText, { color }]}>{text}</FontScaleText>
    </View>
  );
}

interface StatisticProps {
  icon: IconName;
  value: string;
  label: string;
  color?: string;
}

/**
 * The square behind the icon is the same colour with '20' appended as hexadecimal opacity, 32 of
 * 255 or about 13%. This works only for a six-digit hex colour; a name or an rgb() value would
 * give an invalid one.
 */
function Statistic({ icon, value, label, color = INK_SURFACES.text }: StatisticProps) {
  return (
    <View style={styles.statistic}>
      <View style={[styles.square, { backgroundColor: `${color}20` }]}>
        <Icon name={icon} size={18} color={color} />
      </View>
      <FontScaleText style={[styles.value, { color }]}>{value}</FontScaleText>
      <FontScaleText style={styles.label}>{label}</FontScaleText>
    </View>
  );
}

export default ActivityRecordingView;

/**
 * The confidence track is 100 wide, so a confidence of 72 fills 72 of it, and its hidden overflow
 * cuts off whatever goes beyond. In the compact row, fill lets a long activity label shrink so
 * that the steps keep their place.
 */
const styles = StyleSheet.create({
  card: { alignItems: 'center', gap: 12, padding: 20, borderRadius: 24, backgroundColor: INK_SURFACES.surface },
  row: { flexDirection: 'row', alignItems: 'center', gap: 8 },
  fill: { flexShrink: 1 },
  strong: { fontFamily: FONTS.semibold, fontWeight: '600', fontSize: 14, color: INK_SURFACES.text },
  quiet: { fontFamily: FONTS.medium, fontWeight: '500', fontSize: 13, color: INK_SURFACES.textMuted },
  recording: { fontFamily: FONTS.black, fontWeight: '900', fontSize: 10, letterSpacing: 2, color: colors.red[500] },
  emoji: { fontSize: 40 },
  activity: { fontFamily: FONTS.bold, fontWeight: '700', fontSize: 20, color: INK_SURFACES.text },
  confidence: { width: 100, height: 6, borderRadius: 3, backgroundColor: colors.slate[200], overflow: 'hidden' },
  confidenceFill: { height: 6, borderRadius: 3, backgroundColor: colors.emerald[500] },
  badge: {
    flexDirection: 'row',
    alignItems: 'center',
    gap: 6,
    paddingHorizontal: 12,
    paddingVertical: 6,
    borderRadius: 12,
  },
  badgeText: { fontFamily: FONTS.semibold, fontWeight: '600', fontSize: 13 },
  statistics: { alignSelf: 'stretch', flexDirection: 'row' },
  statistic: { flex: 1, alignItems: 'center', gap: 4 },
  square: { width: 36, height: 36, alignItems: 'center', justifyContent: 'center', borderRadius: 12 },
  value: { fontFamily: FONTS.bold, fontWeight: '700', fontSize: 16 },
  label: {
    fontFamily: FONTS.black,
    fontWeight: '900',
    fontSize: 9,
    letterSpacing: 1,
    color: INK_SURFACES.textMuted,
    textAlign: 'center',
  },
});
