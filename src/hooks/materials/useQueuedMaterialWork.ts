import { useCallback, useEffect, useRef, useState } from 'react';
import type { FieldAction } from '@/database/mobileAgentV1';
import { queuedMaterialWork } from '@/services/materials/queuedWork';
import { listMobileAgentRelease1FieldActions } from '@/services/mobileAgent/bridge';
import { onFieldStoreChange } from '../fieldWork/useFieldStoreRead';
import { useWorkerPrivateSessionCurrent } from '../useWorkerPrivateSessionCurrent';

/** The material work that waits on the phone. A read that fails leaves what was shown. */
export function useQueuedMaterialWork() {
  const isCurrent = useWorkerPrivateSessionCurrent();
  const [actions, setActions] = useState<readonly FieldAction[]>([]);
  const reads = useRef(0);
  const reload = useCallback(async (): Promise<void> => {
    const turn = ++reads.current;
    const listed = await listMobileAgentRelease1FieldActions().catch(() => null);
    if (listed && turn === reads.current && isCurrent()) setActions(queuedMaterialWork(listed));
  }, [isCurrent]);
  useEffect(() => {
    void reload();
    return onFieldStoreChange(reload);
  }, [reload]);
  return { actions, reload };
}
