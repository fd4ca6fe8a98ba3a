import { useState } from 'react';
import { type Meant, NOWHERE, type Place } from '@/services/foundation/drafts/meant';

interface EntryEditor<Patch> {
  update(patch: Patch, here?: Place): void;
  choose(place: Place, here: Place): void;
  makeTodays(here: Place): void;
}

/**
 * The site and task of a form. Those of an untouched one are of this opening, and of the site where the worker is today:
 * the next opening may be for another task.
 */
export function useEntryPlace<Patch>(meant: Meant | undefined, todaysSite: string | null, editor: EntryEditor<Patch>) {
  const [place, open] = useState(NOWHERE);
  const { projectId, taskId } = meant ?? place;
  const siteId = projectId ?? todaysSite;
  const here = { projectId: siteId, taskId };
  function choose(chosen: Place): void {
    open(chosen);
    editor.choose(chosen, here);
  }
  return {
    meant,
    siteId,
    taskId,
    open,
    edit(patch: Patch): void {
      // The list of sites may come anew under the worker's hands, in another order.
      open(here);
      editor.update(patch, here);
    },
    chooseSite: (id: string) => id !== siteId && choose({ projectId: id, taskId: null }),
    chooseTask: (id: string | null) => choose({ projectId: siteId, taskId: id }),
    makeTodays: () => editor.makeTodays({ projectId: todaysSite, taskId: null }),
  };
}
