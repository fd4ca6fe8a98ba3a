import { logStartupError } from '../../services/startupCrashLogger';
import type { AuthState } from '../../store/authStore';
import type { NavigationState } from '../navigation';
import type { StartupHandoff } from '../startupHandoff';

/** What the root navigator shows at the moment. */
export interface ShellView {
  session: AuthState;
  /** False while the brand screen or the update gate takes the place of the screens. */
  hasScreens: boolean;
  pathname: string | null;
  navigation: NavigationState | null;
  handoff: StartupHandoff | null;
}

type Stop = () => void;

export interface StartupEffect {
  name: string;
  /** The effect is stopped and started anew whenever one of these changes; without them it starts once. */
  watches?: (view: ShellView) => readonly unknown[];
  start: (view: ShellView) => Stop | undefined;
}

interface Run {
  watched: readonly unknown[];
  stop: Stop | undefined;
}

/** Runs the effects in their order, as long as the application is open. */
export class StartupEffects {
  private readonly runs = new Map<StartupEffect, Run>();

  constructor(private readonly effects: readonly StartupEffect[]) {}

  /** To be told of every change of the view. */
  show(view: ShellView): void {
    const due = this.effects.flatMap((effect) => {
      const watched = effect.watches?.(view) ?? [];
      const earlier = this.runs.get(effect)?.watched;
      return earlier && watched.every((value, place) => Object.is(value, earlier[place])) ? [] : [{ effect, watched }];
    });
    for (const { effect } of due) this.end(effect);
    for (const { effect, watched } of due) {
      const run: Run = { watched, stop: undefined };
      this.runs.set(effect, run);
      this.guard(effect, () => {
        run.stop = effect.start(view);
      });
    }
  }

  stop(): void {
    for (const effect of this.effects) this.end(effect);
  }

  private end(effect: StartupEffect): void {
    const stop = this.runs.get(effect)?.stop;
    this.runs.delete(effect);
    if (stop) this.guard(effect, stop);
  }

  /** One service that cannot start keeps none of the others from it. */
  private guard({ name }: StartupEffect, run: () => void): void {
    try {
      run();
    } catch (error) {
      logStartupError('startup_effect_failed', error, { effect: name });
    }
  }
}
