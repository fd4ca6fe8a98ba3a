/*
 * Draws the three kinds of row in the home updates: the office conversation, a piece of work and a
 * notification. All are built on LinkRow and differ in their art, in what a press opens and in how
 * missing text is bridged. They keep no state; data and handlers come from the hooks of the panel
 * above.
 */
import { StyleSheet } from 'react-native';
import { AuroraIdentity } from '@/components/Aurora';
import { LinkRow } from '@/components/conversations/LinkRow';
import { TaskPendingStatus } from '@/components/fieldWork/TaskPendingStatus';
import { IconBadge } from '@/components/list/ListRow';
import { type } from '@/components/pageStyles';
import { FontScaleText } from '@/components/text';
import { useMobileCopy } from '@/i18n';
import type { WorkerNotification } from '@/services/notifications';
import { notificationIcon } from '@/services/notifications/notificationDisplay';
import { GN_ACCENTS } from '@/theme/ink';
import { timeLabel } from './updatesRules';
import type { HomeUpdates } from './useHomeUpdates';
import type { HomeWorkbenchState } from './useHomeWorkbench';
import type { HomeWorkItem } from './workbenchItems';

/**
 * Without a last message the row turns into a general door: its title, spoken label and route all
 * switch to the list of conversations. It is busy only while loading with nothing to show, and the
 * mark for new takes the place of the time.
 */
export function OfficeRow({ office: { last, state }, isNew, open, preview }: HomeUpdates & { preview: string }) {
  const { copy } = useMobileCopy();
  return (
    <LinkRow
      accessibilityLabel={last ? `${copy('Birou')}. ${preview}` : copy('Deschide conversațiile')}
      art={<AuroraIdentity name={copy('Birou')} size={40} />}
      aside={isNew ? copy('Nou') : timeLabel(last?.createdAt)}
      isAsideNew={isNew}
      isBusy={state === 'loading' && !last}
      onPress={() => open(last ? { pathname: '/conversatie', params: { view: 'office' } } : '/conversatii')}
      preview={preview}
      title={copy(last ? 'Birou' : 'Conversațiile tale')}
    />
  );
}

/**
 * Needs an entry for each kind of work item, since the row looks its icon up without a fallback.
 */
const WORK_ICONS = { proof: 'camera-outline', shift: 'location-outline', task: 'checkbox-outline' } as const;

export function HomeWorkRow({ item, state: { pending, open } }: { item: HomeWorkItem; state: HomeWorkbenchState }) {
  const { copy } = useMobileCopy();
  // The item carries its action and its time as copy keys, translated on drawing; its title and
  // detail are shown as they are.
  const action = copy(item.action);
  // An empty detail is skipped so that no blank line is left. The pending status appears only for
  // an item tied to a task, looked up by that task's id.
  return (
    <LinkRow
      accessibilityLabel={`${item.title}. ${action}`}
      art={<IconBadge ion={WORK_ICONS[item.kind]} tone="ink" />}
      kicker={copy(item.when)}
      onPress={() => open(item)}
      title={item.title}
    >
      {item.detail !== '' && <FontScaleText style={type.small}>{item.detail}</FontScaleText>}
      <FontScaleText style={[type.kicker, styles.action]}>{action}</FontScaleText>
      {item.taskId !== undefined && (
        <TaskPendingStatus compact state={pending.state} row={pending.forTask(item.taskId)} />
      )}
    </LinkRow>
  );
}

export function TopNotificationRow({ item, onPress }: { item: WorkerNotification; onPress(): void }) {
  const { copy } = useMobileCopy();
  const { title, body } = item;
  // A body that is missing or merely repeats the title is replaced by an invitation to open the
  // details, so the same words do not stand twice. Notifications of type 'tracking_off' get the
  // red badge.
  return (
    <LinkRow
      accessibilityLabel={body ? `${title}. ${body}` : title}
      art={<IconBadge ion={notificationIcon(item.type)} tone={item.type === 'tracking_off' ? 'red' : 'ink'} />}
      onPress={onPress}
      preview={!body || body === title ? copy('Deschide detaliile') : body}
      title={title}
    />
  );
}

const styles = StyleSheet.create({
  action: { marginTop: 2, color: GN_ACCENTS.steel },
});
