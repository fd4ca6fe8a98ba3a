import { useEffect, useState } from 'react';
import { AccessibilityInfo } from 'react-native';

/** Whether the worker asked the phone for less motion; false until the phone has answered. */
export function useReducedMotion(): boolean {
  const [reduced, setReduced] = useState(false);

  useEffect(() => {
    let isShown = true;
    AccessibilityInfo.isReduceMotionEnabled()
      .then((answer) => {
        if (isShown) setReduced(answer);
      })
      .catch(() => undefined);
    const changes = AccessibilityInfo.addEventListener('reduceMotionChanged', setReduced);
    return () => {
      isShown = false;
      changes.remove();
    };
  }, []);

  return reduced;
}

export default useReducedMotion;
