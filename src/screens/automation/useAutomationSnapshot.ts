import { useEffect, useState } from 'react';
import { type AutomationSimulationSnapshot, automationSimulationService } from '@/services/qa/automation';

/** What the harness is doing, for as long as somebody looks; null until it has answered. */
export function useAutomationSnapshot(): AutomationSimulationSnapshot | null {
  const [snapshot, setSnapshot] = useState<AutomationSimulationSnapshot | null>(null);
  useEffect(() => {
    let isShown = true;
    const hold = (next: AutomationSimulationSnapshot) => {
      if (isShown) setSnapshot(next);
    };
    const stop = automationSimulationService.subscribe(hold);
    automationSimulationService.getSnapshot().then(hold, () => undefined);
    return () => {
      isShown = false;
      stop();
    };
  }, []);
  return snapshot;
}
