import { useAuthStore } from '@/store/authStore';
import { attempt } from '@/utils/attempt';
import { trimmedOrNull } from '@/utils/plainData';

/** The given company, else the signed-in worker's; null without either. */
export function getCurrentCompanyId(companyId?: string | null): string | null {
  return trimmedOrNull(companyId) ?? trimmedOrNull(attempt(() => useAuthStore.getState().user?.companyId));
}
