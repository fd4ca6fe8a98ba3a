/*
 * Provides two page frames that leave room for the banners above and the floating tab bar below.
 * Both take the bar's height from `getWorkerTabBarHeight`, so they follow the font scale and the
 * bottom inset just as the bar does.
 */
import { type ReactElement, type ReactNode, useContext } from 'react';
import { type RefreshControlProps, ScrollView, StyleSheet, useWindowDimensions, View } from 'react-native';
import { useSafeAreaInsets } from 'react-native-safe-area-context';
import { Page, type PageProps } from '@/components/Page';
import { layout } from '@/components/pageStyles';
import { getWorkerTabBarHeight, TopBannerOffsetContext } from './tabMetrics';

/** A page that lies within the tabs: it ends above their bar. */
export function TabPage(page: PageProps) {
  const { bottom } = useSafeAreaInsets();
  // At font scale 1 with a bottom inset of 34 this is 64 + 18 + 34 + 24 = 140; the last 24 is free
  // space above the bar.
  const paddingBottom = getWorkerTabBarHeight(useWindowDimensions().fontScale, bottom) + 24;
  // `page` is spread last, so a caller's own `contentContainerStyle` replaces this bottom padding
  // altogether.
  return (
    <View style={[layout.page, { paddingTop: useContext(TopBannerOffsetContext) }]}>
      <Page contentContainerStyle={{ paddingBottom }} {...page} />
    </View>
  );
}

interface ToolPageProps {
  testID: string;
  /** Stands still above the column. */
  head?: ReactNode;
  refreshControl?: ReactElement<RefreshControlProps>;
  children: ReactNode;
}

/** A hidden tab's column, which scrolls between the banners and the tab bar. */
export function ToolPage({ testID, head, refreshControl, children }: ToolPageProps) {
  const { top, bottom } = useSafeAreaInsets();
  // Unlike `TabPage`, this adds the top inset itself: 50 plus a banner offset of 70 gives 120.
  const paddingTop = top + useContext(TopBannerOffsetContext);
  const paddingBottom = getWorkerTabBarHeight(useWindowDimensions().fontScale, bottom) + 24;
  return (
    <View style={[layout.page, { paddingTop }]} testID={testID}>
      {head && <View style={styles.head}>{head}</View>}
      <ScrollView contentContainerStyle={[styles.column, { paddingBottom }]} refreshControl={refreshControl}>
        {children}
      </ScrollView>
    </View>
  );
}

const styles = StyleSheet.create({
  head: { paddingHorizontal: 20, paddingTop: 16, paddingBottom: 8 },
  column: { gap: 12, paddingHorizontal: 20, paddingTop: 16 },
});
