/*
 * Draws the bottom bar from `WORKER_TABS` and matches each entry with the navigator's own routes
 * by name. A press is logged, announced to the navigator as a `tabPress` event and only then
 * turned into navigation. The bar is positioned absolutely, so the screens run on beneath it and
 * must keep their own room at the end.
 */
import type { Tabs } from 'expo-router';
import type { ComponentProps, ReactNode } from 'react';
import { StyleSheet, useWindowDimensions, View } from 'react-native';
import { useSafeAreaInsets } from 'react-native-safe-area-context';
import { Icon } from '@/components/Icon';
import { Pressable } from '@/components/Pressable';
import { FontScaleText } from '@/components/text';
import { useMobileCopy } from '@/i18n';
import { logStartupStage } from '@/services/foundation/startupCrashLogger';
import { FONTS } from '@/theme/fonts';
import { GN_ACCENTS, INK_SURFACES } from '@/theme/ink';
import { getWorkerTabBarHeight, TAB_LABEL_LINE_HEIGHT } from './tabMetrics';
import { triggerWorkerTabHaptic, WORKER_TABS } from './workerTabs';

/**
 * Taken from the `tabBar` prop of `Tabs`, so it follows the router's types; `NonNullable` is
 * needed because the prop is optional.
 */
type TabBarProps = Parameters<NonNullable<ComponentProps<typeof Tabs>['tabBar']>>[0];

/** Floats over the screens of the tabs. */
export function WorkerTabBar({ state, navigation }: TabBarProps) {
  const { copy } = useMobileCopy();
  const { fontScale } = useWindowDimensions();
  const { bottom } = useSafeAreaInsets();

  // The event goes out even for the selected tab, so its screen can react to a repeated press.
  // Navigation follows only for another tab, and only if no listener prevented it. The haptic
  // waits for the next animation frame and so does not hold up the switch.
  const press = (route: { key: string; name: string }, isSelected: boolean) => {
    logStartupStage('tabs_tab_press_js', { route: route.name });
    requestAnimationFrame(() => triggerWorkerTabHaptic(route.name));
    const event = navigation.emit({ type: 'tabPress', target: route.key, canPreventDefault: true });
    if (!isSelected && !event.defaultPrevented) navigation.navigate(route.name);
  };

  // The pages reserve room with the same function. Its inset part matches the `paddingBottom`
  // below: with no inset and font scale 1 the height is 64 + 18 + 12 = 94, of which 12 stay empty.
  const height = getWorkerTabBarHeight(fontScale, bottom);
  return (
    <View accessibilityRole="tablist" style={[styles.bar, { height, paddingBottom: Math.max(bottom, 12) }]}>
      {WORKER_TABS.map(({ route: name, button }) => {
        // `state.index` counts in the navigator's order, so the place is looked up there and not
        // taken from the map. A route the navigator lacks gives -1 and is skipped. While a tab
        // without a button is open, no button is selected.
        const place = state.routes.findIndex((route) => route.name === name);
        if (!button || place < 0) return null;
        const isSelected = place === state.index;
        const title = copy(button.title);
        const color = isSelected ? INK_SURFACES.text : INK_SURFACES.textMuted;
        return (
          <Pressable
            key={name}
            accessibilityRole="tab"
            aria-selected={isSelected}
            accessibilityLabel={title}
            onPress={() => press(state.routes[place]!, isSelected)}
            style={({ pressed }) => [styles.tab, pressed && styles.pressed]}
            testID={button.testID}
          >
            {button.isRaised ? (
              <View style={styles.raised}>
                <Icon name={button.icon} size={28} color={GN_ACCENTS.onLime} />
              </View>
            ) : (
              <View style={[styles.icon, isSelected && styles.selectedIcon]}>
                <Icon name={button.icon} size={22} color={color} />
              </View>
            )}
            <WorkerTabLabel color={color}>{title}</WorkerTabLabel>
          </Pressable>
        );
      })}
    </View>
  );
}

/**
 * Its line height is the constant from which the bar's height is worked out, so the two change
 * together.
 */
export function WorkerTabLabel({ color, children }: { color: string; children: ReactNode }) {
  return <FontScaleText style={[styles.label, { color }]}>{children}</FontScaleText>;
}

/**
 * The `translateY` shifts move only what is drawn: the raised button stands 14 higher without
 * making the bar taller.
 */
const styles = StyleSheet.create({
  bar: {
    position: 'absolute',
    left: 0,
    right: 0,
    bottom: 0,
    flexDirection: 'row',
    alignItems: 'flex-end',
    paddingHorizontal: 12,
    borderTopWidth: StyleSheet.hairlineWidth,
    borderTopColor: INK_SURFACES.surfaceHair,
    backgroundColor: INK_SURFACES.surface,
  },
  tab: { flex: 1, minHeight: 60, alignItems: 'center', justifyContent: 'flex-end' },
  pressed: { opacity: 0.7 },
  icon: { width: 48, height: 34, borderRadius: 17, alignItems: 'center', justifyContent: 'center' },
  selectedIcon: { backgroundColor: INK_SURFACES.surfaceRaised, transform: [{ translateY: -3 }] },
  raised: {
    width: 60,
    height: 60,
    borderRadius: 20,
    alignItems: 'center',
    justifyContent: 'center',
    backgroundColor: GN_ACCENTS.lime,
    borderWidth: 4,
    borderColor: INK_SURFACES.surface,
    transform: [{ translateY: -14 }],
  },
  label: {
    width: '100%',
    marginTop: 4,
    fontFamily: FONTS.semibold,
    fontWeight: '600',
    fontSize: 13,
    lineHeight: TAB_LABEL_LINE_HEIGHT,
    textAlign: 'center',
  },
});
