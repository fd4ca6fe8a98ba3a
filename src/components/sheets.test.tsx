/*
 * Compares three sheets that share behaviour but differ in height, padding, icon size and the way
 * they close, then checks where a sheet ends up after it has slid out. The first test reads the
 * drawn styles and calls the touch handlers directly. The second watches the animated values to
 * see whether the sheet is put back.
 */
import { fireEvent, render, screen, waitFor } from '@testing-library/react-native';
import { type ReactElement, useState } from 'react';
import { Animated, ScrollView, StyleSheet, type ViewProps } from 'react-native';
import { SafeAreaProvider } from 'react-native-safe-area-context';
import { Icon } from './Icon';
import { Modal } from './Modal';
import { SitePickerSheet } from './pontaj/SitePickerSheet';
import { Phone } from './testing';
import { WorkerSheet } from './WorkerSheet';

const metrics = { frame: { x: 0, y: 0, width: 360, height: 1334 }, insets: { top: 40, right: 0, bottom: 30, left: 0 } };

/** A finger moves down on it. Answers whether the sheet comes with it. */
function isPulledAway({
  onMoveShouldSetResponderCapture: notes,
  onMoveShouldSetResponder: answers,
}: ViewProps): boolean {
  // One touch that goes from 0 to 40 down the page with no sideways move. The capture handler has
  // to run first, because it takes note of the move that the second handler then judges.
  const finger = { touchActive: true, currentTimeStamp: 1, previousPageX: 0, previousPageY: 0, currentPageX: 0 };
  const touchBank = [{ ...finger, currentPageY: 40 }];
  const touchHistory = { numberActiveTouches: 1, indexOfSingleActiveTouch: 0, mostRecentTimeStamp: 1, touchBank };
  notes!({ touchHistory } as never);
  return answers!({ touchHistory } as never);
}

type Opened = (onClose: () => void) => ReactElement;
const sheet: Opened = (onClose) => <WorkerSheet scrollable visible title="Ziua" onClose={onClose} />;
const modal: Opened = (onClose) => <Modal isOpen size="xl" title="Ziua" onClose={onClose} />;
const picker: Opened = (onClose) => <SitePickerSheet isOpen matches={[]} onClose={onClose} onPick={jest.fn()} />;

test.each([
  ['sheet', sheet, { tallest: 0.8, below: 38, cross: 24, isPulledAway: true, closesAtOnce: false }],
  ['larger sheet', modal, { tallest: 0.85, below: 54, cross: 20, isPulledAway: true, closesAtOnce: true }],
  ['choice of a site', picker, { tallest: 0.75, below: 38, cross: 24, isPulledAway: false, closesAtOnce: false }],
])('a %s has its own height and edges, and closes in its own way', async (_, open, expected) => {
  const onClose = jest.fn();
  render(<SafeAreaProvider initialMetrics={metrics}>{open(onClose)}</SafeAreaProvider>);
  // The string type keeps only host elements, since a component around the panel can carry the
  // same prop.
  const [panel] = screen.root.findAll(({ type, props }) => typeof type === 'string' && props.accessibilityViewIsModal);
  // A panel with a fixed height has no maximum, so its height stands in for it. Divided by the
  // frame, 1,067.2 of 1,334 gives 0.8.
  const { height, maxHeight = height } = StyleSheet.flatten(panel!.props.style);
  const [beside] = screen.getAllByLabelText('Închide', { includeHiddenElements: true });
  fireEvent.press(beside!);
  // Read right after the press, with no wait between, so `closesAtOnce` separates a sheet that
  // closes at once from one that calls back later.
  expect({
    tallest: Number((maxHeight / metrics.frame.height).toFixed(3)),
    below: StyleSheet.flatten(screen.UNSAFE_getByType(ScrollView).props.contentContainerStyle).paddingBottom,
    cross: screen.UNSAFE_getByType(Icon).props.size,
    isPulledAway: isPulledAway(panel!.props),
    closesAtOnce: onClose.mock.calls.length === 1,
  }).toEqual(expected);
  // Whichever way it closes, the owner must be told exactly once.
  await waitFor(() => expect(onClose).toHaveBeenCalledTimes(1));
});

/**
 * With `isKept` the state stays true after the close, as for an owner that refuses to let the
 * sheet go.
 */
function Owner({ onClose, isKept }: { onClose: () => void; isKept: boolean }) {
  const [isOpen, setOpen] = useState(true);
  const close = () => {
    onClose();
    setOpen(isKept);
  };
  return <WorkerSheet visible={isOpen} title="Ziua" onClose={close} />;
}

test.each([
  ['stays below the edge while its owner closes it', false],
  ['is back in its place where its owner keeps it', true],
])('a sheet that has slid out %s', async (_, isKept) => {
  const place = jest.spyOn(Animated.Value.prototype, 'setValue');
  // Calls made while sliding out are forgotten at the moment of closing, so only a placement after
  // it is counted.
  const onClose = jest.fn(() => place.mockClear());
  render(<Owner onClose={onClose} isKept={isKept} />, { wrapper: Phone });
  fireEvent.press(screen.getAllByLabelText('Închide', { includeHiddenElements: true })[0]!);
  await waitFor(() => expect(onClose).toHaveBeenCalled());
  // The kept sheet must be set back to 0; the other must leave the tree without any value having
  // been set since the close.
  if (isKept) await waitFor(() => expect(place).toHaveBeenCalledWith(0));
  else await waitFor(() => expect(screen.queryByText('Ziua')).toBeNull());
  expect([place.mock.calls.length > 0, screen.queryByText('Ziua') !== null]).toEqual([isKept, isKept]);
  // The spy sits on the shared prototype and would otherwise carry over into the next case.
  place.mockRestore();
});
