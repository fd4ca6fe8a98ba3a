import { useEffect, useState } from 'react';
import { isKioskOpen } from '@/services/kiosk/openKiosk';
import { timers } from '@/utils/time';

const ASK_AGAIN_MS = 1000;

/** Whether the phone serves as a kiosk, asked whenever the question arises; null until it has said so. */
export function useIsKioskOpen(isAsked: boolean): boolean | null {
  const [isOpen, setOpen] = useState<boolean | null>(null);
  useEffect(() => {
    if (!isAsked) return;
    let isOver = false;
    let pause: ReturnType<typeof timers.setTimeout> | undefined;
    const ask = () => {
      isKioskOpen().then(
        (answer) => isOver || setOpen(answer),
        () => {
          if (!isOver) pause = timers.setTimeout(ask, ASK_AGAIN_MS);
        },
      );
    };
    ask();
    return () => {
      isOver = true;
      timers.clearTimeout(pause);
      setOpen(null);
    };
  }, [isAsked]);
  return isAsked ? isOpen : null;
}
