/** One operation of which a phone takes the first road where `isFirst` holds, and else the second. Asked at each call. */
export function either<Args extends unknown[], Answer>(
  isFirst: () => boolean,
  first: (...args: Args) => Answer,
  second: (...args: Args) => Answer,
): (...args: Args) => Answer {
  return (...args) => (isFirst() ? first : second)(...args);
}
