/*
 * A worker id counts only together with its company id.
 */
import type { MobileAgentWorker } from './types';

export function isSameWorker(one: MobileAgentWorker, other: MobileAgentWorker): boolean {
  return one.companyId === other.companyId && one.workerId === other.workerId;
}
