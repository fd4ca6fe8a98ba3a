import { type Href, router, useLocalSearchParams } from 'expo-router';
import { useEffect } from 'react';
import { ActivityIndicator, StyleSheet, View } from 'react-native';
import { InternalRoute } from '@/components/InternalRoute';
import { layout, type } from '@/components/pageStyles';
import { FontScaleText } from '@/components/text';
import { automationSimulationService, buildAutomationStatusRoute } from '@/services/qa/automation';
import { GN_ACCENTS } from '@/theme/ink';
import { oneParam } from '../routeParams';
import { buildAutomationDeepLink } from './automationLink';

async function routeFor(link: string | null, runId: string | undefined): Promise<string> {
  const answer = link ? await automationSimulationService.maybeHandleUrl(link).catch(() => null) : null;
  return answer?.handled ? answer.route : buildAutomationStatusRoute(runId);
}

/** Carries out what an automation link asks for, and shows what came of it. */
export function AutomationActionRouteScreen() {
  return (
    <InternalRoute>
      <AutomationAction />
    </InternalRoute>
  );
}

function AutomationAction() {
  const params = useLocalSearchParams();
  const link = buildAutomationDeepLink(params.action, params);
  const runId = oneParam(params.runId);
  useEffect(() => {
    let isShown = true;
    void routeFor(link, runId).then((route) => {
      if (isShown) router.replace(route as Href);
    });
    return () => {
      isShown = false;
    };
  }, [link, runId]);
  return (
    <View testID="automation-action-route" style={[layout.page, layout.centre, styles.page]}>
      <ActivityIndicator size="small" color={GN_ACCENTS.lime} />
      <FontScaleText style={type.muted}>Loading automation status...</FontScaleText>
    </View>
  );
}

const styles = StyleSheet.create({ page: { gap: 12 } });
