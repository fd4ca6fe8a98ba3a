/*
 * Holds the animated values of a popup and three ways to drive them: jump to the end, enter in
 * stages, or leave. Whoever draws the popup binds the values to its styles and calls the three.
 */
import { useMemo, useState } from 'react';
import { Animated } from 'react-native';
import { move } from '../../motion';

const GENTLE = { damping: 15, stiffness: 150 };

/**
 * Milliseconds. A popup removed sooner is cut off while leaving.
 */
export const LEAVING_MS = 200;

/** A later showing goes on from where the last one left these values. */
export function usePopupMotion() {
  const [values] = useState(() => ({
    backdrop: new Animated.Value(0),
    card: new Animated.Value(0),
    cardScale: new Animated.Value(0.8),
    cardOffset: new Animated.Value(50),
    icon: new Animated.Value(0),
    texts: new Animated.Value(0),
    reward: new Animated.Value(0),
    rewardOffset: new Animated.Value(10),
  }));
  return useMemo(() => {
    const { backdrop, card, cardScale, cardOffset, icon, texts, reward, rewardOffset } = values;
    // A new movement stops the one already running on the same value. By default that would halt
    // the whole group, so leaving early would freeze the texts halfway.
    const together = (movements: Animated.CompositeAnimation[]) =>
      Animated.parallel(movements, { stopTogether: false }).start();
    return {
      ...values,
      showAtOnce() {
        for (const value of [backdrop, card, cardScale, icon, texts, reward]) value.setValue(1);
        for (const offset of [cardOffset, rewardOffset]) offset.setValue(0);
      },
      // The stages overlap: the card at once, the icon after 200 ms, the texts after 350 and the
      // reward after 500.
      enter: () =>
        together([
          move(backdrop, 1, { duration: 300 }),
          move(card, 1, { duration: 200 }),
          move(cardScale, 1, GENTLE),
          move(cardOffset, 0, GENTLE),
          Animated.sequence([
            move(icon, 1.2, { delay: 200, damping: 10, stiffness: 200 }),
            move(icon, 1, { damping: 10, stiffness: 150 }),
          ]),
          move(texts, 1, { delay: 350, duration: 300 }),
          move(reward, 1, { delay: 500, duration: 300 }),
          move(rewardOffset, 0, { delay: 500, ...GENTLE }),
        ]),
      leave() {
        const quickly = { duration: LEAVING_MS };
        together([move(backdrop, 0, quickly), move(card, 0, quickly), move(cardScale, 0.9, quickly)]);
      },
    };
  }, [values]);
}
