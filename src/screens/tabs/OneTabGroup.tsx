/*
 * Keeps one tab group in the navigator: the first announces itself to `openScreen`, while a second
 * one closes itself and hands its target on.
 */
import { useGlobalSearchParams, useNavigation, useSegments } from 'expo-router';
import { type ReactNode, useEffect, useState } from 'react';
import { announceTabGroup, openScreen } from '@/components/openScreen';
import { WORKER_TABS } from './workerTabs';

const ROUTES = WORKER_TABS.map(({ route }) => route);

/** A link from outside goes to the router itself, which opens the tabs once more on top of whatever covers them. */
export function OneTabGroup({ children }: { children: ReactNode }) {
  const navigation = useNavigation();
  // Decided once, at the first render. With routes `(tabs)`, `teren-detaliu`, `(tabs)` the count
  // is 2, so the newcomer is the second.
  const [isSecond] = useState(() => (navigation.getState()?.routes ?? []).filter(isTabGroup).length > 1);
  useEffect(
    () =>
      isSecond
        ? undefined
        : announceTabGroup({
            routes: ROUTES,
            isOnTop: navigation.isFocused,
            formOnTop: () => formOnTop(navigation.getState()),
          }),
    [isSecond, navigation],
  );
  return isSecond ? <BackToFirstTabGroup /> : children;
}

/** The pages above the tabs on which a worker writes. */
const FORMS = [
  ...['teren-problema', 'teren-detaliu', 'verificare', 'utilaj-sef', 'cantitati'],
  ...['materiale', 'concedii', 'conversatie', 'conversatii-echipe'],
];

/**
 * Only string params survive: `concedii` with `{ id: 'a', n: 2 }` becomes `/concedii?id=a`. A page
 * outside `FORMS`, or an empty state, gives null.
 */
function formOnTop(state: { routes: readonly { name: string; params?: object }[] } | undefined): string | null {
  const { name = '', params = {} } = state?.routes.at(-1) ?? {};
  if (!FORMS.includes(name)) return null;
  const given = Object.entries(params).filter(([, value]) => typeof value === 'string') as [string, string][];
  return `/${name}?${new URLSearchParams(given)}`;
}

const isTabGroup = ({ name }: { name: string }) => name === '(tabs)';

function BackToFirstTabGroup() {
  const navigation = useNavigation();
  const segments = useSegments();
  const params = useGlobalSearchParams();
  // Kept in state because going back changes the segments and params that these hooks report.
  const [wanted] = useState({ pathname: `/${segments.join('/')}`, params });
  useEffect(() => {
    // The duplicate has to leave before the target is opened, or it would still lie on top.
    navigation.goBack();
    openScreen(wanted);
  }, [navigation, wanted]);
  return null;
}
