// The phone's engine has ES2022, and of later editions only this. It lacks `toSorted`, `Object.groupBy`,
// `Promise.withResolvers`, the iterator helpers, and the global `crypto`, which noble's `randomBytes` needs.

interface LaterArrayMethods<T> {
  findLast<Found extends T>(isIt: (value: T, index: number) => value is Found): Found | undefined;
  findLast(isIt: (value: T, index: number) => unknown): T | undefined;
  findLastIndex(isIt: (value: T, index: number) => unknown): number;
  toReversed(): T[];
}

interface Array<T> extends LaterArrayMethods<T> {}
interface ReadonlyArray<T> extends LaterArrayMethods<T> {}
