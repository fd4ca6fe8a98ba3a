import { useEffect, useState } from 'react';
import { isKioskOpen } from '@/services/kiosk/openKiosk';

/** Whether the phone serves as a kiosk, asked whenever the question arises; null until it has said so. */
export function useIsKioskOpen(isAsked: boolean): boolean | null {
  const [isOpen, setOpen] = useState<boolean | null>(null);
  useEffect(() => {
    if (!isAsked) return;
    let isOver = false;
    isKioskOpen().then(
      (answer) => isOver || setOpen(answer),
      () => undefined,
    );
    return () => {
      isOver = true;
      setOpen(null);
    };
  }, [isAsked]);
  return isAsked ? isOpen : null;
}
