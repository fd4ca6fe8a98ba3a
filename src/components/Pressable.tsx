import { useLayoutEffect, useRef } from 'react';
// biome-ignore lint/style/noRestrictedImports: this is the button that all others are made from
import { type GestureResponderEvent, type PressableProps, Pressable as ToolkitPressable } from 'react-native';
import { phoneTime } from '@/utils/time';

/** How far from the first of two taps the second may fall. */
const SAME_SPOT = 30;
/** For so long after a button has changed, a finger still means the one before it. */
const SECOND_TAP_MS = 500;

/** Where two buttons take each other's place React often makes one of them, and only their names differ. */
interface SeenButton {
  /** When it came, was given another name, or went. */
  changedAt: number;
}

interface Tap {
  button: SeenButton;
  x: number;
  y: number;
  heardAt: number;
  /** By the touch screen: a slow phone hears of it late. A browser does not tell. */
  touchedAt: number;
}

let lastTap: Tap | null = null;

/**
 * Whoever taps a button twice, to be sure, means that button: a tap presses nothing that has just come under the finger.
 * All buttons are made from this one.
 */
export function Pressable({ onPress, ...props }: PressableProps) {
  const button = useRef<SeenButton>({ changedAt: 0 }).current;
  // Of a name only the figures change by themselves: hours, a distance, a count.
  const name = props.accessibilityLabel?.replace(/\d+/g, '');
  // biome-ignore lint/correctness/useExhaustiveDependencies: with another name it is another button
  useLayoutEffect(() => {
    const change = () => {
      button.changedAt = phoneTime.monotonic();
    };
    change();
    return change;
  }, [name]);
  return <ToolkitPressable {...props} onPress={onPress && ((event) => isMeant(event, button) && onPress(event))} />;
}

function isMeant(event: GestureResponderEvent, button: SeenButton): boolean {
  if (!isByFinger(event)) return true;
  const { pageX: x, pageY: y, timestamp: touchedAt } = event.nativeEvent;
  const tap = { button, x, y, heardAt: phoneTime.monotonic(), touchedAt };
  if (lastTap && isSecondOf(lastTap, tap)) return false;
  lastTap = tap;
  return true;
}

/** A mouse, a key and a screen reader press nothing twice to be sure, nor does a test that presses without an event. */
const isByFinger = (event?: GestureResponderEvent) =>
  !!event && ('touches' in event.nativeEvent || (event.nativeEvent as PointerEvent).pointerType === 'touch');

function isSecondOf(first: Tap, tap: Tap): boolean {
  if (Math.hypot(tap.x - first.x, tap.y - first.y) > SAME_SPOT) return false;
  const changedAt = Math.max(first.button.changedAt, tap.button.changedAt);
  if (changedAt < first.heardAt) return false;
  return tap.heardAt - changedAt < SECOND_TAP_MS || tap.touchedAt - first.touchedAt < SECOND_TAP_MS;
}
