/*
 * Finds a worker, or throws so that callers always get one.
 */
import type { Reader } from '../store';

export function workerOf(db: Reader, workerId: string) {
  const worker = db.get('workers', workerId);
  if (!worker) throw new Error(`There is no worker ${workerId}`);
  return worker;
}
