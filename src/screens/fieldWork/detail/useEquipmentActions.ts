import { useState } from 'react';
import { TASK_CHOICES_SHOWN, useSiteTaskChoices } from '@/hooks/fieldWork/useSiteTaskChoices';
import { useEntered } from '@/hooks/useEntered';
import { useStateOf } from '@/hooks/useStateOf';
import { EMPTY_MACHINE_FORMS } from '@/services/fieldWork/machines/forms';
import { inspectionRevisionOf } from '@/services/fieldWork/machines/inspections';
import { usageAmounts } from '@/services/fieldWork/machines/usage';
import { toText } from '@/utils/plainData';
import type { OfficePayload } from '@/utils/time';
import { custodyOf } from './equipmentRules';
import type { SubjectDetail } from './useSubjectDetail';

const HANDED_OVER = {
  return: 'Predarea e salvată pe telefon; biroul o confirmă.',
  lost: 'Pierderea e salvată pe telefon.',
};

export type EquipmentActions = ReturnType<typeof useEquipmentActions>;

/** Does nothing for a subject that is no machine. Each form keeps its text until its own action is recorded. */
export function useEquipmentActions(detail: SubjectDetail) {
  const { subjectType, snapshot, recordSubjectAction: record, complain } = detail;
  const machine = subjectType === 'equipment' ? snapshot : null;
  const payload = machine?.payload ?? {};
  const custody = custodyOf(payload);
  // Offline the machine looks as before, also when its page is opened again: a second signature would be refused.
  const signed = detail.actions.filter(
    ({ actionType, state }) => actionType === 'equipment_custody' && state !== 'dead_letter',
  );
  const isHandedOver = signed.some(
    ({ state, payload: { mode, expectedCustodyRevision } }) =>
      state !== 'done' && mode !== 'confirm' && expectedCustodyRevision === (payload.custodyRevision ?? undefined),
  );
  const { tasks } = useSiteTaskChoices(machine?.subject.projectId);
  const taskChoices = tasks.slice(0, TASK_CHOICES_SHOWN);
  const machineId = subjectType === 'equipment' ? detail.subjectId : null;
  const {
    equipment_usage: noUsage,
    equipment_inspection: noInspection,
    equipment_defect: noDefect,
  } = EMPTY_MACHINE_FORMS;
  const [typedUsage, setUsage] = useEntered('equipment_usage', machineId, noUsage);
  // A machine that has moved does not take the other site's task along.
  const usage = { ...typedUsage, taskId: taskChoices.find(({ id }) => id === typedUsage.taskId)?.id ?? null };
  const [inspection, setInspection] = useEntered('equipment_inspection', machineId, noInspection);
  const [defect, setDefect] = useEntered('equipment_defect', machineId, noDefect);
  const [handOver, setHandOver] = useState<keyof typeof HANDED_OVER | null>(null);
  // What was begun there is not hidden from whoever comes back to it, nor what comes back to be corrected.
  const reopened = [inspection.corrects, defect.corrects].join();
  const [isToggled, setShowsMore] = useStateOf<boolean | null>(reopened, null);
  const showsMore = isToggled ?? (inspection !== noInspection || defect !== noDefect);

  return {
    ...custody,
    mayHandOver: custody.mayHandOver && !isHandedOver,
    payload,
    isEventConfirmed: signed.some(
      ({ payload }) => payload.mode === 'confirm' && toText(payload.eventId) === toText(custody.event?.eventId),
    ),
    taskChoices,
    usage,
    editUsage: (change: Partial<typeof usage>) => setUsage({ ...typedUsage, ...change }),
    inspection,
    editInspection: (change: Partial<typeof inspection>) => setInspection({ ...inspection, ...change }),
    defect,
    editDefect: (reason: string) => setDefect({ ...defect, reason }),
    handOver,
    setHandOver,
    showsMore,
    setShowsMore,

    confirmEvent(): void {
      // Back to the office as it came from there.
      const { party, eventId, revision: expectedRevision } = (custody.event ?? {}) as OfficePayload;
      void record(
        'equipment_custody',
        { mode: 'confirm', party, eventId, expectedRevision },
        'Confirmarea de predare este salvată pe telefon.',
        { collectEvidence: true },
      );
    },
    confirmHandOver(mode: keyof typeof HANDED_OVER): void {
      setHandOver(null);
      const expectedCustodyRevision = (payload as OfficePayload).custodyRevision ?? undefined;
      void record('equipment_custody', { mode, expectedCustodyRevision }, HANDED_OVER[mode]);
    },
    saveUsage() {
      const amounts = usageAmounts(usage.hours, usage.litres);
      if (!amounts) return complain('Completează ore între 0 și 24 și/sau un consum pozitiv de combustibil.');
      void record(
        'equipment_usage',
        { ...amounts, notes: usage.notes.trim() || undefined, taskId: usage.taskId ?? undefined },
        'Utilizarea este salvată pe telefon.',
        { corrects: usage.corrects, onRecorded: () => setUsage(noUsage) },
      );
    },
    saveInspection: () =>
      record(
        'equipment_inspection',
        {
          verdict: inspection.verdict,
          note: inspection.note.trim(),
          expectedRevision: inspectionRevisionOf(payload, detail.actions),
        },
        'Inspecția este salvată pe telefon.',
        {
          collectEvidence: true,
          corrects: inspection.corrects,
          onRecorded: () => setInspection(noInspection),
        },
      ),
    saveDefect: () =>
      record(
        'equipment_defect',
        { action: 'report', reason: defect.reason.trim() },
        'Defectul este salvat pe telefon.',
        {
          collectEvidence: true,
          corrects: defect.corrects,
          onRecorded: () => setDefect(noDefect),
        },
      ),
  };
}
