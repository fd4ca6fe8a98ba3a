import type { ReactNode } from 'react';
import { ScrollView, StyleSheet, useWindowDimensions, View } from 'react-native';
import { useSafeAreaInsets } from 'react-native-safe-area-context';
import { InkGlow } from '@/components/InkGlow';
import { layout } from '@/components/pageStyles';
import { GN_ACCENTS, INK_SURFACES } from '@/theme/ink';

/** A page this high, in texts of normal size, leaves enough to read above its buttons. */
const LEAST_HEIGHT = 480;

interface ActionPageProps {
  /** Stays while the page scrolls. */
  above?: ReactNode;
  /** The buttons that lead on. */
  actions: ReactNode;
  children: ReactNode;
  testID?: string;
}

/** A page whose buttons stay in reach of the thumb, unless they would leave no room for the texts. */
export function ActionPage({ above, actions, children, testID }: ActionPageProps) {
  const { top, bottom } = useSafeAreaInsets();
  const { height, fontScale } = useWindowDimensions();
  const isFixed = height / fontScale >= LEAST_HEIGHT;
  const bar = <View style={[styles.bar, { paddingBottom: bottom + 12 }, isFixed && styles.fixed]}>{actions}</View>;
  return (
    <View style={[layout.page, { paddingTop: top }]} testID={testID}>
      <InkGlow color={GN_ACCENTS.steel} intensity={0.12} cx={0.85} cy={0.05} radius={0.3} aspect={1} />
      {above}
      <ScrollView contentContainerStyle={styles.content}>
        {children}
        {!isFixed && bar}
      </ScrollView>
      {isFixed && bar}
    </View>
  );
}

const styles = StyleSheet.create({
  content: { width: '100%', maxWidth: 560, alignSelf: 'center', gap: 16, padding: 20 },
  bar: { gap: 8 },
  fixed: {
    paddingHorizontal: 20,
    paddingTop: 12,
    borderTopWidth: StyleSheet.hairlineWidth,
    borderTopColor: INK_SURFACES.surfaceHair,
    backgroundColor: INK_SURFACES.pageBg,
  },
});
