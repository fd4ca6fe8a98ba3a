/*
 * Lives a numbered day happening by happening, over as many processes as it takes. The place
 * reached stands in the progress, which is kept before and after each happening, so that the next
 * process goes on from there. The differences are answered once the last happening is over and the
 * workday has ended.
 */
import { goOnLiving } from '../../testing/heldLife';
import { tell } from './day';
import { beginningOf } from './truth';
import type { Progress } from './workday';

// As it is installed: it draws in half the time.
process.env.NODE_ENV = 'production';

const BEGINNING: Omit<Progress, 'now'> = {
  lives: 0,
  happened: 0,
  truth: { stays: [], orders: [], endings: [], daysOff: [] },
  began: null,
  isLeftToHimself: false,
  hasToStayAway: false,
  differences: [],
};

/** On the kiosk's phone. */
export async function openKiosk(site: { _id: string; name: string }) {
  const { beginWithRestingTimers } = await import('./background');
  await beginWithRestingTimers();
  const { startKiosk } = await import('./kiosk');
  return startKiosk(site);
}

/** Lives through the whole day, and answers what does not agree. */
export async function live(number: number, isToldAloud: boolean) {
  const day = tell(number);
  const beginning = { ...BEGINNING, now: beginningOf(day.shift) + 6 * 3_600_000 };
  const { progress, time, keep } = goOnLiving(beginning, number, isToldAloud);
  const { startWorkday } = await import('./workday');
  const workday = await startWorkday(day, time, progress);
  while (progress.happened < day.happenings.length) {
    const happening = day.happenings[progress.happened]!;
    await workday.waitUntil(happening.at);
    console.log(`\n${happening.at} ${JSON.stringify(happening)}${progress.began ? ', once more' : ''}`);
    // Where a process died during a happening, the next one takes it again and leaves its first
    // beginning as it was.
    progress.began ??= time.now();
    keep();
    if (happening.do !== 'endApplication') await workday.take(happening);
    progress.happened += 1;
    progress.began = null;
    keep();
    // By now it is counted and kept: after ending at happening 4 the next process starts with 5,
    // instead of ending itself at 4 again.
    if (happening.do === 'endApplication') process.kill(process.pid, 'SIGKILL');
  }
  await workday.end();
  return progress.differences;
}
