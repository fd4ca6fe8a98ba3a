import { useLayoutEffect } from 'react';
import { type AssignedProjectsState, siteOfForm } from '@/services/fieldWork/assignedProjects';
import {
  type Meant,
  type Opening,
  type Place,
  placeIn,
  placeOf,
  type SiteForm,
} from '@/services/foundation/drafts/meant';
import { useOpening } from '../useOpening';
import { isOver, useSiteTaskChoices } from './useSiteTaskChoices';

interface EntryEditor<Patch> {
  openFor(opening: Opening): void;
  update(patch: Patch, here?: Place): void;
  makeTodays(here: Place): void;
}

interface Opened {
  isOpen?: boolean;
  /** The site or task from whose page he comes: the form is about that each time it opens. */
  from?: Place | null;
  todaysSite: string | null;
  /** Left out for a form without tasks, which takes any site. */
  sites?: AssignedProjectsState;
}

/** The site and task of a form. */
export function useEntryPlace<Patch>(
  { value, meant }: { value: SiteForm | null; meant: Meant | undefined },
  editor: EntryEditor<Patch>,
  { isOpen = true, from = null, todaysSite, sites }: Opened,
) {
  const asked = from ?? { projectId: todaysSite, taskId: null };
  const { opening, isTouched, touch, startAnew } = useOpening(asked, JSON.stringify([isOpen, from]));
  useLayoutEffect(() => editor.openFor(opening), [editor, opening]);
  const place = (!isTouched && from) || (value && placeOf(value)) || asked;
  const wanted = place.projectId ?? asked.projectId;
  // He was on the site of an entry that he has begun, also when he has been moved since.
  const siteId = meant?.projectId ?? (sites ? siteOfForm(sites, wanted) : wanted);
  const taskChoices = useSiteTaskChoices(sites && isOpen ? siteId : null);
  const ownTaskId = siteId === null || isOver(taskChoices, place.taskId) ? null : place.taskId;
  const here = { projectId: siteId, taskId: meant ? meant.taskId : ownTaskId };
  function edit(patch: Patch): void {
    if (!value) return;
    touch(value.opening);
    editor.update(patch, here);
  }
  const choose = (chosen: Place) => value && edit(placeIn(value, chosen) as Patch);
  return {
    meant,
    siteId,
    taskId: here.taskId,
    taskChoices,
    edit,
    chooseSite: (id: string) => id !== siteId && choose({ projectId: id, taskId: null }),
    chooseTask: (id: string | null) => choose({ projectId: siteId, taskId: id }),
    startAnew,
    makeTodays: () => editor.makeTodays(asked),
  };
}
