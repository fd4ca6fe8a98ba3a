/*
 * Draws a bell that opens the notifications page, with a badge while some are unread. The feed
 * hook gives the count, and that one number decides the spoken label, whether there is a badge,
 * and what stands in it.
 */
import { router } from 'expo-router';
import { StyleSheet, View } from 'react-native';
import { useNotificationFeed } from '@/hooks/useNotificationFeed';
import { useMobileCopy } from '@/i18n';
import { FONTS } from '@/theme/fonts';
import { GN_ACCENTS, INK_SURFACES, RADII } from '@/theme/ink';
import { decorative, Icon } from './Icon';
import { Pressable } from './Pressable';
import { FontScaleText } from './text';

/** How many notifications are unread, and the way to them. */
export function NotificationBell() {
  const { copy } = useMobileCopy();
  // At 0 there is no badge and the label names no number. At 12 the badge says "9+", while the
  // label still tells all 12.
  const { unreadCount: count } = useNotificationFeed();
  return (
    <Pressable
      accessibilityRole="button"
      accessibilityLabel={count > 0 ? copy('Notificări, {{count}} necitite', { count }) : copy('Notificări')}
      onPress={() => router.push('/notificari')}
      style={({ pressed }) => [styles.bell, pressed && styles.pressed]}
    >
      <Icon name="notifications-outline" size={24} color={INK_SURFACES.text} />
      {count > 0 && (
        <View {...decorative} style={styles.badge}>
          <FontScaleText allowFontScaling={false} style={styles.count}>
            {count > 9 ? '9+' : count}
          </FontScaleText>
        </View>
      )}
    </Pressable>
  );
}

/**
 * The badge is as wide at least as it is high, so one figure sits in a circle and "9+" stretches
 * it to a pill. Its height is fixed, which is why the count does not grow with the phone's font
 * size.
 */
const styles = StyleSheet.create({
  bell: {
    width: 48,
    height: 48,
    borderRadius: 18,
    alignItems: 'center',
    justifyContent: 'center',
    backgroundColor: INK_SURFACES.surface,
  },
  pressed: { opacity: 0.7 },
  badge: {
    position: 'absolute',
    top: 4,
    right: 4,
    minWidth: 20,
    height: 20,
    paddingHorizontal: 5,
    borderRadius: RADII.pill,
    alignItems: 'center',
    justifyContent: 'center',
    backgroundColor: GN_ACCENTS.lime,
  },
  count: { fontFamily: FONTS.bold, fontWeight: '700', fontSize: 12, lineHeight: 16, color: GN_ACCENTS.onLime },
});
