import type { ReactNode } from 'react';
import { ScrollView, View } from 'react-native';
import { useSafeAreaInsets } from 'react-native-safe-area-context';
import { layout } from '../pageStyles';
import { ScreenHeader } from '../ScreenHeader';
import { look } from './look';

/** A page on top of the tabs: its header stays, its column of cards scrolls. */
export function ScrollingPage({ title, testID, children }: { title: string; testID: string; children: ReactNode }) {
  const { top, bottom } = useSafeAreaInsets();
  return (
    <View style={[layout.page, { paddingTop: top }]} testID={testID}>
      <ScreenHeader title={title} />
      <ScrollView contentContainerStyle={[look.column, { paddingTop: 4, paddingBottom: bottom + 32 }]}>
        {children}
      </ScrollView>
    </View>
  );
}
