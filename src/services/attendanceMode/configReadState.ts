import type { ReadState } from '@/services/foundation/readState';
import type { PontajConfigView } from './pontajModeService';

/** Whether the worker's settings, and with them his published hours, are known by now. Without a session nobody reads them. */
export function configReadState(
  { runtimeConfigHydration: status }: Partial<Pick<PontajConfigView, 'runtimeConfigHydration'>>,
  isReading: boolean,
): ReadState {
  if (status === 'unresolved' && isReading) return 'loading';
  return status === 'unresolved' || status === 'unavailable' ? 'error' : 'ready';
}
