/*
 * Hands tasks to JavaScript as events and waits for their results. `run` keeps a promise under a
 * new event id, and `notifyTaskFinishedAsync` settles it when JavaScript names that id. Tasks that
 * come before anybody listens are kept in `early` and go out in their order afterwards.
 */
import type { Modules, Process } from '../parts';

const EVENT = 'TaskManager.executeTask';

interface Finished {
  eventId: string;
  result: unknown;
}

/** Android's side of the tasks that push messages start. */
export function createTaskManager({ link }: Process) {
  const running = new Map<string, (result: unknown) => void>();
  /** Until the application listens, its work waits. */
  let emit: ((data: unknown) => void) | null = null;
  let early: unknown[] = [];
  let last = 0;

  const modules: Modules = {
    ExpoTaskManager: {
      EVENT_NAME: EVENT,
      isAvailableAsync: async () => true,
      startObserving(this: { emit(event: string, data: unknown): void }) {
        emit = (data) => this.emit(EVENT, data);
        // Waits for a microtask so that the `addListener` call that led here has returned before
        // the first event arrives.
        queueMicrotask(() => {
          for (const event of early) emit!(event);
          early = [];
        });
      },
      async notifyTaskFinishedAsync(_name: string, { eventId, result }: Finished) {
        // An id that is unknown or already finished is ignored.
        running.get(eventId)?.(result);
        running.delete(eventId);
      },
      unregisterTaskAsync: async () => undefined,
    },
  };
  return {
    modules,
    run: (taskName: string, data: unknown) =>
      new Promise((done) => {
        last += 1;
        const eventId = String(last);
        running.set(eventId, done);
        // What the office has sent travels as text.
        const body = JSON.stringify(data);
        const message = { data: { body, dataString: body }, notification: null };
        const event = {
          data: message,
          error: null,
          executionInfo: { eventId, taskName, appState: link.state.appState },
        };
        if (emit) emit(event);
        else early.push(event);
      }),
  };
}
