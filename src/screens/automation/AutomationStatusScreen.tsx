import { router, useLocalSearchParams } from 'expo-router';
import { ScrollView, StyleSheet, View } from 'react-native';
import { useSafeAreaInsets } from 'react-native-safe-area-context';
import { Button } from '@/components/Button';
import { PageTitle } from '@/components/Heading';
import { InternalRoute } from '@/components/InternalRoute';
import { layout, type } from '@/components/pageStyles';
import { FontScaleText } from '@/components/text';
import { type AutomationSimulationSnapshot, automationSimulationService } from '@/services/qa/automation';
import { useAutomationSnapshot } from './useAutomationSnapshot';

type Row = readonly [label: string, id: string, value: string];

function rowsOf(snapshot: AutomationSimulationSnapshot | null): Row[] {
  const capabilities = snapshot?.simulationCapabilities.join(', ');
  return [
    ['Harness', 'enabled', snapshot?.harnessEnabled ? 'enabled' : 'disabled'],
    ['Preset', 'preset-id', snapshot?.preset?.presetId ?? 'none'],
    ['Run', 'run-id', snapshot?.activeRun?.runId ?? 'none'],
    ['Expected surface', 'expected-surface', snapshot?.expectedSurface ?? 'n/a'],
    ['Expected outcome', 'expected-outcome', snapshot?.expectedOutcome ?? 'n/a'],
    ['Network', 'network-profile', snapshot?.networkProfile ?? 'n/a'],
    ['Permissions', 'permission-profile', snapshot?.permissionProfile ?? 'n/a'],
    ['Power', 'power-profile', snapshot?.powerProfile ?? 'n/a'],
    ['State', 'state-variant', snapshot?.stateVariant ?? 'n/a'],
    ['Capabilities', 'capabilities', capabilities || 'none'],
  ];
}

/** For the technical team, in English as its tools are. */
export function AutomationStatusScreen() {
  return (
    <InternalRoute>
      <AutomationStatus />
    </InternalRoute>
  );
}

function AutomationStatus() {
  const { runId } = useLocalSearchParams<{ runId?: string | string[] }>();
  const snapshot = useAutomationSnapshot();
  const { top, bottom } = useSafeAreaInsets();
  const reset = () => {
    const ofRun = typeof runId === 'string' ? runId : undefined;
    automationSimulationService.reset(ofRun).catch(() => undefined);
  };
  return (
    <ScrollView
      testID="automation-simulation-screen"
      style={layout.page}
      contentContainerStyle={[styles.content, { paddingTop: top + 24, paddingBottom: bottom + 24 }]}
    >
      <PageTitle text="Automation Simulation Status" />
      <FontScaleText style={type.muted}>Internal automation harness for cloud simulation runs.</FontScaleText>
      <View style={[layout.card, styles.rows]}>
        {rowsOf(snapshot).map(([label, id, value]) => (
          <View key={id}>
            <FontScaleText style={[type.kicker, styles.label]}>{label}</FontScaleText>
            <FontScaleText testID={`automation-simulation-${id}`} style={type.body}>
              {value}
            </FontScaleText>
          </View>
        ))}
      </View>
      <Button label="Back to app" onPress={() => router.replace('/')} />
      <Button testID="automation-simulation-reset-btn" variant="outline" label="Reset preset" onPress={reset} />
    </ScrollView>
  );
}

const styles = StyleSheet.create({
  content: { gap: 16, paddingHorizontal: 20 },
  rows: { gap: 14 },
  label: { textTransform: 'uppercase' },
});
