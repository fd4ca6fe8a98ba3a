export type CircularBuffer<T> = ReturnType<typeof createCircularBuffer<T>>;

/** Holds the newest values in a fixed ring, oldest first. */
export function createCircularBuffer<T>(capacity: number) {
  const slots = new Array<T>(capacity);
  let pushed = 0;
  const length = () => Math.min(pushed, capacity);
  const at = (place: number) =>
    place >= 0 && place < length() ? slots[(pushed - length() + place) % capacity] : undefined;
  const toArray = () => Array.from({ length: length() }, (_, place) => at(place)!);
  return {
    get length() {
      return length();
    },
    push(value: T) {
      slots[pushed++ % capacity] = value;
    },
    clear() {
      pushed = 0;
    },
    at,
    toArray,
    map: <Result>(change: (value: T, index: number) => Result) => toArray().map((value, index) => change(value, index)),
    [Symbol.iterator]: () => toArray()[Symbol.iterator](),
  };
}
