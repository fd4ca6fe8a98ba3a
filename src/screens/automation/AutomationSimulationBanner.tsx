import type { ReactNode } from 'react';
import { StyleSheet, View } from 'react-native';
import { SafeAreaInsetsContext, useSafeAreaInsets } from 'react-native-safe-area-context';
import { Icon } from '@/components/Icon';
import { FontScaleText } from '@/components/text';
import { FONTS } from '@/theme/fonts';
import { TONES } from '@/theme/ink';
import { useAutomationSnapshot } from './useAutomationSnapshot';

/** Marks a phone on which an automated run sets the timing, above whatever it shows. */
export function AutomationSimulationBanner({ children }: { children: ReactNode }) {
  const { harnessEnabled = false, activeRun, preset } = useAutomationSnapshot() ?? {};
  const insets = useSafeAreaInsets();
  const isShown = harnessEnabled && activeRun && preset;
  return (
    <>
      {isShown && (
        <View testID="automation-simulation-banner" style={[styles.bar, { paddingTop: insets.top + 8 }]}>
          <Icon name="flask-outline" size={20} color={TONES.amber.onTint} />
          <View style={styles.texts}>
            <FontScaleText style={[styles.text, styles.title]}>Automation harness activ</FontScaleText>
            <FontScaleText testID="automation-simulation-preset" style={styles.text}>
              {preset.presetId}
            </FontScaleText>
            <FontScaleText testID="automation-simulation-run" style={styles.text}>
              {activeRun.runId}
            </FontScaleText>
          </View>
        </View>
      )}
      {/* The strip already keeps clear of the phone's status bar. */}
      <SafeAreaInsetsContext value={isShown ? { ...insets, top: 0 } : insets}>{children}</SafeAreaInsetsContext>
    </>
  );
}

const styles = StyleSheet.create({
  bar: {
    flexDirection: 'row',
    alignItems: 'center',
    gap: 12,
    paddingHorizontal: 20,
    paddingBottom: 8,
    backgroundColor: TONES.amber.tint,
  },
  texts: { flex: 1, minWidth: 0 },
  text: { fontFamily: FONTS.regular, fontSize: 13, lineHeight: 18, color: TONES.amber.onTint },
  title: { fontFamily: FONTS.semibold, fontWeight: '600', textTransform: 'uppercase' },
});
