/*
 * Keeps the back key handlers newest first and offers a press to each in turn until one takes it.
 */
import type { BackKeyPort } from '../backKey/backKey.types';

let handlers: { takes(): boolean }[] = [];

/** Answers whether a screen took the key. */
export const offerBackKey = (): boolean => handlers.some(({ takes }) => takes());

export const simulatedBackKey: BackKeyPort = {
  subscribe(takes) {
    const own = { takes };
    handlers = [own, ...handlers];
    return () => {
      // Compares the wrapper object, so a function subscribed twice loses only this one entry.
      handlers = handlers.filter((handler) => handler !== own);
    };
  },
};
