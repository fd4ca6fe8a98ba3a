import { existsSync, mkdirSync, renameSync } from 'node:fs';
import { join } from 'node:path';
import type { Keep } from './parts';

/** What the application and its native core have stored. Time, place, network and permissions stay with the worker. */
const STORED = ['databases', 'documents', 'cache', 'keyValue', 'secure', 'startupTrail', 'attendanceCore'];

/** The phones that the worker has had. One is in use; the others lie switched off in a drawer. */
export function createHandsets(keep: Keep, folder: string, whileSwitchedOff: (work: () => void) => Promise<void>) {
  const handsets = keep('handsets', { inUse: 1, count: 1 });
  const drawerOf = (number: number) => join(folder, 'drawer', String(number));

  function move(from: string, to: string): void {
    mkdirSync(to, { recursive: true });
    for (const name of STORED) if (existsSync(join(from, name))) renameSync(join(from, name), join(to, name));
  }

  const changeTo = (number: number) =>
    whileSwitchedOff(() => {
      const { inUse, count } = handsets.value;
      move(folder, drawerOf(inUse));
      move(drawerOf(number), folder);
      mkdirSync(join(folder, 'cache'), { recursive: true });
      handsets.set({ inUse: number, count: Math.max(count, number) });
    });

  return {
    state: () => handsets.value,
    /** A new phone: empty storage, and with it another install key and device id. */
    replace: () => changeTo(handsets.value.count + 1),
    async takeUp(number: number) {
      if (!Number.isInteger(number) || number < 1 || number > handsets.value.count)
        throw new Error('There is no such phone');
      await changeTo(number);
    },
  };
}
