import { useEffect } from 'react';
import { chosenPlaceOf, type Meant, NOWHERE, type Place, type SiteForm } from '@/services/foundation/drafts/meant';

interface Draft {
  value: SiteForm | null;
  meant: Meant | undefined;
}

/** Opens a form in which nothing is written yet for the site and task that its worker has chosen there before. */
export function useChosenPlace({ value, meant }: Draft, open: (place: Place) => void, isOpen = true): void {
  const { projectId, taskId } = (!meant && value && chosenPlaceOf(value)) || NOWHERE;
  useEffect(() => {
    if (isOpen && projectId) open({ projectId, taskId });
  }, [isOpen, projectId, taskId, open]);
}
