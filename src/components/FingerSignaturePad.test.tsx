/*
 * Calls the pad's grant handler directly and checks both its answer and that the touch already
 * draws, before any movement.
 */
import { fireEvent, render, screen } from '@testing-library/react-native';
import { FingerSignaturePad } from './FingerSignaturePad';

test('a stroke stays the pad’s: Android’s scroll view keeps its hands off only when the touch is answered with true', () => {
  const onDraw = jest.fn();
  render(
    <FingerSignaturePad strokes={[]} onDraw={onDraw} onClear={jest.fn()} onDrawingChange={jest.fn()} testID="pad" />,
  );
  const touch = { nativeEvent: { locationX: 0, locationY: 0 } };
  expect(fireEvent(screen.getByTestId('pad'), 'responderGrant', touch)).toBe(true);
  expect(onDraw).toHaveBeenCalled();
});
