import { useMemo, useRef } from 'react';
import type { ScrollView, ScrollViewProps } from 'react-native';

const NEAR_THE_END = 80;

export type FollowedEnd = ReturnType<typeof useFollowedEnd>;

/** Keeps a list of messages at its newest one, unless the worker has scrolled up to read. */
export function useFollowedEnd() {
  const ref = useRef<ScrollView>(null);
  return useMemo(() => {
    const scrollToEnd = () => ref.current?.scrollToEnd({ animated: false });
    const end = { isFollowed: true, isTyping: false };
    const listProps: ScrollViewProps = {
      keyboardShouldPersistTaps: 'handled',
      scrollEventThrottle: 100,
      onScroll({ nativeEvent: { contentSize, layoutMeasurement, contentOffset } }) {
        end.isFollowed = contentSize.height - layoutMeasurement.height - contentOffset.y < NEAR_THE_END;
      },
      onContentSizeChange() {
        if (end.isFollowed) scrollToEnd();
      },
      // The keyboard or a notice has taken room from the list.
      onLayout() {
        if (end.isTyping || end.isFollowed) scrollToEnd();
      },
    };
    return Object.assign(end, { ref, listProps });
  }, []);
}
