import type { Value } from 'convex/values';

export type Fault =
  /** The request is served; its answer waits until the rule is lifted. */
  | { do: 'hold' }
  | { do: 'delay'; ms: number }
  /** No answer ever comes. The change was made, unless the request itself is lost. */
  | { do: 'drop'; lost?: 'answer' | 'request' }
  /** For paths only: the request is served, and the connection breaks in the middle of the answer's body. */
  | { do: 'cut' }
  /** The function is run; its `results` come without the one at this place, as a batch that lacks a receipt. */
  | { do: 'omit'; result: number }
  /** Nothing is run. A function fails with this data or text, a path with a status of 500. */
  | { do: 'fail'; message?: string; data?: Value }
  /** Nothing is run. `status` counts for paths only. */
  | { do: 'answer'; body: unknown; status?: number }
  /** As if this deployment had no such function or path. */
  | { do: 'hide' };

export interface FaultRule {
  /** "timeEntries:checkIn" or "/auth/worker/login"; "*" for whatever is asked, as on a network that lets nothing through. */
  target: string;
  fault: Fault;
  /** How many requests it meets; all of them when left out. */
  times?: number;
  /** It meets only mutations whose arguments, as JSON, hold this text. */
  mentioning?: string;
}

interface StandingRule extends FaultRule {
  id: number;
  left: number;
}

/** What is made to go wrong, and the answers that wait for it to be over. */
export class Faults {
  private rules: StandingRule[] = [];
  private held: { rule: number; send: () => void }[] = [];
  private count = 0;

  constructor(private readonly onChange: (target: string) => void) {}

  add(rule: FaultRule): number {
    this.count += 1;
    this.rules.push({ ...rule, id: this.count, left: rule.times ?? Number.POSITIVE_INFINITY });
    this.onChange(rule.target);
    return this.count;
  }

  /** Ends one rule, or all, and sends the answers it held. */
  lift(id?: number): void {
    const ended = (rule: number) => id === undefined || rule === id;
    const targets = this.rules.filter((rule) => ended(rule.id)).map((rule) => rule.target);
    this.rules = this.rules.filter((rule) => !ended(rule.id));
    const released = this.held.filter((answer) => ended(answer.rule));
    this.held = this.held.filter((answer) => !ended(answer.rule));
    for (const answer of released) answer.send();
    for (const target of new Set(targets)) this.onChange(target);
  }

  list(): FaultRule[] {
    return this.rules.filter((rule) => rule.left > 0);
  }

  /** The fault that this request meets, if any. */
  meet(target: string, args: unknown = null): Meeting {
    const isMet = ({ mentioning }: FaultRule) => !mentioning || JSON.stringify(args).includes(mentioning);
    const rule = this.rules.find(
      (candidate) => ['*', target].includes(candidate.target) && candidate.left > 0 && isMet(candidate),
    );
    if (!rule) return { fault: null, answer: (send) => send() };
    rule.left -= 1;
    return { fault: rule.fault, answer: (send) => this.answer(rule, send) };
  }

  private answer(rule: StandingRule, send: () => void): void {
    if (rule.fault.do === 'drop') return;
    if (rule.fault.do === 'hold') this.held.push({ rule: rule.id, send });
    else if (rule.fault.do === 'delay') setTimeout(send, rule.fault.ms).unref();
    else send();
  }
}

export interface Meeting {
  fault: Fault | null;
  /** Sends the answer now, later or never. */
  answer(send: () => void): void;
}
