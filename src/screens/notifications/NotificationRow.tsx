import { Pressable, StyleSheet, View } from 'react-native';
import { decorative, Icon } from '@/components/Icon';
import { FontScaleText } from '@/components/text';
import { useTranslation } from '@/i18n';
import type { WorkerNotification } from '@/services/notifications';
import { notificationIcon, notificationTime } from '@/services/notifications/notificationDisplay';
import { FONTS } from '@/theme/fonts';
import { GN_ACCENTS, INK_SURFACES, TONES } from '@/theme/ink';

interface NotificationRowProps {
  item: WorkerNotification;
  now: number;
  onPress: () => void;
}

export function NotificationRow({ item, now, onPress }: NotificationRowProps) {
  const { t } = useTranslation();
  const { type, title, read, receiptTarget } = item;
  const body = item.body === title ? undefined : item.body;
  const { key, ...count } = notificationTime(item.createdAt, now);
  // There is no other place to read an announcement to its end.
  const numberOfLines = read && receiptTarget?.kind === 'worker_announcement' ? undefined : 2;
  const state = t(read ? 'workerScreens.read' : 'workerScreens.unread');
  return (
    <Pressable
      accessibilityRole="button"
      accessibilityLabel={[`${state}. ${title}.`, body].filter(Boolean).join(' ')}
      onPress={onPress}
      style={({ pressed }) => [styles.row, pressed && styles.pressed]}
    >
      <Icon
        name={notificationIcon(type, receiptTarget?.kind)}
        size={24}
        color={type === 'tracking_off' ? TONES.red.base : INK_SURFACES.text}
      />
      <View style={styles.texts}>
        <View style={styles.line}>
          <FontScaleText style={styles.age}>{t(`workerScreens.time.${key}`, count)}</FontScaleText>
          {read ? (
            <Icon name="checkmark-done" size={16} color={INK_SURFACES.textFaint} />
          ) : (
            <View {...decorative} style={styles.dot} />
          )}
        </View>
        <FontScaleText numberOfLines={numberOfLines} style={styles.title}>
          {title}
        </FontScaleText>
        {!!body && (
          <FontScaleText numberOfLines={numberOfLines} style={styles.body}>
            {body}
          </FontScaleText>
        )}
      </View>
    </Pressable>
  );
}

const styles = StyleSheet.create({
  row: { flexDirection: 'row', gap: 14, paddingVertical: 14 },
  pressed: { opacity: 0.7 },
  texts: { flex: 1, gap: 2 },
  line: { flexDirection: 'row', alignItems: 'center', justifyContent: 'space-between', minHeight: 20 },
  age: { fontFamily: FONTS.regular, fontSize: 14, lineHeight: 20, color: INK_SURFACES.textMuted },
  dot: { width: 9, height: 9, borderRadius: 5, backgroundColor: GN_ACCENTS.lime },
  title: { fontFamily: FONTS.semibold, fontWeight: '600', fontSize: 16, lineHeight: 22, color: INK_SURFACES.text },
  body: { fontFamily: FONTS.regular, fontSize: 15, lineHeight: 21, color: INK_SURFACES.textMuted },
});
