/*
 * Holds the parts that frame a list page: its head with title and subtitle, a sideways row of
 * filters, and the notice for an empty list. WorkerListHeader puts ListTitle under the screen
 * header, and ListTitle can also be used without it. The filters keep no choice of their own: a
 * tap goes out through onSelect and comes back as selected. What they do remember is whether the
 * row has already been scrolled to its first choice.
 */
import { useRef } from 'react';
import { type LayoutChangeEvent, ScrollView, StyleSheet, useWindowDimensions, View } from 'react-native';
import { FONTS } from '@/theme/fonts';
import { GN_ACCENTS, INK_SURFACES } from '@/theme/ink';
import { AuroraRule } from '../Aurora';
import { Icon, type IconName } from '../Icon';
import { InkGlow } from '../InkGlow';
import { Pressable } from '../Pressable';
import { type } from '../pageStyles';
import { ScreenHeader, type ScreenHeaderProps } from '../ScreenHeader';
import { FontScaleText } from '../text';

interface ListTitleProps {
  title: string;
  subtitle: string;
}

/** It mostly stands still above the page, also over a keyboard, and must leave it some room. */
export function ListTitle({ title, subtitle }: ListTitleProps) {
  return (
    <View>
      <FontScaleText accessibilityRole="header" maxFontSizeMultiplier={1.1} style={styles.title}>
        {title}
      </FontScaleText>
      <FontScaleText maxFontSizeMultiplier={1.4} style={styles.subtitle}>
        {subtitle}
      </FontScaleText>
    </View>
  );
}

/** The head of a page that says below its name what it is for. */
export function WorkerListHeader({ title, subtitle, ...way }: ListTitleProps & ScreenHeaderProps) {
  return (
    <View style={styles.head}>
      <InkGlow color={GN_ACCENTS.steel} intensity={0.1} cx={0.9} cy={0.3} radius={0.85} />
      <ScreenHeader {...way} />
      <View style={styles.names}>
        <ListTitle title={title} subtitle={subtitle} />
      </View>
      <AuroraRule />
    </View>
  );
}

/** Beside a row of filters, and a part of the next one. */
const MARGINS = 40 + 36;

interface WorkerListFiltersProps<Key extends string> {
  items: readonly { key: Key; label: string }[];
  selected: Key;
  onSelect: (key: Key) => void;
}

/**
 * Key is inferred from the caller's items, so onSelect hands back one of those keys and not just a
 * string. Keys must be unique, since they tell the pills apart for React and decide which one is
 * selected.
 */
export function WorkerListFilters<Key extends string>({ items, selected, onSelect }: WorkerListFiltersProps<Key>) {
  const { width } = useWindowDimensions();
  const row = useRef<ScrollView>(null);
  // A ref and not state, as a change here must not draw the row again.
  const hasOpened = useRef(false);
  /** He taps what he sees. What was chosen for him may stand beyond the edge. */
  function open({ nativeEvent: { layout } }: LayoutChangeEvent): void {
    // The layout is measured within the scrolled content, so this is how far the pill and its
    // margins reach past the window. In a window of 390, a pill at 300 that is 100 wide gives 300
    // + 100 + 76 - 390 = 86, and the row scrolls by 86. One at 100 gives -114 and the row stays.
    const beyond = layout.x + layout.width + MARGINS - width;
    if (!hasOpened.current && beyond > 0) row.current?.scrollTo({ x: beyond, animated: false });
    // Set also when no scroll was needed. Otherwise a pill tapped later, which then gets this
    // handler, could move the row under the finger.
    hasOpened.current = true;
  }
  // With taps persisting as handled, a pill reacts to the first tap while the keyboard is open; by
  // default that tap would just close the keyboard.
  return (
    <ScrollView
      ref={row}
      horizontal
      keyboardShouldPersistTaps="handled"
      showsHorizontalScrollIndicator={false}
      style={styles.filters}
      contentContainerStyle={styles.filterRow}
    >
      {items.map(({ key, label }) => {
        const isSelected = key === selected;
        return (
          <Pressable
            key={key}
            accessibilityRole="button"
            aria-selected={isSelected}
            onLayout={isSelected ? open : undefined}
            onPress={() => onSelect(key)}
            style={({ pressed }) => [styles.pill, isSelected && styles.selectedPill, pressed && styles.pressed]}
          >
            <FontScaleText style={[styles.pillLabel, isSelected && styles.selectedPillLabel]}>{label}</FontScaleText>
          </Pressable>
        );
      })}
    </ScrollView>
  );
}

interface WorkerListEmptyProps {
  icon: IconName;
  title: string;
  body: string;
  /** Both or none. */
  actionLabel?: string;
  onAction?: () => void;
}

/**
 * The button needs both the label and the handler; with one of them missing it is left out. The
 * double negation keeps an empty label from ending up as a bare string inside a View, which React
 * Native does not allow.
 */
export function WorkerListEmpty({ icon, title, body, actionLabel, onAction }: WorkerListEmptyProps) {
  return (
    <View style={styles.empty}>
      <View style={styles.emptyTile}>
        <Icon name={icon} size={26} color={GN_ACCENTS.steel} />
      </View>
      <FontScaleText accessibilityRole="header" style={styles.emptyTitle}>
        {title}
      </FontScaleText>
      <FontScaleText style={styles.emptyBody}>{body}</FontScaleText>
      {!!actionLabel && !!onAction && (
        <Pressable
          accessibilityRole="button"
          onPress={onAction}
          style={({ pressed }) => [styles.action, pressed && styles.pressed]}
        >
          <FontScaleText style={styles.actionLabel}>{actionLabel}</FontScaleText>
          <Icon name="arrow-forward" size={17} color={INK_SURFACES.text} />
        </Pressable>
      )}
    </View>
  );
}

/**
 * Where a shared text style is spread, it has to come first so that the sizes after it win. The
 * filters must not grow, because a horizontal ScrollView would otherwise take the free height of
 * its column.
 */
const styles = StyleSheet.create({
  pressed: { opacity: 0.7 },
  head: { overflow: 'hidden' },
  names: { paddingHorizontal: 20, paddingBottom: 16 },
  title: {
    fontFamily: FONTS.medium,
    fontWeight: '500',
    fontSize: 30,
    lineHeight: 38,
    letterSpacing: -0.8,
    color: INK_SURFACES.text,
  },
  subtitle: { ...type.small, lineHeight: 21, marginTop: 6 },
  filters: { flexGrow: 0 },
  filterRow: { gap: 8 },
  pill: {
    minHeight: 48,
    justifyContent: 'center',
    paddingHorizontal: 18,
    borderRadius: 24,
    borderWidth: 1,
    borderColor: INK_SURFACES.surfaceHair,
  },
  selectedPill: { backgroundColor: INK_SURFACES.text, borderColor: INK_SURFACES.text },
  pillLabel: { fontFamily: FONTS.medium, fontWeight: '500', fontSize: 13, color: INK_SURFACES.textMuted },
  selectedPillLabel: { color: INK_SURFACES.pageBg },
  empty: { alignItems: 'flex-start' },
  emptyTile: {
    width: 52,
    height: 52,
    borderRadius: 18,
    alignItems: 'center',
    justifyContent: 'center',
    backgroundColor: INK_SURFACES.surfaceRaised,
    marginBottom: 18,
  },
  emptyTitle: { fontFamily: FONTS.medium, fontWeight: '500', fontSize: 22, lineHeight: 29, color: INK_SURFACES.text },
  emptyBody: { ...type.muted, fontSize: 15, lineHeight: 23, marginTop: 6 },
  action: {
    flexDirection: 'row',
    alignItems: 'center',
    gap: 8,
    minHeight: 48,
    marginTop: 12,
    borderBottomWidth: 1,
    borderBottomColor: INK_SURFACES.surfaceHair,
  },
  actionLabel: { fontFamily: FONTS.semibold, fontWeight: '600', fontSize: 14, color: INK_SURFACES.text },
});
