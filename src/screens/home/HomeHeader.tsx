/*
 * Draws the top of the home page: a glow behind the worker's identity, the company, the day, the
 * notification bell and the greeting. Texts and flags come from the parent, while the space above
 * is worked out here from the safe area and the banner offset. The flags touch only the glow.
 */
import { memo, useContext } from 'react';
import { StyleSheet, View } from 'react-native';
import { useSafeAreaInsets } from 'react-native-safe-area-context';
import { AuroraIdentity } from '@/components/Aurora';
import { CompanyName } from '@/components/CompanyName';
import { look } from '@/components/hours/look';
import { InkGlow } from '@/components/InkGlow';
import { NotificationBell } from '@/components/NotificationBell';
import { layout } from '@/components/pageStyles';
import { FontScaleText } from '@/components/text';
import { useMobileCopy } from '@/i18n';
import { GN_ACCENTS, TONES } from '@/theme/ink';
import { formatRomaniaDay } from '@/utils/workerDate';
import { TopBannerOffsetContext } from '../tabs/tabMetrics';
import { Entering } from './Entering';

/**
 * The three flags are independent: hasWorked picks green or steel for the glow, isCheckedIn lets
 * it breathe, and isStill is handed on as reduced motion.
 */
interface HomeHeaderProps {
  name: string | undefined;
  greeting: string;
  today: string;
  hasWorked: boolean;
  isCheckedIn: boolean;
  isStill: boolean;
}

/**
 * Adds the device inset, a gap of 6 and the banner offset: an inset of 47 with an offset of 30
 * gives 83. Both are live values, so the caller is drawn again when either changes.
 */
export function useHomeTopInset(): number {
  return useSafeAreaInsets().top + 6 + useContext(TopBannerOffsetContext);
}

/**
 * The inset hook is called inside the returned markup, so no early return may be put before it, or
 * the order of hooks would change. An empty name is treated like an undefined one: both fall back
 * to the general word.
 */
export const HomeHeader = memo(({ name, greeting, today, hasWorked, isCheckedIn, isStill }: HomeHeaderProps) => {
  const { copy } = useMobileCopy();
  return (
    <View style={{ paddingTop: useHomeTopInset() }}>
      <InkGlow
        {...{ intensity: 0.14, cx: 0.85, cy: 0.05, radius: 0.75, aspect: 2.2 }}
        breathe={isCheckedIn}
        color={hasWorked ? TONES.green.base : GN_ACCENTS.steel}
        reducedMotion={isStill}
      />
      <Entering fadeMs={600} style={[look.column, styles.header]}>
        <View style={layout.row}>
          <View accessible accessibilityRole="header" style={[layout.row, layout.grow]}>
            <AuroraIdentity name={name || copy('Lucrător')} size={46} />
            <View style={[layout.grow, styles.lines]}>
              <FontScaleText numberOfLines={1} style={look.label}>
                <CompanyName />
              </FontScaleText>
              <FontScaleText style={look.kicker}>{formatRomaniaDay(today).toUpperCase()}</FontScaleText>
            </View>
          </View>
          <NotificationBell />
        </View>
        <FontScaleText
          maxFontSizeMultiplier={1.5}
          style={[look.largeFigure, styles.greeting]}
          testID="home-ready-anchor"
        >
          {greeting}
        </FontScaleText>
      </Entering>
    </View>
  );
});

const styles = StyleSheet.create({
  header: { gap: 18, paddingTop: 10, paddingBottom: 18, paddingHorizontal: 20 },
  lines: { gap: 2 },
  greeting: { fontSize: 28, lineHeight: 34, letterSpacing: -0.6 },
});
