/*
 * Draws titled rows that fold out beneath their headers. Accordion holds which places are open and
 * clones its items with active and onToggle, so a press travels up to toggle and comes back down
 * as a prop. An item keeps no open state of its own; it only animates towards what it is told.
 */
import { Children, type ComponentType, cloneElement, isValidElement, type ReactNode, useEffect, useState } from 'react';
import { Animated, LayoutAnimation, StyleSheet, View } from 'react-native';
import { colors } from '@/theme';
import { INK_SURFACES } from '@/theme/ink';
import { decorative, Icon } from './Icon';
import { onUiThread, useAnimatedValue } from './motion';
import { Pressable } from './Pressable';
import { type } from './pageStyles';
import { FontScaleText } from './text';

interface AccordionItemProps {
  title?: string;
  icon?: ComponentType<{ size: number; color: string; strokeWidth: number }>;
  active?: boolean;
  onToggle?: () => void;
  children?: ReactNode;
}

/**
 * The content is mounted only while the row is active, so any state inside it is lost when the row
 * closes.
 */
export function AccordionItem({ title, icon: Pictogram, active = false, onToggle, children }: AccordionItemProps) {
  // Starts at the end that fits active, so a row mounted open shows its chevron already turned.
  const turn = useAnimatedValue(active ? 1 : 0);
  useEffect(() => {
    Animated.spring(turn, { toValue: active ? 1 : 0, friction: 8, ...onUiThread }).start();
  }, [active, turn]);

  const rotate = turn.interpolate({ inputRange: [0, 1], outputRange: ['0deg', '180deg'] });
  return (
    <View style={styles.item}>
      <Pressable
        accessibilityRole="button"
        aria-expanded={active}
        onPress={() => {
          // Has to come before onToggle: configureNext animates just the next layout, which is the
          // one where the content appears or goes.
          LayoutAnimation.configureNext(LayoutAnimation.Presets.easeInEaseOut);
          onToggle?.();
        }}
        style={({ pressed }) => [styles.header, pressed && styles.pressed]}
      >
        {!!Pictogram && (
          <View {...decorative} style={[styles.well, active && styles.activeWell]}>
            <Pictogram size={16} color={active ? INK_SURFACES.text : colors.slate[400]} strokeWidth={2} />
          </View>
        )}
        <FontScaleText style={styles.title}>{title}</FontScaleText>
        <Animated.View style={{ transform: [{ rotate }] }}>
          <Icon name="chevron-down" size={16} color={colors.slate[400]} />
        </Animated.View>
      </Pressable>
      {active && !!children && <View style={[styles.content, !!Pictogram && styles.indented]}>{children}</View>}
    </View>
  );
}

interface AccordionProps {
  children?: ReactNode;
  allowMultiple?: boolean;
}

/** Titled rows that open one at a time, or several at once. */
export function Accordion({ children, allowMultiple = false }: AccordionProps) {
  // Positions among the children, so openness belongs to a place and not to the item standing
  // there. Children.map counts a null or false child too, so a conditional item does not shift its
  // neighbours.
  const [open, setOpen] = useState<readonly number[]>([]);

  const toggle = (place: number) =>
    setOpen((places) => {
      if (places.includes(place)) return places.filter((other) => other !== place);
      // With [0] open, a press on 2 gives [2], or [0, 2] when several are allowed.
      return allowMultiple ? [...places, place] : [place];
    });

  // Only direct AccordionItem children are wired up; one inside a fragment or another component
  // passes through unchanged. On a direct item, cloneElement replaces any active or onToggle the
  // caller has set.
  return (
    <View style={styles.accordion}>
      {Children.map(children, (child, place) =>
        isValidElement<AccordionItemProps>(child) && child.type === AccordionItem
          ? cloneElement(child, { active: open.includes(place), onToggle: () => toggle(place) })
          : child,
      )}
    </View>
  );
}

const styles = StyleSheet.create({
  accordion: { borderRadius: 16, backgroundColor: INK_SURFACES.surface, overflow: 'hidden' },
  item: { borderBottomWidth: 1, borderBottomColor: colors.slate[100] },
  header: {
    flexDirection: 'row',
    alignItems: 'center',
    gap: 12,
    minHeight: 56,
    paddingHorizontal: 16,
    paddingVertical: 10,
  },
  pressed: { opacity: 0.7 },
  well: {
    width: 32,
    height: 32,
    borderRadius: 16,
    alignItems: 'center',
    justifyContent: 'center',
    backgroundColor: colors.slate[50],
  },
  activeWell: { backgroundColor: INK_SURFACES.surfaceRaised },
  title: { ...type.strong, flex: 1, lineHeight: 22 },
  content: { paddingHorizontal: 16, paddingBottom: 16 },
  indented: { paddingLeft: 60 },
});
