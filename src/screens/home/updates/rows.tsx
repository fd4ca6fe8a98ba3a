import type { ReactNode } from 'react';
import { ActivityIndicator, Pressable, StyleSheet, View } from 'react-native';
import { AuroraIdentity } from '@/components/Aurora';
import { TaskPendingStatus } from '@/components/fieldWork/TaskPendingStatus';
import { look } from '@/components/hours/look';
import { Icon } from '@/components/Icon';
import { IconBadge } from '@/components/list/ListRow';
import { layout, type } from '@/components/pageStyles';
import { CopyText, FontScaleText } from '@/components/text';
import { useMobileCopy } from '@/i18n';
import type { WorkerNotification } from '@/services/notifications';
import { notificationIcon } from '@/services/notifications/notificationDisplay';
import { GN_ACCENTS, INK_SURFACES } from '@/theme/ink';
import { timeLabel } from './updatesRules';
import type { HomeUpdates } from './useHomeUpdates';
import type { HomeWorkbenchState } from './useHomeWorkbench';
import type { HomeWorkItem } from './workbenchItems';

interface RowProps {
  label: string;
  head: ReactNode;
  isBusy?: boolean;
  onPress(): void;
  children: ReactNode;
}

function Row({ label, head, isBusy = false, onPress, children }: RowProps) {
  return (
    <Pressable
      accessibilityRole="button"
      accessibilityLabel={label}
      onPress={onPress}
      style={({ pressed }) => [layout.row, styles.row, pressed && layout.pressed]}
    >
      {head}
      <View style={layout.grow}>{children}</View>
      {isBusy ? (
        <ActivityIndicator color={INK_SURFACES.textMuted} />
      ) : (
        <Icon name="chevron-forward" size={18} color={INK_SURFACES.textFaint} />
      )}
    </Pressable>
  );
}

export function OfficeRow({ office: { last, state }, isNew, open, preview }: HomeUpdates & { preview: string }) {
  const { copy } = useMobileCopy();
  return (
    <Row
      head={<AuroraIdentity name={copy('Birou')} size={42} />}
      isBusy={state === 'loading' && !last}
      label={last ? `${copy('Birou')}. ${preview}` : copy('Deschide conversațiile')}
      onPress={() => open(last ? { pathname: '/conversatie', params: { view: 'office' } } : '/conversatii')}
    >
      <View style={layout.row}>
        <CopyText style={[type.strong, layout.grow]}>{last ? 'Birou' : 'Conversațiile tale'}</CopyText>
        <FontScaleText style={isNew ? [look.label, styles.fresh] : look.note}>
          {isNew ? copy('Nou') : timeLabel(last?.createdAt)}
        </FontScaleText>
      </View>
      <FontScaleText numberOfLines={2} style={type.small}>
        {preview}
      </FontScaleText>
    </Row>
  );
}

const WORK_ICONS = { proof: 'camera-outline', shift: 'location-outline', task: 'checkbox-outline' } as const;

export function HomeWorkRow({ item, state: { pending, open } }: { item: HomeWorkItem; state: HomeWorkbenchState }) {
  const { copy } = useMobileCopy();
  const action = copy(item.action);
  const day = copy(item.kind === 'shift' && item.when !== 'Mâine' ? 'Azi' : item.when);
  const label = [item.title, day, item.detail, action].filter(Boolean).join('. ');
  return (
    <Row head={<IconBadge ion={WORK_ICONS[item.kind]} tone="ink" />} label={label} onPress={() => open(item)}>
      <CopyText style={[look.kicker, styles.when]}>{item.when}</CopyText>
      <FontScaleText style={type.strong}>{item.title}</FontScaleText>
      {item.detail !== '' && <FontScaleText style={type.small}>{item.detail}</FontScaleText>}
      <FontScaleText style={[look.label, styles.action]}>{action}</FontScaleText>
      {item.taskId !== undefined && (
        <TaskPendingStatus compact state={pending.state} row={pending.forTask(item.taskId)} />
      )}
    </Row>
  );
}

export function TopNotificationRow({ item, onPress }: { item: WorkerNotification; onPress(): void }) {
  const { copy } = useMobileCopy();
  const { title, body } = item;
  return (
    <Row
      head={<IconBadge ion={notificationIcon(item.type)} tone={item.type === 'tracking_off' ? 'red' : 'ink'} />}
      label={body ? `${title}. ${body}` : title}
      onPress={onPress}
    >
      <FontScaleText style={type.strong}>{title}</FontScaleText>
      <FontScaleText numberOfLines={2} style={type.small}>
        {!body || body === title ? copy('Deschide detaliile') : body}
      </FontScaleText>
    </Row>
  );
}

const styles = StyleSheet.create({
  row: { minHeight: 48, paddingVertical: 2 },
  fresh: { color: GN_ACCENTS.lime },
  when: { textTransform: 'uppercase' },
  action: { marginTop: 2, color: GN_ACCENTS.steel },
});
