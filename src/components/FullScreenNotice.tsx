/*
 * Draws a page of its own with a red warning badge, a title, a text and, below them, whatever the
 * caller passes as children. The content scrolls, so long text or a large font stays reachable,
 * and the insets of the screen are added to its padding.
 */
import { type ReactNode, use } from 'react';
import { ScrollView, StatusBar, StyleSheet, View } from 'react-native';
import { SafeAreaInsetsContext } from 'react-native-safe-area-context';
import { INK_SURFACES } from '@/theme/ink';
import { IconBadge } from './list/ListRow';
import { layout, type } from './pageStyles';
import { FontScaleText } from './text';

interface FullScreenNoticeProps {
  title: string;
  text: ReactNode;
  children?: ReactNode;
  testID?: string;
}

/** Takes the place of everything when the application cannot go on, also where nobody has measured the screen. */
export function FullScreenNotice({ title, text, children, testID }: FullScreenNoticeProps) {
  // The context is read directly because it holds null where no provider stands above; both insets
  // then count as 0 and the padding is a plain 28. With a top inset of 47 it is 75.
  const { top, bottom } = use(SafeAreaInsetsContext) ?? { top: 0, bottom: 0 };
  return (
    <ScrollView
      style={layout.page}
      contentContainerStyle={[layout.centre, styles.content, { paddingTop: top + 28, paddingBottom: bottom + 28 }]}
      testID={testID}
    >
      <StatusBar barStyle="light-content" />
      <IconBadge ion="warning-outline" size={92} style={styles.well} tone="red" />
      <FontScaleText accessibilityRole="header" style={styles.title}>
        {title}
      </FontScaleText>
      <FontScaleText style={styles.text}>{text}</FontScaleText>
      {children && <View style={styles.action}>{children}</View>}
    </ScrollView>
  );
}

/**
 * The radius of the well, 46, is half of the 92 passed as the badge's size; change them together.
 */
const styles = StyleSheet.create({
  content: { gap: 14, paddingHorizontal: 28 },
  well: { borderRadius: 46, marginBottom: 10, backgroundColor: INK_SURFACES.surface },
  title: { ...type.title, ...type.centred, fontSize: 24, lineHeight: 31 },
  text: { ...type.muted, ...type.centred, maxWidth: 420 },
  action: { alignSelf: 'stretch', alignItems: 'center', gap: 20, marginTop: 16 },
});
