import { useMemo } from 'react';
import type { Opening, Place } from '@/services/foundation/drafts/meant';
import { useStateOf } from './useStateOf';
import { useOfficeToday } from './useTicking';

/**
 * What a form is open for. Once its worker has touched it, that stays what it was, until he opens it again or another day
 * begins: the list of his sites may come anew under his hands, in another order.
 */
export function useOpening({ projectId, taskId }: Place, turn = '') {
  const day = useOfficeToday();
  const [held, hold] = useStateOf<Opening | null>(`${day} ${turn}`, null);
  const present = useMemo(() => ({ day, projectId, taskId }), [day, projectId, taskId]);
  return {
    opening: held ?? present,
    isTouched: held !== null,
    touch: (of: Opening = present) => hold((earlier) => earlier ?? of),
    startAnew: () => hold(null),
  };
}
