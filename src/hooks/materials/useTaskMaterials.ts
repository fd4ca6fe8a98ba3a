import { useState } from 'react';
import { phoneIsOnline } from '@/services/foundation/phoneOnline';
import { loadMyConsumption, loadMyRequests } from '@/services/materials/myMaterials';
import { type LucrareMaterialRow, lucrareMaterialRows } from '@/services/materials/taskMaterials';
import { officeTime } from '@/utils/time';
import { useFocusedRun } from '../useFocusedRun';
import { useWorkerSession } from '../useWorkerSession';

const REQUESTS_READ = 30;

/** Read anew whenever the screen comes to the front. Offline and after a failure the last answer stays. */
export function useTaskMaterials(taskId: string, refreshKey = ''): LucrareMaterialRow[] | null {
  const { session } = useWorkerSession();
  const key = JSON.stringify([session, taskId]);
  const [held, setHeld] = useState<{ key: string; rows: LucrareMaterialRow[] | null } | null>(null);
  useFocusedRun(key + refreshKey, async (isCurrent) => {
    if (!(await phoneIsOnline())) return;
    const reads = [loadMyRequests(session, undefined, REQUESTS_READ), loadMyConsumption(session)] as const;
    const answers = await Promise.all(reads).catch(() => null);
    if (!answers || !isCurrent()) return;
    const [requests, declarations] = answers;
    setHeld({ key, rows: lucrareMaterialRows(taskId, requests.rows, declarations.rows, officeTime.now()) });
  });
  return held?.key === key ? held.rows : null;
}
