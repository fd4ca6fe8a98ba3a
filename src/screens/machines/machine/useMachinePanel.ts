import { useCallback, useEffect, useState } from 'react';
import type { DetailMessage } from '@/components/fieldWork/pieces';
import { useOneAtATime } from '@/hooks/fieldWork/useOneAtATime';
import { TASK_CHOICES_SHOWN, useSiteTaskChoices } from '@/hooks/fieldWork/useSiteTaskChoices';
import { useWorkerSession } from '@/hooks/useWorkerSession';
import type { Door, SiteMachineCommand, SiteMachineCommandScope } from '@/services/fieldWork/machines/command';
import { siteMachinePendingCommands } from '@/services/fieldWork/machines/pendingCommands';
import { officeTime } from '@/utils/time';
import { type DoorForm, EMPTY_FORM, isFilledIn, newCommand, payloadOf } from './doors';
import { sendCommand } from './sendCommand';
import { useMachineRead } from './useMachineRead';

export type MachinePanel = ReturnType<typeof useMachinePanel>;

/** For one chief and one machine: the panel is made anew for any other. */
export function useMachinePanel(scope: SiteMachineCommandScope) {
  const { companyId, workerId, equipmentId } = scope;
  const { session } = useWorkerSession();
  const read = useMachineRead(equipmentId, session);
  const { machine } = read;
  const tasks = useSiteTaskChoices(machine?.projectId).tasks.slice(0, TASK_CHOICES_SHOWN);
  const [pending, setPending] = useState<SiteMachineCommand | null | 'loading' | 'error'>('loading');
  const [door, setDoor] = useState<Door | null>(null);
  const [typed, setTyped] = useState(EMPTY_FORM);
  // A machine that has moved does not take the other site's task along.
  const form = { ...typed, taskId: tasks.find(({ id }) => id === typed.taskId)?.id ?? null };
  const [showsMore, setShowsMore] = useState(false);
  const [message, setMessage] = useState<DetailMessage | null>(null);
  const [isRefused, setRefused] = useState(false);
  const { isBusy, run } = useOneAtATime();

  const readPending = useCallback(() => {
    setPending('loading');
    siteMachinePendingCommands.load({ companyId, workerId, equipmentId }).then(setPending, () => setPending('error'));
  }, [companyId, workerId, equipmentId]);
  useEffect(readPending, [readPending]);

  const send = (command: SiteMachineCommand) =>
    run(async () => {
      setMessage(null);
      const outcome = await sendCommand({ command, isKept: command === pending, session, show: setPending });
      if (!outcome) return;
      setMessage(outcome.message);
      setRefused(outcome.isRefused === true);
      if (outcome.hasLostAccess) read.forbid();
      if (!outcome.isFinished) return;
      setPending(null);
      setDoor(null);
      setShowsMore(false);
      void read.reload();
    });

  const giveUp = (command: SiteMachineCommand) =>
    run(async () => {
      await siteMachinePendingCommands.giveUp(scope, command);
      setRefused(false);
      setMessage(null);
      setPending(null);
      void read.reload();
    });

  function submit(chosen: Door): void {
    if (!machine || pending !== null || !isFilledIn(chosen, form)) return;
    const payload = payloadOf(chosen, form, machine, officeTime.now());
    if (payload) void send(newCommand(scope, machine.projectId, chosen, payload));
    else setMessage({ kind: 'error', text: 'Scrie ore între 0 și 24 și/sau litri de combustibil.' });
  }

  return {
    read,
    tasks,
    pending,
    readPending,
    isRefused,
    send,
    giveUp,
    submit,
    door,
    form,
    showsMore,
    setShowsMore,
    message,
    isBusy,
    edit: (change: Partial<DoorForm>) => setTyped((last) => ({ ...last, ...change })),
    /** Null closes the form. */
    open(chosen: Door | null): void {
      if (isBusy) return;
      setMessage(null);
      setTyped(EMPTY_FORM);
      if (chosen === 'keep') submit(chosen);
      else setDoor(chosen);
    },
  };
}
