import { isOfflineV2Enabled } from '@/config/featureFlags';
import type { OfficialAttendanceListing } from '@/database/offlineV2/officialAttendanceMirrorRepository';
import { createOfficialAttendanceMirror } from '@/services/hours/officialAttendance';
import { useAuthStore } from '@/store/authStore';
import { hasUsableSession } from '@/store/signedIn';
import { useFollowedList } from './useFollowedList';
import { useSessionOwner } from './useSessionOwner';

export interface OfficialAttendanceMirrorOptions {
  /** Only the signed-in worker's entries are copied. */
  workerId?: string | null;
  enabled?: boolean;
  /** Of the entries' days; from thirty days ago until tomorrow when absent. */
  from?: number;
  through?: number;
}

export type OfficialAttendanceMirrorView = OfficialAttendanceListing;

/** The company's official entries of the signed-in worker, as the phone last copied them. */
export function useOfficialAttendanceMirror({
  workerId: requested,
  enabled: wanted = true,
  from,
  through,
}: OfficialAttendanceMirrorOptions = {}): OfficialAttendanceMirrorView {
  const { companyId, workerId } = useSessionOwner();
  const isOwn = (requested ?? workerId) === workerId;
  const isReadable = useAuthStore(hasUsableSession) && wanted && isOfflineV2Enabled() && isOwn;
  const scope = isReadable && companyId && workerId ? { companyId, workerId, from, through } : null;
  const { page, state } = useFollowedList(createOfficialAttendanceMirror, scope);
  return { ...page, complete: page.complete && !page.nextCursor && state === 'ready' };
}
