/*
 * Checks when a hold completes and when it must not: early release, quick taps, a clock set back,
 * a button that changes under the finger, a stuck or slow phone, and a press without a finger.
 * Time is faked, so each test moves the clock by hand and then counts the calls of one shared
 * `onComplete`. Two tests go further and hand out the animation frames themselves. Both the mock
 * and the list of felt haptics start empty before each test.
 */
import Ionicons from '@expo/vector-icons/Ionicons';
import { act, fireEvent, render, screen } from '@testing-library/react-native';
import { NavigationContext } from 'expo-router/react-navigation';
import type { ComponentProps, ContextType, ReactNode } from 'react';
import { haptics } from '#platform/haptics';
import { HoldButton } from './HoldButton';

const onComplete = jest.fn();
/**
 * Impacts and notifications go into one list, so that a test can check their order as well as
 * their number.
 */
let felt: string[];

// An icon whose font is not loaded yet loads it after mounting and then updates itself. The
// promise is returned, so the tests wait for the font and no such update falls into the middle of
// one.
beforeAll(() => Ionicons.loadFont());
beforeEach(() => {
  jest.useFakeTimers();
  onComplete.mockReset();
  felt = [];
  jest.spyOn(haptics, 'impact').mockImplementation((style) => void felt.push(style));
  jest.spyOn(haptics, 'notification').mockImplementation((kind) => void felt.push(kind));
});
afterEach(() => {
  jest.useRealTimers();
  jest.restoreAllMocks();
});

const button = (props?: Partial<ComponentProps<typeof HoldButton>>) => (
  <HoldButton label="ȚINE APĂSAT PENTRU STOP" testID="hold" onComplete={onComplete} {...props} />
);
/**
 * The button tells a finger by the mere presence of `touches`, so an empty list is enough. Without
 * that key these events would count as coming from a screen reader or a key, and no hold would
 * begin.
 */
const byFinger = { persist: () => undefined, nativeEvent: { touches: [] } };
const finger = (event: 'pressIn' | 'pressOut') => fireEvent(screen.getByTestId('hold'), event, byFinger);
/** As the phone tells of it, before the toolkit makes a press of it. */
const touch = (event: 'responderGrant' | 'responderRelease' | 'touchEnd') =>
  fireEvent(screen.getByTestId('hold'), event, byFinger);
/**
 * Inside `act`, so that what the timers change is rendered before the next check reads the screen.
 */
const wait = (milliseconds: number) => act(() => jest.advanceTimersByTime(milliseconds));

test('a finger that stays for the whole time completes once, wherever it goes afterwards', () => {
  render(button());
  finger('pressIn');
  expect(screen.getByText('CONTINUĂ SĂ ȚII...')).toBeTruthy();
  // That is 10 ms short of the default 1500. The 60 ms that follow end at 1550, which leaves room
  // for a few frames beyond the exact moment.
  wait(1490);
  expect(onComplete).not.toHaveBeenCalled();
  wait(60);
  expect(onComplete).toHaveBeenCalledTimes(1);
  wait(5000);
  finger('pressOut');
  wait(5000);
  expect(onComplete).toHaveBeenCalledTimes(1);
  expect(felt).toEqual(['medium', 'success']);
  expect(screen.getByText('ȚINE APĂSAT PENTRU STOP')).toBeTruthy();
});

test('holds that end early do not add up', () => {
  render(button());
  // Three times 1400 is 4200 ms under the finger, far more than 1500, yet no single hold is long
  // enough.
  for (let attempt = 0; attempt < 3; attempt += 1) {
    finger('pressIn');
    wait(1400);
    finger('pressOut');
    wait(50);
  }
  wait(5000);
  expect(onComplete).not.toHaveBeenCalled();
  expect(felt).toEqual(['medium', 'medium', 'medium']);
});

test('short taps in quick succession are no hold', () => {
  render(button());
  // The finger is down for 40 times 50, or 2000 ms in all. The toolkit holds `pressOut` back after
  // so short a press, so the next tap can begin before the last one is reported as over; raw touch
  // events are sent here to include that delay.
  for (let tap = 0; tap < 40; tap += 1) {
    touch('responderGrant');
    wait(50);
    touch('responderRelease');
    wait(50);
  }
  expect(onComplete).not.toHaveBeenCalled();
});

test('a finger that leaves while the clock of the phone is set back ends the hold', () => {
  render(button());
  touch('responderGrant');
  wait(500);
  // One hour back, and from here on the clock stands still.
  jest.spyOn(Date, 'now').mockReturnValue(Date.now() - 3_600_000);
  touch('responderRelease');
  // This reaches the button's release directly, while the toolkit may keep its own `pressOut` back
  // for the hour that the clock has lost, far beyond the 5 seconds waited below.
  touch('touchEnd');
  wait(5000);
  expect(onComplete).not.toHaveBeenCalled();
});

/**
 * Makes a new navigation object on each call, so a rerender with another `isFocused` hands a
 * changed value to whoever reads the context.
 */
const onScreen = (content: ReactNode, isFocused = true) => {
  const navigation = { isFocused: () => isFocused, addListener: () => () => undefined };
  return (
    <NavigationContext value={navigation as unknown as ContextType<typeof NavigationContext>}>
      {content}
    </NavigationContext>
  );
};

test.each([
  ['is switched off', () => onScreen(button({ disabled: true }))],
  ['starts loading', () => onScreen(button({ isLoading: true }))],
  ['goes away', () => onScreen(null)],
  ['loses its screen', () => onScreen(button(), false)],
])('a button that %s under the finger does not complete', (_what, then) => {
  const { rerender } = render(onScreen(button()));
  finger('pressIn');
  // Only 50 of the default 1500 ms are left, so a hold that outlived the change would complete
  // during the long wait.
  wait(1450);
  rerender(then());
  wait(5000);
  expect(onComplete).not.toHaveBeenCalled();
});

test('the time for which the phone was stuck does not count, since a finger may have left meanwhile', () => {
  const frames: FrameRequestCallback[] = [];
  // Frames are collected instead of run, and each test calls them with a time of its own. `push`
  // returns the new length, which serves as the handle of the request.
  jest.spyOn(globalThis, 'requestAnimationFrame').mockImplementation((frame) => frames.push(frame));
  render(button());
  finger('pressIn');
  act(() => frames.pop()!(0));
  // A jump of a whole minute between two frames. Were it counted, the hold would be over at once.
  act(() => frames.pop()!(60_000));
  act(() => frames.pop()!(60_016));
  finger('pressOut');
  expect(onComplete).not.toHaveBeenCalled();
});

test('a phone that draws two frames a second is slow, and not stuck', () => {
  const frames: FrameRequestCallback[] = [];
  jest.spyOn(globalThis, 'requestAnimationFrame').mockImplementation((frame) => frames.push(frame));
  render(button());
  finger('pressIn');
  // Seven frames from 0 to 3000, each 500 ms after the last. The call is optional because no
  // further frame need be waiting once the hold is complete.
  for (let now = 0; now <= 3000; now += 500) act(() => frames.pop()?.(now));
  expect(onComplete).toHaveBeenCalledTimes(1);
});

test('a screen reader or a key, which cannot hold, presses once', () => {
  render(button());
  // Neither `touches` nor `detail` is there, which is how the button knows a press without a
  // finger; it then completes at once, without any time passing.
  fireEvent(screen.getByTestId('hold'), 'click', { nativeEvent: { target: 7 } });
  expect(onComplete).toHaveBeenCalledTimes(1);
});

test('a phone that cannot shake ends the shift all the same', () => {
  jest.spyOn(haptics, 'impact').mockImplementation();
  jest.spyOn(haptics, 'notification').mockImplementation();
  // At 400 ms the default duration would still be running, so this also shows that `duration` is
  // followed.
  render(button({ duration: 300 }));
  finger('pressIn');
  wait(400);
  expect(onComplete).toHaveBeenCalledTimes(1);
});
