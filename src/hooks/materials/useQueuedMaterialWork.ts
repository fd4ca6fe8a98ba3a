import { useCallback, useEffect, useState } from 'react';
import type { FieldAction } from '@/database/mobileAgentV1';
import { queuedMaterialWork } from '@/services/materials/queuedWork';
import { listMobileAgentRelease1FieldActions } from '@/services/mobileAgent/bridge';
import { onFieldStoreChange } from '../fieldWork/useFieldStoreRead';
import { useNewestTurn } from '../useNewestTurn';
import { useWorkerSession } from '../useWorkerSession';

/** The material work that waits on the phone. A read that fails leaves what was shown. */
export function useQueuedMaterialWork() {
  const { isCurrent } = useWorkerSession();
  const [actions, setActions] = useState<readonly FieldAction[]>([]);
  const beginRead = useNewestTurn();
  const reload = useCallback(async (): Promise<void> => {
    const isNewest = beginRead();
    const listed = await listMobileAgentRelease1FieldActions()
      .then(queuedMaterialWork)
      .catch(() => null);
    if (listed && isNewest() && isCurrent()) setActions(listed);
  }, [isCurrent, beginRead]);
  useEffect(() => {
    void reload();
    return onFieldStoreChange(reload);
  }, [reload]);
  return { actions, reload };
}
