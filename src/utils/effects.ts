type Stop = () => void;

/** Something that goes on while a view shows the same, and is then begun anew. */
export interface Effect<View> {
  name: string;
  /** The effect is stopped and started anew whenever one of these changes; without them it starts once. */
  watches?: (view: View) => readonly unknown[];
  start: (view: View) => Stop | undefined;
}

interface Run {
  watched: readonly unknown[];
  stop: Stop | undefined;
}

/** Runs effects in their order. One that cannot start keeps none of the others from it. */
export class Effects<View> {
  private readonly runs = new Map<Effect<View>, Run>();

  constructor(
    private readonly effects: readonly Effect<View>[],
    private readonly reportFailure: (effect: string, error: unknown) => void,
  ) {}

  /** To be told of every change of the view. */
  show(view: View): void {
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

  private end(effect: Effect<View>): void {
    const stop = this.runs.get(effect)?.stop;
    this.runs.delete(effect);
    if (stop) this.guard(effect, stop);
  }

  private guard({ name }: Effect<View>, run: () => void): void {
    try {
      run();
    } catch (error) {
      this.reportFailure(name, error);
    }
  }
}
