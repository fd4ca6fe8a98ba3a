/*
 * Checks which of the duty buttons is filled green, as that is the one a worker will press without
 * reading. The hook behind the controls is replaced, so each row of the table sets a prompt and
 * names the labels that must be green.
 */
import { screen } from '@testing-library/react-native';
import { StyleSheet, type ViewStyle } from 'react-native';
import { GN_ACCENTS } from '@/theme/ink';
import { showSignedIn } from '../testing';
import { AttendanceDutyControls } from './AttendanceDutyControls';
import type { AttendanceDutyPrompt } from './dutyPrompt';

/**
 * Read only when the hook is called, so a test can set it after the mock is in place. Jest lets a
 * mock factory use an outer variable only if its name begins with 'mock'.
 */
let mockPrompt: Partial<AttendanceDutyPrompt>;
jest.mock('./useDutyControls', () => ({ useDutyControls: () => ({ prompt: mockPrompt, native: {} }) }));

test.each<[string, Partial<AttendanceDutyPrompt>, string[]]>([
  ['in his hours', {}, []],
  ['who is asked at their end whether he goes on', { nearBoundary: true, canContinue: true }, ['Am terminat']],
  ['who goes on', { nearBoundary: true, confirmed: true }, []],
  ['whom the phone no longer follows', { nearBoundary: true, stopped: true }, ['Reiau munca']],
])('the green button of a worker %s is %j', async (_, prompt, green) => {
  mockPrompt = prompt;
  await showSignedIn(<AttendanceDutyControls active onFinish={jest.fn()} state="ready" />);
  // The style may be a nested array, so it is flattened before its background is compared.
  const isGreen = (style: ViewStyle) => StyleSheet.flatten(style).backgroundColor === GN_ACCENTS.lime;
  const buttons = screen.getAllByRole('button').filter(({ props }) => isGreen(props.style));
  expect(buttons.map(({ props }) => props.accessibilityLabel)).toEqual(green);
});
