import { useEffect, useState } from 'react';
import { StyleSheet, View } from 'react-native';
import { timers } from '@/utils/time';
import { decorative } from './Icon';

/** As long as Android waits for the second of two taps, and a little more for a phone that draws slowly. */
const FIRST_MOMENT_MS = 400;

/** The last thing in a window that opens by itself: it catches the tap that was meant for the page below. */
export function FirstMoment() {
  const [isOver, setOver] = useState(false);
  useEffect(() => {
    const timer = timers.setTimeout(() => setOver(true), FIRST_MOMENT_MS);
    return () => timers.clearTimeout(timer);
  }, []);
  return !isOver && <View {...decorative} onStartShouldSetResponder={() => true} style={StyleSheet.absoluteFill} />;
}
