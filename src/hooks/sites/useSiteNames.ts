import { copy } from '@/i18n/copy';
import { onSiteNamesKept, readSiteNames, type SiteNames } from '@/services/sites/siteNames';
import { useRead } from '../useRead';
import { useSessionOwner } from '../useSessionOwner';

const NONE: SiteNames = {};

/**
 * How a site is called from which the worker may have been moved since. Of one that he was just given the phone may know only
 * a task.
 */
export function useSiteNames(ofTask?: { siteName: string | null }): (id: string) => string {
  const owner = useSessionOwner();
  const key = JSON.stringify([owner.companyId, owner.workerId]);
  const { answer = NONE } = useRead(key, () => readSiteNames(owner), { follow: onSiteNamesKept });
  return (id) => answer[id] ?? ofTask?.siteName ?? copy('Șantierul din ziua aceea');
}
