import { useState } from 'react';
import { TASK_CHOICES_SHOWN, useSiteTaskChoices } from '@/hooks/fieldWork/useSiteTaskChoices';
import { useEntered } from '@/hooks/useEntered';
import { inspectionRevisionOf } from '@/services/fieldWork/machines/inspections';
import { usageAmounts } from '@/services/fieldWork/machines/usage';
import { toText } from '@/utils/plainData';
import type { OfficePayload } from '@/utils/time';
import { custodyOf } from './equipmentRules';
import type { SubjectDetail } from './useSubjectDetail';

const NO_USAGE = { hours: '', litres: '', notes: '', taskId: null as string | null };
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
  const [typedUsage, setUsage] = useEntered('machine_usage', machineId, NO_USAGE);
  // A machine that has moved does not take the other site's task along.
  const usage = { ...typedUsage, taskId: taskChoices.find(({ id }) => id === typedUsage.taskId)?.id ?? null };
  const [verdict, setVerdict] = useEntered<'functional' | 'defective'>('machine_verdict', machineId, 'functional');
  const [inspectionNote, setInspectionNote] = useEntered('machine_inspection', machineId, '');
  const [defect, setDefect] = useEntered('machine_defect', machineId, '');
  const [handOver, setHandOver] = useState<keyof typeof HANDED_OVER | null>(null);
  const [showsMore, setShowsMore] = useState(false);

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
    verdict,
    setVerdict,
    inspectionNote,
    setInspectionNote,
    defect,
    setDefect,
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
        { onRecorded: () => setUsage(NO_USAGE) },
      );
    },
    saveInspection: () =>
      record(
        'equipment_inspection',
        {
          verdict,
          note: inspectionNote.trim(),
          expectedRevision: inspectionRevisionOf(payload, detail.actions),
        },
        'Inspecția este salvată pe telefon.',
        {
          collectEvidence: true,
          onRecorded() {
            setInspectionNote('');
            setVerdict('functional');
          },
        },
      ),
    saveDefect: () =>
      record('equipment_defect', { action: 'report', reason: defect.trim() }, 'Defectul este salvat pe telefon.', {
        collectEvidence: true,
        onRecorded: () => setDefect(''),
      }),
  };
}
