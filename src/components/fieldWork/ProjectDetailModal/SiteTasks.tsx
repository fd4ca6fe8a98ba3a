/*
 * Lists the worker's tasks at one site and opens the pressed one in TaskDetailModal. The rows come
 * from a live query, and the transitions still pending on the phone are looked up by task id and
 * laid over them, so a row can show a later status than its own. Without an answer the section
 * says whether it is loading or cannot be read, and leads to the worker's own list instead. The
 * opened task is remembered here together with the worker who opened it.
 */
import { useState } from 'react';
import { ActivityIndicator, StyleSheet, View } from 'react-native';
import { type PendingTaskTransitions, usePendingTaskTransitions } from '@/hooks/fieldWork/usePendingTaskTransitions';
import { type LiveAnswer, useOwnQuery } from '@/hooks/useLiveQuery';
import { useHasToken, useSessionOwner } from '@/hooks/useSessionOwner';
import { useMobileCopy } from '@/i18n';
import { hapticService } from '@/services/feedback';
import { fieldStatusLabel, workerTaskStatus } from '@/services/fieldWork/fieldSubjects';
import { taskPendingLabel } from '@/services/fieldWork/pendingTransitions';
import { GN_ACCENTS, INK_SURFACES, TONES } from '@/theme/ink';
import { Button } from '../../Button';
import { Heading } from '../../Heading';
import { Icon, type IconName } from '../../Icon';
import { Pressable } from '../../Pressable';
import { layout, type } from '../../pageStyles';
import { FontScaleText } from '../../text';
import { TaskDetailModal, type WorkerTaskRow } from '../TaskDetailModal';
import { TaskPendingStatus } from '../TaskPendingStatus';

/**
 * Labels are keys for copy and are translated where they are drawn. An entry without an icon gets
 * the empty square in TaskRow, so an icon is needed only where the square would mislead.
 */
const STATUSES: Readonly<Record<string, { label: string; color: string; icon?: IconName }>> = {
  pending: { label: 'de făcut', color: INK_SURFACES.textMuted },
  in_progress: { label: 'în lucru', color: TONES.blue.base, icon: 'play-circle' },
  completion_submitted: { label: 'Trimis la verificare', color: GN_ACCENTS.steel },
  completed: { label: 'gata', color: INK_SURFACES.text, icon: 'checkbox' },
  blocked: { label: 'blocat', color: TONES.red.base },
};

/**
 * With a session token the query takes just the site, and the worker is not named in its
 * arguments. Without one the worker id has to be sent along.
 */
function useSiteTasks(projectId: string): LiveAnswer<WorkerTaskRow[]> {
  const { workerId } = useSessionOwner();
  // The arguments are null while there is neither a token nor a worker id, as there is then nobody
  // to ask for. Both branches lead to the one hook call below, which keeps the order of hooks the
  // same when a token comes or goes.
  const [name, args] = useHasToken()
    ? ['tasks:getTasksByWorkerIdForSession', { projectId }]
    : ['tasks:getTasksByWorkerId', workerId ? { workerId, projectId } : null];
  return useOwnQuery<WorkerTaskRow[]>(name, args);
}

export function SiteTasks({ projectId, onOpenMyWork }: { projectId: string; onOpenMyWork(): void }) {
  const { copy } = useMobileCopy();
  const { workerId } = useSessionOwner();
  const { answer: tasks, state } = useSiteTasks(projectId);
  const isLoading = state === 'loading';
  // Undefined until the tasks are there, which is different from an empty list of ids.
  const pending = usePendingTaskTransitions(tasks?.map(({ _id }) => _id));
  // The whole row is kept and not just its id, so the sheet still has something to show when the
  // task drops out of the live list.
  const [opened, setOpened] = useState<{ workerId: string | null; task: WorkerTaskRow } | null>(null);
  // If another worker signs in while a sheet is open, the ids differ, this turns null and the
  // sheet closes. With the same worker the modal below prefers the live row of that id, so changes
  // from the server reach the open sheet, and falls back to this copy.
  const remembered = opened?.workerId === workerId ? opened.task : null;
  const open = (task: WorkerTaskRow) => {
    hapticService.light();
    setOpened({ workerId, task });
  };
  return (
    <View style={styles.section}>
      <View style={layout.row}>
        <Heading text={copy('De făcut aici')} />
        {!!tasks?.length && <FontScaleText style={type.muted}>{tasks.length}</FontScaleText>}
      </View>
      {!tasks && (
        <>
          <View style={layout.row}>
            {isLoading && <ActivityIndicator color={GN_ACCENTS.steel} />}
            <FontScaleText style={[type.muted, layout.grow]}>
              {copy(isLoading ? 'Se încarcă lucrările…' : 'Lucrările de aici nu pot fi citite acum.')}
            </FontScaleText>
          </View>
          <FontScaleText style={type.small}>
            {copy('Poți vedea lucrările deja salvate pe telefon în Munca mea.')}
          </FontScaleText>
          <Button label={copy('Deschide Munca mea')} onPress={onOpenMyWork} variant="outline" />
        </>
      )}
      {state === 'empty' && <FontScaleText style={type.muted}>{copy('Nicio lucrare aici acum')}</FontScaleText>}
      {tasks?.map((task) => (
        <TaskRow key={task._id} task={task} pending={pending} onOpen={() => open(task)} />
      ))}
      <TaskDetailModal
        isOpen={remembered !== null}
        onClose={() => setOpened(null)}
        task={tasks?.find(({ _id }) => _id === remembered?._id) ?? remembered}
      />
    </View>
  );
}

function TaskRow({ task, pending, onOpen }: { task: WorkerTaskRow; pending: PendingTaskTransitions; onOpen(): void }) {
  const { copy } = useMobileCopy();
  // The row's own status is not enough: a task that is in_progress with completionState
  // "submitted" is shown as sent for checking, and progress made on the phone counts too.
  const status = workerTaskStatus(task, pending.progressForTask(task._id));
  const row = pending.forTask(task._id);
  // A status that the table does not know borrows the colour and square of "pending" but keeps its
  // own label from fieldStatusLabel, so a new server status does not break the row.
  const {
    label,
    color,
    icon = 'square-outline',
  } = STATUSES[status] ?? { ...STATUSES.pending!, label: fieldStatusLabel(status) };
  return (
    <Pressable
      accessibilityRole="button"
      accessibilityLabel={`${task.title}, ${copy(label)}. ${row ? taskPendingLabel(row) : ''} ${copy('Apasă pentru detalii.')}`}
      onPress={onOpen}
      style={({ pressed }) => [layout.row, styles.task, pressed && layout.pressed]}
    >
      <Icon name={icon} size={22} color={color} />
      <View style={layout.grow}>
        <FontScaleText style={type.body}>{task.title}</FontScaleText>
        <FontScaleText style={[type.small, { color }]}>{copy(label)}</FontScaleText>
        <TaskPendingStatus compact state={pending.state} row={row} />
      </View>
      <Icon name="chevron-forward" size={18} color={INK_SURFACES.textFaint} />
    </Pressable>
  );
}

/**
 * The minimum height keeps a row with a short title easy to press; longer titles and a pending
 * line make it grow.
 */
const styles = StyleSheet.create({
  section: { gap: 10 },
  task: { minHeight: 56, paddingBottom: 10, borderBottomWidth: 1, borderBottomColor: INK_SURFACES.surfaceHair },
});
