/*
 * Shows one replay day as a pressable card with its date, its figures and a bar that splits the
 * day by activity. The numbers come ready in item.stats, while the shares, colours and emoji are
 * worked out by the replay rules. The card and the pieces of its bar enter one after another
 * through nested Appearing elements.
 */
import { Animated, View } from 'react-native';
import { Icon, type IconName } from '@/components/Icon';
import { usePressScale } from '@/components/motion';
import { Pressable } from '@/components/Pressable';
import { layout, type } from '@/components/pageStyles';
import { FontScaleText } from '@/components/text';
import { useMobileCopy } from '@/i18n';
import { INK_SURFACES } from '@/theme/ink';
import { formatRomaniaDay } from '@/utils/workerDate';
import { Appearing } from './Appearing';
import { look } from './look';
import { barOf, formatDuration, lookOf, type ReplayDay, sharesOf } from './replayRules';

const PRESS = { damping: 15 };

export function DayCard({ item, index, onPress }: { item: ReplayDay; index: number; onPress(): void }) {
  const { copy } = useMobileCopy();
  // The scale goes to the animated view inside, and the remaining handlers go to the Pressable
  // around it.
  const { scale, ...pressing } = usePressScale(0.98, PRESS, PRESS);
  const { totalSamples, duration, totalSteps, totalDistance, floorsClimbed } = item.stats;
  // The icon name doubles as the React key below, so two figures must not share an icon.
  const figures: [IconName, string][] = [
    ['footsteps-outline', totalSteps.toLocaleString()],
    ['location-outline', `${totalDistance.toLocaleString()}m`],
    ['trending-up-outline', `${floorsClimbed} ${copy('etaje')}`],
  ];
  // The delay grows with the place in the list: index 0 waits 100, index 3 waits 340. The bar
  // pieces have delays of their own, 200, 250, 300 and so on, which do not depend on the index.
  // The emoji belongs to the first share, so sharesOf has to give at least one for the day.
  return (
    <Appearing delay={100 + 80 * index} duration="spring" from="right">
      <Pressable accessibilityRole="button" onPress={onPress} testID="replay-day" {...pressing}>
        <Animated.View style={[look.card, { transform: [{ scale }] }]}>
          <View style={layout.row}>
            <View style={layout.grow}>
              <FontScaleText style={[type.strong, look.day]}>{formatRomaniaDay(item.date)}</FontScaleText>
              <FontScaleText
                style={type.small}
              >{`${totalSamples} ${copy('înregistrări')} • ${formatDuration(duration)}`}</FontScaleText>
            </View>
            <FontScaleText style={look.emoji}>{lookOf(sharesOf(item)[0]!.activity).emoji}</FontScaleText>
            <Icon color={INK_SURFACES.textMuted} name="chevron-forward" size={20} />
          </View>
          <View style={look.wrapping}>
            {figures.map(([icon, text]) => (
              <View key={icon} style={look.beside}>
                <Icon color={INK_SURFACES.textMuted} name={icon} size={16} />
                <FontScaleText style={type.small}>{text}</FontScaleText>
              </View>
            ))}
          </View>
          <View style={look.track}>
            {barOf(item).map(({ activity, percent }, place) => (
              <Appearing
                key={activity}
                delay={200 + 50 * place}
                duration={300}
                style={{ width: `${percent}%`, backgroundColor: lookOf(activity).color }}
              />
            ))}
          </View>
        </Animated.View>
      </Pressable>
    </Appearing>
  );
}
