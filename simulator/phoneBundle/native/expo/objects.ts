import type { Process } from '../parts';

type Listener = (...args: unknown[]) => void;

/** The classes that Expo installs in the phone's engine, and that its packages extend. */
export function createExpoObjects({ enter }: Pick<Process, 'enter'>) {
  class EventEmitter {
    private readonly listeners = new Map<string, Set<Listener>>();

    /** Native modules that have to do something for their listeners hear of the first and the last one. */
    startObserving(_event: string): void {}
    stopObserving(_event: string): void {}

    addListener(event: string, listener: Listener) {
      const found = this.listeners.get(event) ?? new Set();
      this.listeners.set(event, found.add(listener));
      if (found.size === 1) this.startObserving(event);
      return { remove: () => this.removeListener(event, listener) };
    }

    removeListener(event: string, listener: Listener): void {
      const found = this.listeners.get(event);
      if (found?.delete(listener) && found.size === 0) this.stopObserving(event);
    }

    removeAllListeners(event: string): void {
      for (const listener of this.listeners.get(event) ?? []) this.removeListener(event, listener);
    }

    emit(event: string, ...args: unknown[]): void {
      for (const listener of [...(this.listeners.get(event) ?? [])]) enter(listener)(...args);
    }

    listenerCount(event: string): number {
      return this.listeners.get(event)?.size ?? 0;
    }
  }
  class SharedObject extends EventEmitter {
    release(): void {}
  }
  return {
    EventEmitter,
    SharedObject,
    SharedRef: class extends SharedObject {},
    NativeModule: class extends EventEmitter {
      __expo_module_name__ = '';
    },
  };
}

export type ExpoObjects = ReturnType<typeof createExpoObjects>;

/** An error as Kotlin's modules throw it. */
export const codedError = (code: string, message: string) => Object.assign(new Error(message), { code });
