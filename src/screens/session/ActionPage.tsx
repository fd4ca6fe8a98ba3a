import type { ReactNode, RefObject } from 'react';
import { ScrollView, StyleSheet, View } from 'react-native';
import { useSafeAreaInsets } from 'react-native-safe-area-context';
import { InkGlow } from '@/components/InkGlow';
import { layout } from '@/components/pageStyles';
import { GN_ACCENTS, INK_SURFACES } from '@/theme/ink';

interface ActionPageProps {
  /** Stays while the page scrolls. */
  above?: ReactNode;
  /** The one that leads on. All others scroll: together they would leave no room for the texts. */
  mainButton: ReactNode;
  pageRef?: RefObject<ScrollView | null>;
  children: ReactNode;
  testID?: string;
}

/** A page whose main button stays in reach of the thumb. */
export function ActionPage({ above, mainButton, pageRef, children, testID }: ActionPageProps) {
  const { top, bottom } = useSafeAreaInsets();
  return (
    <View style={[layout.page, { paddingTop: top }]} testID={testID}>
      <InkGlow color={GN_ACCENTS.steel} intensity={0.12} cx={0.85} cy={0.05} radius={0.3} aspect={1} />
      {above}
      <ScrollView ref={pageRef} contentContainerStyle={styles.content}>
        {children}
      </ScrollView>
      <View style={[styles.bar, { paddingBottom: bottom + 12 }]}>{mainButton}</View>
    </View>
  );
}

const styles = StyleSheet.create({
  content: { width: '100%', maxWidth: 560, alignSelf: 'center', gap: 16, padding: 20 },
  bar: {
    paddingHorizontal: 20,
    paddingTop: 12,
    borderTopWidth: StyleSheet.hairlineWidth,
    borderTopColor: INK_SURFACES.surfaceHair,
    backgroundColor: INK_SURFACES.pageBg,
  },
});
