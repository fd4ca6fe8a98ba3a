/*
 * Adds to a subject's detail what a worker can do with a machine: confirm a custody event, hand
 * the machine over, and save its use, an inspection or a defect. Permissions come from custodyOf
 * and are narrowed by the actions that already wait on the phone. The three forms are kept apart,
 * each under the machine's id, and each save goes through recordSubjectAction, which clears the
 * form it was given once the action is recorded.
 */
import { useState } from 'react';
import { useEnteredForm } from '@/hooks/useEntered';
import { useStateOf } from '@/hooks/useStateOf';
import { EMPTY_MACHINE_FORMS, type MachineForms } from '@/services/fieldWork/machines/forms';
import { inspectionRevisionOf } from '@/services/fieldWork/machines/inspections';
import { usageAmounts } from '@/services/fieldWork/machines/usage';
import { toText } from '@/utils/plainData';
import type { OfficePayload } from '@/utils/time';
import { custodyOf } from './equipmentRules';
import { useReopened } from './useReopened';
import type { SubjectDetail } from './useSubjectDetail';

/**
 * The keys are also the `mode` that confirmHandOver records, so renaming one changes what is sent.
 */
const HANDED_OVER = {
  return: 'Predarea e salvată pe telefon; biroul o confirmă.',
  lost: 'Pierderea e salvată pe telefon.',
};

/**
 * The texts are joined, so one filled field is enough. A chosen task alone does not count as
 * something said.
 */
const saysUsage = ({ hours, litres, notes }: MachineForms['equipment_usage']) => hours + litres + notes !== '';

export type EquipmentActions = ReturnType<typeof useEquipmentActions>;

/** Does nothing for a subject that is no machine. Each form keeps its text until its own action is recorded. */
export function useEquipmentActions(detail: SubjectDetail) {
  const { subjectType, snapshot, recordSubjectAction: record, complain } = detail;
  const machine = subjectType === 'equipment' ? snapshot : null;
  const payload = machine?.payload ?? {};
  // For a subject that is no machine the payload is empty, and every permission comes out false.
  const custody = custodyOf(payload);
  // Offline the machine looks as before, also when its page is opened again: a second signature would be refused.
  const signed = detail.actions.filter(
    ({ actionType, state }) => actionType === 'equipment_custody' && state !== 'dead_letter',
  );
  // A handover blocks another one while the snapshot still has the custody revision it was signed
  // against. Signed at revision 4, it blocks while the payload says 4 and no longer once it says
  // 5. A null revision is compared as undefined, the form in which confirmHandOver records it.
  const isHandedOver = signed.some(
    ({ state, payload: { mode, expectedCustodyRevision } }) =>
      state !== 'done' && mode !== 'confirm' && expectedCustodyRevision === (payload.custodyRevision ?? undefined),
  );
  // Null for other subjects, so that the form hooks below can still be called in the same order on
  // each render.
  const machineId = subjectType === 'equipment' ? detail.subjectId : null;
  const site = machine?.subject.projectId;
  const usage = useEnteredForm('equipment_usage', machineId, EMPTY_MACHINE_FORMS.equipment_usage, saysUsage, site);
  const inspection = useEnteredForm(
    'equipment_inspection',
    machineId,
    EMPTY_MACHINE_FORMS.equipment_inspection,
    ({ note }) => note !== '',
    site,
  );
  const defect = useEnteredForm(
    'equipment_defect',
    machineId,
    EMPTY_MACHINE_FORMS.equipment_defect,
    ({ reason }) => reason !== '',
    site,
  );
  const [handOver, setHandOver] = useState<keyof typeof HANDED_OVER | null>(null);
  // What was begun there is not hidden from whoever comes back to it, nor what comes back to be corrected.
  const reopened = [inspection.meant?.corrects, defect.meant?.corrects].join();
  const [isToggled, setShowsMore] = useStateOf<boolean | null>(reopened, null);
  // Until he has chosen for himself, the section is open exactly when one of its two texts is
  // filled.
  const showsMore = isToggled ?? inspection.value.note + defect.value.reason !== '';
  // Fixes the section as it stands before the change is applied. Otherwise emptying the last text
  // would turn showsMore false and take away the field he is typing in.
  const editing =
    <Change>(edit: (change: Change) => void) =>
    (change: Change): void => {
      // He may take the last word out to write another.
      setShowsMore(showsMore);
      edit(change);
    };

  return {
    ...custody,
    mayHandOver: custody.mayHandOver && !isHandedOver,
    payload,
    isEventConfirmed: signed.some(
      ({ payload }) => payload.mode === 'confirm' && toText(payload.eventId) === toText(custody.event?.eventId),
    ),
    site,
    taskChoices: usage.tasks,
    usage: { ...usage, reopened: useReopened('equipment_usage') },
    inspection: {
      ...inspection,
      edit: editing(inspection.edit),
      reopened: useReopened('equipment_inspection'),
    },
    defect: { ...defect, edit: editing(defect.edit), reopened: useReopened('equipment_defect') },
    handOver,
    setHandOver,
    showsMore,
    setShowsMore,

    confirmEvent(): void {
      // Back to the office as it came from there.
      const { party, eventId, revision: expectedRevision } = (custody.event ?? {}) as OfficePayload;
      // The event's own revision goes back as expectedRevision, so the confirmation names the
      // state of the event that he saw.
      void record(
        'equipment_custody',
        { mode: 'confirm', party, eventId, expectedRevision },
        'Confirmarea de predare este salvată pe telefon.',
        { collectEvidence: true },
      );
    },
    confirmHandOver(mode: keyof typeof HANDED_OVER): void {
      // The choice is closed before the outcome is known; a failed recording is told by the
      // message of recordSubjectAction.
      setHandOver(null);
      const expectedCustodyRevision = (payload as OfficePayload).custodyRevision ?? undefined;
      void record('equipment_custody', { mode, expectedCustodyRevision }, HANDED_OVER[mode]);
    },
    saveUsage() {
      const { hours, litres, notes, taskId } = usage.value;
      const amounts = usageAmounts(hours, litres);
      // Without valid amounts nothing is recorded, and the form stays as it is.
      if (!amounts) return complain('Completează ore între 0 și 24 și/sau un consum pozitiv de combustibil.');
      void record(
        'equipment_usage',
        { ...amounts, notes: notes.trim() || undefined, taskId: taskId ?? undefined },
        'Utilizarea este salvată pe telefon.',
        { meant: usage.meant, onRecorded: usage.clear },
      );
    },
    // The expected revision is worked out at the press, from the payload together with the actions
    // on the phone.
    saveInspection: () =>
      record(
        'equipment_inspection',
        {
          verdict: inspection.value.verdict,
          note: inspection.value.note.trim(),
          expectedRevision: inspectionRevisionOf(payload, detail.actions),
        },
        'Inspecția este salvată pe telefon.',
        { collectEvidence: true, meant: inspection.meant, onRecorded: inspection.clear },
      ),
    saveDefect: () =>
      record(
        'equipment_defect',
        { action: 'report', reason: defect.value.reason.trim() },
        'Defectul este salvat pe telefon.',
        { collectEvidence: true, meant: defect.meant, onRecorded: defect.clear },
      ),
  };
}
