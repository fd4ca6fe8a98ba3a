import { useState } from 'react';
import { type AssignedProjectsState, siteOfForm } from '@/services/fieldWork/assignedProjects';
import { chosenPlaceOf, type Meant, NOWHERE, type Place, type SiteForm } from '@/services/foundation/drafts/meant';

interface EntryEditor<Patch> {
  update(patch: Patch, here?: Place): void;
  choose(place: Place, here: Place): void;
  makeTodays(here: Place): void;
}

/**
 * The site and task of a form. An untouched one is about those for which it was opened, else about those that its worker has
 * chosen there before, else about the site where he is today: the next opening may be for another task.
 */
export function useEntryPlace<Patch>(
  { value, meant }: { value: SiteForm | null; meant: Meant | undefined },
  todaysSite: string | null,
  editor: EntryEditor<Patch>,
  sites?: AssignedProjectsState,
) {
  const [opened, open] = useState(NOWHERE);
  const place = (!opened.projectId && value && chosenPlaceOf(value)) || opened;
  const wanted = place.projectId ?? todaysSite;
  // He was on the site of an entry that he has begun, also when he has been moved since.
  const siteId = meant?.projectId ?? (sites ? siteOfForm(sites, wanted) : wanted);
  const taskId = siteId === null ? null : (meant ?? place).taskId;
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
      if (siteId) open(here);
      editor.update(patch, here);
    },
    chooseSite: (id: string) => id !== siteId && choose({ projectId: id, taskId: null }),
    chooseTask: (id: string | null) => choose({ projectId: siteId, taskId: id }),
    makeTodays: () => editor.makeTodays({ projectId: todaysSite, taskId: null }),
  };
}
