import {
  fromPlainError,
  type MessageFromPhone,
  type MessageToPhone,
  type PhoneEvents,
  type PhoneQuestions,
  type PhoneServices,
  type PhoneState,
  toPlainError,
} from '@/platform/simulated/protocol';

export interface ApplicationProcess {
  hasScreen: boolean;
  /** In another process than the phone. */
  isElsewhere: boolean;
  send(message: MessageFromPhone): void;
  /** Ends the process; resolves when it holds nothing of the phone any more. */
  end(): Promise<void> | void;
  /** Nothing of the application runs from now on, but the process still holds what it held. Absent where it cannot. */
  endJavaScript?(): void;
}

/** What the phone gives to one process. */
export interface ApplicationSurroundings {
  services: PhoneServices;
  state: PhoneState;
  /** Takes back what the application's JavaScript held, however it ended. */
  release(): void;
  /** Ends with the process. */
  closeStorage(): Promise<void>;
}

export interface ApplicationSession {
  state: PhoneState;
  receive(message: MessageToPhone): void;
  /** The process has ended by itself. */
  closed(): void;
}

interface Running {
  process: ApplicationProcess;
  surroundings: ApplicationSurroundings;
  questions: Map<number, { done(value: unknown): void; fail(error: Error): void }>;
  /** What it has asked of the phone so far, and how much of that has no answer yet. */
  asked: number;
  unanswered: number;
}

/** Knows the one application process that runs, and speaks with it. */
export class ApplicationHost {
  private running: Running | null = null;
  /** Processes that live on without their JavaScript; Android starts the next one in them. */
  private idle: Running[] = [];
  private lastQuestion = 0;
  private released: Promise<void> = Promise.resolve();

  get isRunning(): boolean {
    return this.running !== null;
  }

  get hasScreen(): boolean {
    return this.running?.process.hasScreen ?? false;
  }

  /** Grows with all that the application asks of the phone. Null while the phone owes it an answer. */
  get asked(): number | null {
    const { asked, unanswered } = this.running ?? { asked: 0, unanswered: 0 };
    return unanswered > 0 ? null : asked;
  }

  /** Ends the earlier application; whoever must not meet its remains awaits `endRunning` before. */
  attach(process: ApplicationProcess, surroundings: ApplicationSurroundings): ApplicationSession {
    void this.endRunning();
    const running: Running = { process, surroundings, questions: new Map(), asked: 0, unanswered: 0 };
    this.running = running;
    return {
      state: surroundings.state,
      receive: (message) => {
        if (this.running !== running) return;
        if ('answer' in message) {
          const question = running.questions.get(message.answer);
          running.questions.delete(message.answer);
          if (message.error) question?.fail(fromPlainError(message.error));
          else question?.done(message.value);
        } else {
          void this.serve(running, message);
        }
      },
      closed: () => {
        if (this.running !== running) return;
        this.forget(running);
        this.closeStorage(running);
      },
    };
  }

  /** Kills the running application, as the phone does when it needs the memory. */
  async end(): Promise<void> {
    const { idle } = this;
    this.idle = [];
    for (const one of idle) {
      this.closeStorage(one);
      await one.process.end();
    }
    await this.endRunning();
  }

  async endRunning(): Promise<void> {
    const running = this.running;
    if (running) {
      this.forget(running);
      this.closeStorage(running);
      await running.process.end();
    }
    await this.released;
  }

  /** What the application had open stays open: no library is trusted to close it. */
  async endJavaScript(): Promise<void> {
    const running = this.running;
    if (!running?.process.endJavaScript) return this.endRunning();
    this.forget(running);
    this.idle.push(running);
    running.process.endJavaScript();
  }

  push(state: Partial<PhoneState>): void {
    this.running?.process.send({ state });
  }

  emit<Name extends keyof PhoneEvents>(event: Name, data: PhoneEvents[Name]): void {
    this.running?.process.send({ event, data });
  }

  ask<Name extends keyof PhoneQuestions>(
    question: Name,
    data: PhoneQuestions[Name]['data'],
  ): Promise<PhoneQuestions[Name]['answer']> {
    const running = this.running;
    if (!running) return Promise.reject(new Error('The application is not running'));
    return new Promise((done, fail) => {
      this.lastQuestion += 1;
      running.questions.set(this.lastQuestion, { done: done as (value: unknown) => void, fail });
      running.process.send({ ask: this.lastQuestion, question, data });
    });
  }

  private forget(running: Running): void {
    this.running = null;
    for (const question of running.questions.values()) question.fail(new Error('The application has ended'));
    running.surroundings.release();
  }

  private closeStorage({ surroundings }: Running): void {
    this.released = Promise.all([this.released, surroundings.closeStorage()]).then(() => undefined);
  }

  private async serve(running: Running, message: Extract<MessageToPhone, { call: number }>): Promise<void> {
    const { call, service, operation, args } = message;
    running.asked += 1;
    running.unanswered += 1;
    try {
      const services = running.surroundings.services as unknown as Record<
        string,
        Record<string, (...args: unknown[]) => unknown>
      >;
      const found = Object.hasOwn(services, service) && Object.hasOwn(services[service]!, operation);
      if (!found) throw new Error(`The phone has no operation ${service}.${operation}`);
      const value = await services[service]![operation]!(...args);
      running.process.send({ reply: call, value });
    } catch (error) {
      running.process.send({ reply: call, error: toPlainError(error) });
    } finally {
      running.unanswered -= 1;
    }
  }
}
