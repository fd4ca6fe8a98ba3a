import { ActivityIndicator, StyleSheet, View } from 'react-native';
import { useLiveQuery } from '@/hooks/useLiveQuery';
import { useSessionOwner } from '@/hooks/useSessionOwner';
import { useMobileCopy } from '@/i18n';
import { fieldStatusLabel, workerTaskStatus } from '@/services/fieldWork/fieldSubjects';
import { GN_ACCENTS, INK_SURFACES, TONES } from '@/theme/ink';
import { Button } from '../../Button';
import { Icon, type IconName } from '../../Icon';
import { layout, type } from '../../pageStyles';
import { FontScaleText } from '../../text';

type SiteTask = Parameters<typeof workerTaskStatus>[0] & { _id: string; title: string };

const STATUSES: Readonly<Record<string, { label: string; color: string; icon?: IconName }>> = {
  pending: { label: 'de făcut', color: INK_SURFACES.textMuted },
  in_progress: { label: 'în lucru', color: TONES.blue.base, icon: 'play-circle' },
  completion_submitted: { label: 'Trimis la verificare', color: GN_ACCENTS.steel },
  completed: { label: 'gata', color: INK_SURFACES.text, icon: 'checkbox' },
  blocked: { label: 'blocat', color: TONES.red.base },
};

function useSiteTasks(projectId: string): SiteTask[] | undefined {
  const { sessionToken, workerId } = useSessionOwner();
  const [name, args] = sessionToken
    ? ['tasks:getTasksByWorkerIdForSession', { sessionToken, projectId }]
    : ['tasks:getTasksByWorkerId', workerId ? { workerId, projectId } : null];
  return useLiveQuery<SiteTask[]>(name, args).answer;
}

export function SiteTasks({ projectId, onOpenMyWork }: { projectId: string; onOpenMyWork(): void }) {
  const { copy } = useMobileCopy();
  const tasks = useSiteTasks(projectId);
  return (
    <View style={styles.section}>
      <View style={layout.row}>
        <FontScaleText accessibilityRole="header" style={type.heading}>
          {copy('De făcut aici')}
        </FontScaleText>
        {!!tasks?.length && <FontScaleText style={type.muted}>{tasks.length}</FontScaleText>}
      </View>
      {!tasks && (
        <>
          <View style={layout.row}>
            <ActivityIndicator color={GN_ACCENTS.steel} />
            <FontScaleText style={[type.muted, layout.grow]}>{copy('Se încarcă lucrările…')}</FontScaleText>
          </View>
          <FontScaleText style={type.small}>
            {copy('Poți vedea lucrările deja salvate pe telefon în Munca mea.')}
          </FontScaleText>
          <Button label={copy('Deschide Munca mea')} onPress={onOpenMyWork} variant="outline" />
        </>
      )}
      {tasks?.length === 0 && <FontScaleText style={type.muted}>{copy('Nicio lucrare aici acum')}</FontScaleText>}
      {tasks?.map((task) => (
        <TaskRow key={task._id} task={task} />
      ))}
    </View>
  );
}

function TaskRow({ task }: { task: SiteTask }) {
  const { copy } = useMobileCopy();
  const status = workerTaskStatus(task);
  const {
    label,
    color,
    icon = 'square-outline',
  } = STATUSES[status] ?? { ...STATUSES.pending!, label: fieldStatusLabel(status) };
  return (
    <View accessible accessibilityLabel={`${task.title}, ${copy(label)}.`} style={[layout.row, styles.task]}>
      <Icon name={icon} size={22} color={color} />
      <View style={layout.grow}>
        <FontScaleText style={type.body}>{task.title}</FontScaleText>
        <FontScaleText style={[type.small, { color }]}>{copy(label)}</FontScaleText>
      </View>
    </View>
  );
}

const styles = StyleSheet.create({
  section: { gap: 10 },
  task: { minHeight: 56, paddingBottom: 10, borderBottomWidth: 1, borderBottomColor: INK_SURFACES.surfaceHair },
});
