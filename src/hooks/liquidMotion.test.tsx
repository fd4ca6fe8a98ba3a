/*
 * Tests how a phone's memory and API level choose its motion tier, and when ambient motion stops.
 * The platform modules are mocked, and a small component prints the provider's answer so that it
 * can be read from the screen.
 */
import { act, render, screen } from '@testing-library/react-native';
import { AccessibilityInfo, Text } from 'react-native';
import { type AppStateName, appState } from '#platform/appState';
import { device } from '#platform/device';
import { LiquidMotionProvider, resolvePerfTier, useLiquidMotion } from './liquidMotion';

const GIBIBYTE = 1024 ** 3;
/**
 * Taken before any mock is set, so that runOn changes the memory alone and keeps the other fields.
 */
const hardware = device.hardware();

function runOn(totalMemoryBytes: number | null, apiLevel: number | null): void {
  jest.spyOn(device, 'hardware').mockReturnValue({ ...hardware, totalMemoryBytes });
  jest.spyOn(device, 'os').mockReturnValue({ name: 'android', version: null, apiLevel });
}

function Answer() {
  return <Text testID="motion">{String(useLiquidMotion().motionEnabled)}</Text>;
}

// One low figure is enough for 'static': 3.5 GiB fails despite level 33, and level 29 despite 8
// GiB. A figure that is null does not count against the phone.
test.each([
  [3.5 * GIBIBYTE, 33, 'static'],
  [8 * GIBIBYTE, 29, 'static'],
  [8 * GIBIBYTE, 34, 'full'],
  [null, 31, 'full'],
  [null, null, 'full'],
])('a phone with %p bytes and API level %p is %s', (memory, apiLevel, tier) => {
  runOn(memory, apiLevel);
  expect(resolvePerfTier()).toBe(tier);
});

test('a phone that does not answer gets full motion', () => {
  jest.spyOn(device, 'hardware').mockImplementation(() => {
    throw new Error('no such module');
  });
  expect(resolvePerfTier()).toBe('full');
});

test('ambient motion rests in the background and for a worker who wants less of it', async () => {
  runOn(null, null);
  let tellState: (state: AppStateName) => void = () => undefined;
  jest.spyOn(appState, 'subscribe').mockImplementation((listener) => {
    tellState = listener;
    return () => undefined;
  });
  render(
    <LiquidMotionProvider>
      <Answer />
    </LiquidMotionProvider>,
  );
  // Lets the promises begun on mounting settle before the first look.
  await act(async () => undefined);
  const moves = () => screen.getByTestId('motion').props.children;
  expect(moves()).toBe('true');
  act(() => tellState('background'));
  expect(moves()).toBe('false');
  act(() => tellState('active'));
  expect(moves()).toBe('true');
  // Takes the listener from the latest subscription, so the reduced-motion one must be the last
  // that the provider adds.
  const [, tellReducedMotion] = jest.mocked(AccessibilityInfo.addEventListener).mock.lastCall!;
  act(() => (tellReducedMotion as unknown as (reduced: boolean) => void)(true));
  expect(moves()).toBe('false');
});
