import { useRef, useState } from 'react';

/** A second tap comes before the screen is drawn again, so a disabled button alone does not stop it. */
export function useOneAtATime() {
  const isRunning = useRef(false);
  const [isBusy, setBusy] = useState(false);
  return {
    isBusy,
    isRunning,
    /** Undefined when other work is under way. */
    async run<T>(work: () => Promise<T>): Promise<T | undefined> {
      if (isRunning.current) return undefined;
      isRunning.current = true;
      setBusy(true);
      try {
        return await work();
      } finally {
        isRunning.current = false;
        setBusy(false);
      }
    },
  };
}
