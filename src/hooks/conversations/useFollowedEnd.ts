import { useMemo, useRef } from 'react';
import { Platform, type ScrollView, type ScrollViewProps } from 'react-native';

const NEAR_THE_END = 80;

export type FollowedEnd = ReturnType<typeof useFollowedEnd>;

/** Keeps a list of messages at its newest one, unless the worker has scrolled up to read. */
export function useFollowedEnd() {
  const ref = useRef<ScrollView>(null);
  return useMemo(() => {
    const scrollToEnd = () => ref.current?.scrollToEnd({ animated: false });
    const end = { isFollowed: true, isTyping: false };
    const place = { offset: 0, height: 0, isHeld: false };
    const listProps: ScrollViewProps = {
      keyboardShouldPersistTaps: 'handled',
      // With longer pauses Android leaves out where a fling has ended.
      scrollEventThrottle: 16,
      onScroll({ nativeEvent: { contentSize, layoutMeasurement, contentOffset } }) {
        if (!place.isHeld || contentSize.height - place.height < NEAR_THE_END) place.offset = contentOffset.y;
        end.isFollowed = contentSize.height - layoutMeasurement.height - contentOffset.y < NEAR_THE_END;
      },
      onContentSizeChange(_, height) {
        const added = height - place.height;
        place.height = height;
        if (end.isFollowed) scrollToEnd();
        else if (place.isHeld && added >= NEAR_THE_END)
          ref.current?.scrollTo({ y: place.offset + added, animated: false });
        if (end.isFollowed || added >= NEAR_THE_END) place.isHeld = false;
      },
      // The keyboard or a notice has taken room from the list.
      onLayout() {
        if (end.isTyping || end.isFollowed) scrollToEnd();
      },
    };
    /** Older messages are about to come in above. A phone's list keeps its place by itself; a browser's does not. */
    const holdPlace = () => {
      end.isFollowed = false;
      place.isHeld = Platform.OS === 'web';
    };
    return Object.assign(end, { ref, listProps, holdPlace });
  }, []);
}
