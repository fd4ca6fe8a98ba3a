/*
 * Draws a card-like row with an icon, a title, an optional detail and a chevron, and pushes its
 * route when pressed. It holds no state: the caller decides what the detail says and whether it
 * stands out in amber.
 */
import { router } from 'expo-router';
import { StyleSheet, View } from 'react-native';
import { INK_SURFACES, TONES } from '@/theme/ink';
import { Icon, type IconName } from '../Icon';
import { IconBadge } from '../list/ListRow';
import { Pressable } from '../Pressable';
import { layout, type } from '../pageStyles';
import { FontScaleText } from '../text';
import { look } from './look';

interface DoorRowProps {
  icon: IconName;
  title: string;
  /**
   * An empty text counts as none: no line is drawn and nothing is added to the spoken label.
   */
  detail?: string;
  /** The detail waits for the worker, or for a network. */
  isWaiting?: boolean;
  /**
   * Pushed, not replaced, so the screen with this row stays below and back returns to it.
   */
  route: string;
  /**
   * Without it the title and the detail are joined by a full stop.
   */
  accessibilityLabel?: string;
  testID?: string;
}

/** A row that leads to another screen. */
export function DoorRow({ icon, title, detail, isWaiting = false, route, accessibilityLabel, testID }: DoorRowProps) {
  return (
    <Pressable
      accessibilityRole="button"
      accessibilityLabel={accessibilityLabel ?? (detail ? `${title}. ${detail}` : title)}
      onPress={() => router.push(route)}
      style={({ pressed }) => [look.card, layout.row, styles.door, pressed && layout.pressed]}
      testID={testID}
    >
      <IconBadge ion={icon} tone="ink" />
      <View style={layout.grow}>
        <FontScaleText style={type.strong}>{title}</FontScaleText>
        {!!detail && <FontScaleText style={isWaiting ? styles.waiting : type.small}>{detail}</FontScaleText>}
      </View>
      <Icon name="chevron-forward" size={18} color={INK_SURFACES.textFaint} />
    </Pressable>
  );
}

const styles = StyleSheet.create({
  door: { padding: 14, borderRadius: 22 },
  waiting: { ...type.strong, fontSize: 14, lineHeight: 20, color: TONES.amber.base },
});
