import { goOnLiving, type LivedSoFar } from '../../testing/heldLife';
import { endJavaScript } from '../../testing/scenario';
import type { HandedIn } from './desk';
import type { Site, Worker } from './story';
import { tell } from './story';

/** A visit as its worker remembers it: each end lies between two moments. */
export interface Visit {
  worker: Worker;
  site: Site;
  came: [from: number, until: number];
  left: [from: number, until: number] | null;
  /** He forgot to end it, and a phone whose clock was set meanwhile had not cut it when he went: it may have noticed that. */
  mayEnd?: [from: number, until: number];
}

export interface Progress extends LivedSoFar {
  steps: number;
  /** When the present step began, in whichever process. */
  stepBegan: number;
  /** Whose phone it is. */
  worker: Worker;
  visits: Visit[];
  papers: HandedIn[];
  /** The phone was switched off, and the next process is the first after it. */
  wasSwitchedOff: boolean;
  /** When somebody last set the phone's clock. */
  clockSetAt: number;
}

export const MONDAY_MORNING = Date.UTC(2026, 5, 15, 3, 0, 0);

const BEGINNING: Progress = {
  lives: 0,
  now: MONDAY_MORNING,
  steps: 0,
  stepBegan: MONDAY_MORNING,
  worker: 'ion',
  visits: [],
  papers: [],
  wasSwitchedOff: false,
  clockSetAt: 0,
};

/** One process of the phone goes on where the one before it died. */
export async function goOn(number: number, isToldAloud: boolean) {
  const { progress, time, keep } = goOnLiving(BEGINNING, number, isToldAloud);
  const story = tell(number);
  const { steps } = story;
  const finishStep = () => {
    progress.steps += 1;
    progress.stepBegan = time.now();
    keep();
  };
  const { startLife } = await import('./life');
  const life = await startLife(story, time, progress, () => {
    finishStep();
    endJavaScript();
  });
  return {
    life,
    time,
    progress,
    /** Up to that step, or to the end of the story. */
    async play(end = steps.length): Promise<void> {
      while (progress.steps < end) {
        const step = steps[progress.steps]!;
        console.log(`\n${new Date(time.now()).toISOString()} ${JSON.stringify(step)}`);
        progress.wasSwitchedOff = step.do === 'switchPhoneOffAndOn';
        if (step.do !== 'switchPhoneOffAndOn') await life.take(step);
        finishStep();
        if (progress.wasSwitchedOff) process.kill(process.pid, 'SIGKILL');
      }
    },
  };
}

/** Plays the whole story, and answers what there is in the end. */
export async function live(number: number, isToldAloud: boolean) {
  const { life, progress, play } = await goOn(number, isToldAloud);
  await play();
  return { visits: progress.visits, papers: progress.papers, ...(await life.end(MONDAY_MORNING)) };
}
