/*
 * Shows a waiting page while the scenario of a QA link is carried out, then replaces itself with
 * the route that belongs to it. `QaRoute` puts the link together from its parameters, and `follow`
 * does the work and returns where to go.
 */
import { router, useLocalSearchParams } from 'expo-router';
import { useEffect } from 'react';
import { ActivityIndicator, StyleSheet, View } from 'react-native';
import { CompanyName } from '@/components/CompanyName';
import { layout, type } from '@/components/pageStyles';
import { FontScaleText } from '@/components/text';
import { asksBeforeQaRun, isQaRootDiagnosticsEnabled, qaScenarioService } from '@/services/qa/scenarios';
import { GN_ACCENTS } from '@/theme/ink';
import { buildQaDeepLink, routeAfter } from './qaLink';

type Target = ReturnType<typeof routeAfter>;

async function follow(link: string, target: Target): Promise<Target> {
  // A link for which the diagnostics are not enabled runs nothing and leads to the start.
  if (!isQaRootDiagnosticsEnabled(link)) return '/';
  // The run is opened before the link is handled. Both calls swallow their failure, so that a
  // failed scenario still leads away from this page.
  if (!asksBeforeQaRun()) await qaScenarioService.openRun(link, 'qa_route').catch(() => undefined);
  await qaScenarioService.maybeHandleUrl(link).catch(() => undefined);
  return target;
}

/** Runs what a QA link asks for, and moves on. */
export function QaRoute() {
  const params = useLocalSearchParams();
  const link = buildQaDeepLink(params);
  const target = routeAfter(params);
  // Link and target are strings, so a render with equal values does not run the scenario again. A
  // page that has gone no longer navigates.
  useEffect(() => {
    let isShown = true;
    void follow(link, target).then((route) => {
      if (isShown) router.replace(route);
    });
    return () => {
      isShown = false;
    };
  }, [link, target]);
  return (
    <View testID="qa-route" style={[layout.page, layout.centre, styles.page]}>
      <FontScaleText style={[type.title, type.centred]}>
        <CompanyName />
      </FontScaleText>
      <FontScaleText style={[type.muted, type.centred]}>Se execută scenariul QA…</FontScaleText>
      <ActivityIndicator size="small" color={GN_ACCENTS.lime} />
    </View>
  );
}

const styles = StyleSheet.create({ page: { gap: 12, paddingHorizontal: 24 } });
