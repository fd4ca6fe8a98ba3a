/*
 * A card with a header that can be pressed and a body that is rendered only while it is open. It
 * keeps no state: the caller holds isOpen and changes it in onToggle, so several cards can be made
 * to depend on one another.
 */
import type { ReactNode } from 'react';
import { StyleSheet, View } from 'react-native';
import { Icon, type IconName } from '@/components/Icon';
import { IconBadge } from '@/components/list/ListRow';
import { Pressable } from '@/components/Pressable';
import { layout, type } from '@/components/pageStyles';
import { FontScaleText } from '@/components/text';
import { INK_SURFACES } from '@/theme/ink';

interface DisclosureProps {
  title: string;
  subtitle?: string;
  /** What a screen reader says in place of the title. */
  label?: string;
  icon?: IconName;
  isOpen: boolean;
  onToggle: () => void;
  children: ReactNode;
}

/** A titled card that shows its text only to those who want to read it. */
export function Disclosure({ title, subtitle, label = title, icon, isOpen, onToggle, children }: DisclosureProps) {
  // A closed body is unmounted, so state inside children is lost on closing unless the caller
  // keeps it. The accessibility label takes the place of the texts within the button, which means
  // that a subtitle is read out only if label contains it.
  return (
    <View style={[layout.card, styles.card]}>
      <Pressable
        accessibilityRole="button"
        accessibilityLabel={label}
        aria-expanded={isOpen}
        onPress={onToggle}
        style={({ pressed }) => [layout.row, styles.header, pressed && layout.pressed]}
      >
        {icon && <IconBadge ion={icon} size={36} tone="ink" />}
        <View style={layout.grow}>
          <FontScaleText style={type.strong}>{title}</FontScaleText>
          {!!subtitle && <FontScaleText style={type.small}>{subtitle}</FontScaleText>}
        </View>
        <Icon name={isOpen ? 'chevron-down' : 'chevron-forward'} size={20} color={INK_SURFACES.textMuted} />
      </Pressable>
      {isOpen && <View style={styles.body}>{children}</View>}
    </View>
  );
}

/**
 * The card gives up its padding because header and body bring their own; the area that reacts to a
 * press thus reaches the edges of the card.
 */
const styles = StyleSheet.create({
  card: { padding: 0 },
  header: { minHeight: 60, paddingHorizontal: 16, paddingVertical: 12 },
  body: { gap: 12, paddingHorizontal: 16, paddingBottom: 18 },
});
