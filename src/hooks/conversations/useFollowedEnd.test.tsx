/*
 * Plays a fling of 384 ms through the list's scroll handler and checks that the newest message is
 * followed again at its end.
 */
import { renderHook } from '@testing-library/react-native';
import { useFollowedEnd } from './useFollowedEnd';

test('whoever flings back to the newest message follows it, though Android leaves out what comes too soon', () => {
  const end = renderHook(useFollowedEnd).result.current;
  const { scrollEventThrottle = 0, onScroll } = end.listProps;
  let told = 0;
  for (let ms = 0; ms <= 384; ms += 16) {
    // A throttle of 16 skips nothing. With 100 the last event would be at 336 ms: offset 875,
    // still 125 from the end.
    if (ms > 0 && scrollEventThrottle >= Math.max(17, ms - told)) continue;
    told = ms;
    const [contentSize, layoutMeasurement] = [{ height: 1700 }, { height: 700 }];
    const contentOffset = { y: (1000 * ms) / 384 };
    onScroll!({ nativeEvent: { contentSize, layoutMeasurement, contentOffset } } as never);
    if (ms === 0) expect(end.isFollowed).toBe(false);
  }
  expect(end.isFollowed).toBe(true);
});
