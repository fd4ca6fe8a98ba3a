import { countFrom } from './elapsedTime';
import {
  fromPlainError,
  type MessageFromPhone,
  type MessageToPhone,
  type PhoneEvents,
  type PhoneQuestions,
  type PhoneServices,
  type PhoneState,
  toPlainError,
} from './protocol';

type Question = keyof PhoneQuestions;
type Handler = (data: never) => unknown;

/** A busy page hears of the time late. Were that delay lost, all that the core says would seem to lie in the future. */
const countOnFrom = ({ elapsedMs, toldAt }: PhoneState['time']) =>
  countFrom(elapsedMs + Math.max(0, Date.now() - toldAt));

interface Call {
  service: string;
  since: number;
  done(value: unknown): void;
  fail(error: Error): void;
}

/** The application's end of its connection to the simulated phone. */
export class PhoneLink {
  readonly services: PhoneServices;
  private lastCall = 0;
  private readonly calls = new Map<number, Call>();
  private readonly listeners = new Map<string, Set<Handler>>();
  private readonly handlers = new Map<Question, Handler>();
  private heldWork: MessageFromPhone[] = [];
  private elapsed: () => number;

  constructor(
    private readonly send: (message: MessageToPhone) => void,
    readonly state: PhoneState,
    /** Work can arrive while the application still loads: then it waits for the first task to be registered. */
    private readonly holdsEarlyWork = false,
  ) {
    this.elapsed = countOnFrom(state.time);
    this.services = new Proxy({} as PhoneServices, {
      get: (_, service: string) =>
        new Proxy(
          {},
          {
            get:
              (_, operation: string) =>
              (...args: unknown[]) =>
                this.call(service, operation, args),
          },
        ),
    });
  }

  /** Milliseconds since the phone was switched on. */
  elapsedRealtime(): number {
    return this.elapsed();
  }

  /** Since when each question is open. The databases are not meant: no time limit ends the wait for them. */
  openQuestions(): number[] {
    return [...this.calls.values()].filter(({ service }) => service !== 'databases').map(({ since }) => since);
  }

  on<Name extends keyof PhoneEvents>(name: Name, listener: (data: PhoneEvents[Name]) => void): () => void {
    return this.listen(`event ${name}`, listener);
  }

  onState<Name extends keyof PhoneState>(name: Name, listener: (value: PhoneState[Name]) => void): () => void {
    return this.listen(`state ${name}`, listener);
  }

  /** One handler a question; the last one counts. */
  answer<Name extends Question>(
    question: Name,
    handler: (
      data: PhoneQuestions[Name]['data'],
    ) => PhoneQuestions[Name]['answer'] | Promise<PhoneQuestions[Name]['answer']>,
  ): void {
    this.handlers.set(question, handler);
    const held = this.heldWork;
    this.heldWork = [];
    for (const message of held) this.receive(message);
  }

  receive(message: MessageFromPhone): void {
    if ('reply' in message) {
      const call = this.calls.get(message.reply);
      this.calls.delete(message.reply);
      if (message.error) call?.fail(fromPlainError(message.error));
      else call?.done(message.value);
    } else if ('state' in message) {
      Object.assign(this.state, message.state);
      if (message.state.time) this.elapsed = countOnFrom(message.state.time);
      for (const [name, value] of Object.entries(message.state)) this.tell(`state ${name}`, value);
    } else if ('event' in message) {
      this.tell(`event ${message.event}`, message.data);
    } else if (message.question === 'runTask' && this.holdsEarlyWork && !this.handlers.has('runTask')) {
      this.heldWork.push(message);
    } else {
      void this.respond(message.ask, message.question, message.data);
    }
  }

  private call(service: string, operation: string, args: unknown[]): Promise<unknown> {
    // An absent last argument must not arrive as null.
    while (args.length > 0 && args.at(-1) === undefined) args.pop();
    return new Promise((done, fail) => {
      this.lastCall += 1;
      this.calls.set(this.lastCall, { service, since: performance.now(), done, fail });
      this.send({ call: this.lastCall, service, operation, args });
    });
  }

  private async respond(id: number, question: Question, data: unknown): Promise<void> {
    try {
      const handler = this.handlers.get(question);
      if (!handler) throw new Error(`The application does not answer "${question}"`);
      this.send({ answer: id, value: await handler(data as never) });
    } catch (error) {
      this.send({ answer: id, error: toPlainError(error) });
    }
  }

  private listen(name: string, listener: Handler): () => void {
    const found = this.listeners.get(name) ?? new Set();
    this.listeners.set(name, found.add(listener));
    return () => found.delete(listener);
  }

  private tell(name: string, data: unknown): void {
    for (const listener of [...(this.listeners.get(name) ?? [])]) listener(data as never);
  }
}
