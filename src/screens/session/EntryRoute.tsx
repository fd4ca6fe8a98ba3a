/*
 * Decides which screen a worker sees first and opens it. Index joins the session store, the kiosk
 * state and the checks of useRequirements into a target route, and shows a waiting screen while
 * there is none. EntryRouteRedirect then records the hand-off before FirstScreen navigates. A
 * change in the store or a return to the app can yield another target, which takes the same path
 * again.
 */
import { useFocusEffect } from 'expo-router';
import { useCallback, useEffect, useRef, useState } from 'react';
import { appState } from '#platform/appState';
import { useIsKioskOpen } from '@/hooks/kiosk/useIsKioskOpen';
import { useMobileCopy } from '@/i18n';
import { checksInByHand } from '@/services/attendanceMode/checksInByHand';
import { isGuideSeen } from '@/services/workerSession/guideSeen';
import {
  type EntryHandoffDetails,
  type EntryTargetRoute,
  readNeedsPermissions,
  recordEntryRouteHandoff,
  resolveEntryTargetRoute,
} from '@/startup/entryRoute';
import { useAuthStore } from '@/store/authStore';
import { answerWithin } from '@/utils/timeLimit';
import { openAlone } from '../openAlone';
import { StartupBrandScreen } from '../root/StartupBrandScreen';

const CONSENT_LIMIT_MS = 5000;

/** Sends the worker to the screen that comes first, and decides again whenever something has changed meanwhile. */
export function Index() {
  const { copy } = useMobileCopy();
  // A session that needs a new sign-in counts as signed out, so its permissions and consent are
  // not checked either.
  const isAuthenticated = useAuthStore((session) => session.isAuthenticated && !session.needsReLogin);
  const hasTrackingConsent = useAuthStore((session) => session.hasTrackingConsent);
  const trackingConsentAccepted = useAuthStore((session) => session.trackingConsentAccepted);
  const workerNoticeState = useAuthStore((session) => session.workerNotice?.state ?? null);
  const isKioskOpen = useIsKioskOpen();
  const requirements = useRequirements(isAuthenticated);

  const targetRoute = resolveEntryTargetRoute({
    isAuthenticated,
    isKioskOpen,
    ...requirements,
    hasTrackingConsent,
    trackingConsentAccepted,
    workerNoticeState,
  });
  if (!targetRoute) return <EntryHandoffScreen label={copy('Se verifică sesiunea și permisiunile...')} />;
  return (
    <EntryRouteRedirect
      targetRoute={targetRoute}
      handoffDetails={{
        targetRoute,
        isAuthenticated,
        ...requirements,
        hasTrackingConsent: hasTrackingConsent ?? 'unknown',
      }}
    />
  );
}

/**
 * Reads the permissions and the consent of a signed-in worker and reports what is known so far. It
 * starts again when he signs in or out and each time the app becomes active.
 */
function useRequirements(isAuthenticated: boolean) {
  const [requirements, setRequirements] = useState({
    permissionsChecked: false,
    consentChecked: false,
    needsPermissions: false,
  });
  // Its value is not used; a new number, say from 0 to 1, only makes the effect below run again.
  const [returns, setReturns] = useState(0);
  useEffect(
    () =>
      appState.subscribe((state) => {
        if (state === 'active') setReturns((count) => count + 1);
      }),
    [],
  );

  // biome-ignore lint/correctness/useExhaustiveDependencies: what the worker changed outside is read at each return
  useEffect(() => {
    // Merges into the latest state. Two checks can overlap, and each must leave alone the fields
    // that the other one has set.
    const note = (found: Partial<typeof requirements>) => setRequirements((previous) => ({ ...previous, ...found }));
    if (!isAuthenticated) {
      // Signed out there is nothing to read, so both checks count as done and the decision need
      // not wait.
      note({ permissionsChecked: true, consentChecked: true });
      return;
    }
    const check = async () => {
      // Noted before the wait for the consent. If it were noted together with consentChecked, an
      // older check that ends late could overwrite a newer reading of the permissions.
      note({ needsPermissions: await readNeedsPermissions(), permissionsChecked: true });
      // A slow answer still reaches the session store, and the decision follows it.
      await answerWithin(useAuthStore.getState().loadTrackingConsent(), CONSENT_LIMIT_MS);
      // Only now is it known how he is recorded. By hand he is led to the permissions once.
      const wasLedThere = checksInByHand() && (await isGuideSeen());
      // Spreading false adds no field, so needsPermissions keeps its value unless he was led there
      // before.
      note({ ...(wasLedThere && { needsPermissions: false }), consentChecked: true });
    };
    // A failed check counts as missing permissions and ends the wait, since otherwise the worker
    // would stay on the waiting screen.
    check().catch(() => note({ needsPermissions: true, permissionsChecked: true, consentChecked: true }));
  }, [isAuthenticated, returns]);
  return requirements;
}

interface EntryRouteRedirectProps {
  targetRoute: EntryTargetRoute;
  handoffDetails: EntryHandoffDetails;
}

/** Tells each hand-off once, and always before the screen changes. */
export function EntryRouteRedirect({ targetRoute, handoffDetails }: EntryRouteRedirectProps) {
  const { copy } = useMobileCopy();
  // Index passes a new handoffDetails object at each render, so the effect below runs often; this
  // remembers the last target recorded and stops repeats. It is a ref because a change needs no
  // new render.
  const recorded = useRef<EntryTargetRoute | null>(null);
  // Lags behind targetRoute by one effect. React runs the effects of a child before those of its
  // parent, so a FirstScreen rendered at once would navigate before the hand-off is recorded.
  const [ready, setReady] = useState<EntryTargetRoute | null>(null);
  useEffect(() => {
    if (recorded.current !== targetRoute) {
      recorded.current = targetRoute;
      recordEntryRouteHandoff(targetRoute, handoffDetails);
    }
    setReady(targetRoute);
  }, [targetRoute, handoffDetails]);
  if (ready === targetRoute) return <FirstScreen route={targetRoute} />;
  return <EntryHandoffScreen label={copy('Se deschide aplicația...')} />;
}

function FirstScreen({ route }: { route: EntryTargetRoute }) {
  // Stays the same function while the route does; a new one at each render would make the focus
  // effect navigate again.
  const show = useCallback(() => openAlone(route), [route]);
  useFocusEffect(show);
  return null;
}

export function EntryHandoffScreen({ label }: { label: string }) {
  return <StartupBrandScreen label={label} />;
}
