/*
 * Loads the worker's material requests and consumption and joins them into the rows of one task.
 */
import { loadMyConsumption, loadMyRequests } from '@/services/materials/myMaterials';
import { type LucrareMaterialRow, lucrareMaterialRows } from '@/services/materials/taskMaterials';
import { officeTime } from '@/utils/time';
import { useIsScreenFocused } from '../useIsScreenFocused';
import { useRead } from '../useRead';
import { useWorkerSession } from '../useWorkerSession';

const REQUESTS_READ = 30;

/** Read anew whenever the screen comes to the front. Offline and after a failure the last answer stays. */
export function useTaskMaterials(taskId: string, refreshKey = ''): LucrareMaterialRow[] | null | undefined {
  const { session } = useWorkerSession();
  const read = async () => {
    const reads = [loadMyRequests(session, undefined, REQUESTS_READ), loadMyConsumption(session)] as const;
    // Both reads run together, and if either fails the whole read fails, so rows never come from
    // one half alone.
    const [requests, declarations] = await Promise.all(reads);
    return lucrareMaterialRows(taskId, requests.rows, declarations.rows, officeTime.now());
  };
  const isPaused = !useIsScreenFocused();
  // The key holds the session by its contents, so an equal but new session object does not count
  // as a different read.
  return useRead(JSON.stringify([session, taskId]), read, { again: refreshKey, isPaused }).answer;
}
