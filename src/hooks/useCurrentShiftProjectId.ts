import { useEffect, useState } from 'react';
import { timeTrackingService } from '@/services/timeTracking/timeTrackingService';

/** Where the worker is checked in, or null. */
export function useCurrentShiftProjectId(): string | null {
  const [projectId, setProjectId] = useState<string | null>(null);
  useEffect(() => timeTrackingService.subscribe((session) => setProjectId(session?.projectId || null)), []);
  return projectId;
}
