/*
 * Draws one notification as a pressable row from its item and the time it is given. It keeps no
 * state: the parent owns the clock and decides what a press does. The read flag drives the spoken
 * state, the mark beside the time and, for announcements, whether the text is cut.
 */
import { StyleSheet, View } from 'react-native';
import { decorative, Icon } from '@/components/Icon';
import { Pressable } from '@/components/Pressable';
import { layout, type } from '@/components/pageStyles';
import { FontScaleText } from '@/components/text';
import { useTranslation } from '@/i18n';
import type { WorkerNotification } from '@/services/notifications';
import { notificationIcon, notificationTime } from '@/services/notifications/notificationDisplay';
import { GN_ACCENTS, INK_SURFACES, TONES } from '@/theme/ink';

interface NotificationRowProps {
  item: WorkerNotification;
  now: number;
  onPress: () => void;
}

export function NotificationRow({ item, now, onPress }: NotificationRowProps) {
  const { t } = useTranslation();
  const { title, read, receiptTarget } = item;
  // A body that repeats the title is neither shown nor spoken a second time.
  const body = item.body === title ? undefined : item.body;
  // The key picks the translation, and whatever else notificationTime returns is passed on as the
  // values to fill in.
  const { key, ...count } = notificationTime(item.createdAt, now);
  // There is no other place to read an announcement to its end.
  const numberOfLines = read && receiptTarget?.kind === 'worker_announcement' ? undefined : 2;
  // The spoken label begins with the read state, which is otherwise shown only by the dot or the
  // check mark. For title "Anunț a" and body "Mâine" it reads state, "Anunț a.", "Mâine"; a
  // missing or empty body is filtered out, leaving no stray space.
  const state = t(read ? 'workerScreens.read' : 'workerScreens.unread');
  return (
    <Pressable
      accessibilityRole="button"
      accessibilityLabel={[`${state}. ${title}.`, body].filter(Boolean).join(' ')}
      onPress={onPress}
      style={({ pressed }) => [styles.row, pressed && layout.pressed]}
    >
      <Icon
        name={notificationIcon(item.type, receiptTarget?.kind)}
        size={24}
        color={item.type === 'tracking_off' ? TONES.red.base : INK_SURFACES.text}
      />
      <View style={layout.grow}>
        <View style={styles.line}>
          <FontScaleText style={type.small}>{t(`workerScreens.time.${key}`, count)}</FontScaleText>
          {read ? (
            <Icon name="checkmark-done" size={16} color={INK_SURFACES.textFaint} />
          ) : (
            <View {...decorative} style={styles.dot} />
          )}
        </View>
        <FontScaleText numberOfLines={numberOfLines} style={type.strong}>
          {title}
        </FontScaleText>
        {!!body && (
          <FontScaleText numberOfLines={numberOfLines} style={type.muted}>
            {body}
          </FontScaleText>
        )}
      </View>
    </Pressable>
  );
}

/**
 * The minimum height of 20 exceeds both marks, 16 and 9, so swapping the dot for the check mark
 * does not move the text below.
 */
const styles = StyleSheet.create({
  row: { flexDirection: 'row', gap: 14, paddingVertical: 14 },
  line: { flexDirection: 'row', alignItems: 'center', justifyContent: 'space-between', minHeight: 20 },
  dot: { width: 9, height: 9, borderRadius: 5, backgroundColor: GN_ACCENTS.lime },
});
