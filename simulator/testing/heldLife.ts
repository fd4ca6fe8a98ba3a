import { existsSync, openSync, readFileSync, writeSync } from 'node:fs';
import { join } from 'node:path';
import { writeFileAtomically } from '@/platform/node/atomicWrite';
import { phoneFolder } from '@/platform/node/phoneFolder';
import { holdChance, holdTime } from './heldTime';

/** How far it has come, whatever the processes remember of it. */
export interface LivedSoFar {
  lives: number;
  now: number;
}

/**
 * One process of a phone goes on where the one before it died, on held time and chance. To be called before anything of
 * the application is loaded.
 */
export function goOnLiving<Progress extends LivedSoFar>(beginning: Progress, seed: number, isToldAloud: boolean) {
  if (!isToldAloud) for (const way of ['error', 'warn', 'info', 'log'] as const) console[way] = () => undefined;
  const path = join(phoneFolder(), 'progress.json');
  const progress: Progress = existsSync(path) ? JSON.parse(readFileSync(path, 'utf8')) : beginning;
  progress.lives += 1;
  const clockPath = join(phoneFolder(), 'now');
  // A process takes its time to start, and time never goes back because one died.
  const startAt = progress.lives > 1 ? Number(readFileSync(clockPath, 'utf8')) + 1000 : progress.now;
  // Time moves tens of thousands of times in a life, and each time a new file would cost more than what comes due then.
  const clock = openSync(clockPath, 'w');
  const keepTime = (now: number) => writeSync(clock, `${now}`.padEnd(20), 0);
  keepTime(startAt);
  const time = holdTime(startAt, keepTime);
  holdChance(seed * 1000 + progress.lives);
  const keep = () => writeFileAtomically(path, JSON.stringify({ ...progress, now: time.now() }));
  keep();
  return { progress, time, keep };
}
