import { useState } from 'react';
import { type Meant, NOWHERE, type Place } from '@/services/foundation/drafts/meant';

type Update<Patch> = (patch: Patch | { meant?: Meant }, here?: Place) => void;

/**
 * The site and task of a form. Those of an untouched one are of this opening, and of the site where the worker is today:
 * the next opening may be for another task.
 */
export function useEntryPlace<Patch>(meant: Meant | undefined, todaysSite: string | null, update: Update<Patch>) {
  const [place, open] = useState(NOWHERE);
  const { projectId, taskId } = meant ?? place;
  const siteId = projectId ?? todaysSite;
  function choose(chosen: Place): void {
    open(chosen);
    if (meant) update({ meant: { ...meant, ...chosen } });
  }
  return {
    siteId,
    taskId,
    open,
    edit(patch: Patch): void {
      const here = { projectId: siteId, taskId };
      // The list of sites may come anew under the worker's hands, in another order.
      open(here);
      update(patch, here);
    },
    chooseSite: (id: string) => id !== siteId && choose({ projectId: id, taskId: null }),
    chooseTask: (id: string | null) => choose({ projectId: siteId, taskId: id }),
    makeTodays: () => update({ meant: undefined }, { projectId: todaysSite, taskId: null }),
  };
}
