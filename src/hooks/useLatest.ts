import { type RefObject, useLayoutEffect, useRef } from 'react';

/** The value of the newest drawing, for handlers that are made only once. */
export function useLatest<T>(value: T): RefObject<T> {
  const latest = useRef(value);
  useLayoutEffect(() => {
    latest.current = value;
  });
  return latest;
}
