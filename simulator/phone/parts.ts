/*
 * Gives the parts one signature for getting named, kept state.
 */
import type { Kept } from './kept';

export type Keep = <Value>(name: string, initial: Value) => Kept<Value>;
