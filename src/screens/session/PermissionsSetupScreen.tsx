/*
 * Leads the worker through the phone permissions that automatic attendance needs and decides when
 * and where he may go on. Permission state comes from one hook, which also feeds the request flow;
 * evidence of an unfinished attendance comes from another. From these the page derives whether he
 * may continue, and that choice swaps the main button between going on and asking for everything.
 * Continuing reads the evidence again, writes a journal entry and then picks the route. Whoever
 * does not want this can choose attendance by hand instead.
 */
import { Redirect, router } from 'expo-router';
import { useEffect, useRef } from 'react';
import { ActivityIndicator, type ScrollView, StyleSheet, View } from 'react-native';
import { AuroraRule } from '@/components/Aurora';
import { Button } from '@/components/Button';
import { ErrorBoundary } from '@/components/ErrorBoundary';
import { Banner } from '@/components/fieldWork/pieces';
import { Heading, PageTitle } from '@/components/Heading';
import { openScreen } from '@/components/openScreen';
import { type } from '@/components/pageStyles';
import { WayBack } from '@/components/ScreenHeader';
import { TextLink } from '@/components/TextLink';
import { FontScaleText } from '@/components/text';
import { useAttendanceStart } from '@/hooks/useAttendanceStart';
import { usePermissions } from '@/hooks/usePermissions';
import { useMobileCopy } from '@/i18n';
import { checksInByHand } from '@/services/attendanceMode/checksInByHand';
import { isGuideSeen } from '@/services/workerSession/guideSeen';
import { isEndToEndAutomationEnabled } from '@/services/workerSession/permissionState';
import { consentOwner, isSameOwner, useAuthStore } from '@/store/authStore';
import { GN_ACCENTS } from '@/theme/ink';
import { timers } from '@/utils/time';
import { ActionPage } from './ActionPage';
import { declineTracking } from './declineTracking';
import { HOW_BY_HAND } from './OnboardingGhidScreen';
import { PermissionGroupRow } from './PermissionGroupRow';
import {
  describeMissingCritical,
  PERMISSION_GROUPS,
  type PermissionGroup,
  SHOWN_PERMISSIONS,
  stateOfGroup,
} from './permissionGroups';
import { recordPermissionsStep } from './setupJournal';
import { usePermissionFlow } from './usePermissionFlow';
import { useSetupReminder } from './useSetupReminder';
import { useUnfinishedAttendance } from './useUnfinishedAttendance';

const AUTOMATION_DELAY_MS = 250;
const OTHER_ACCOUNT =
  'Există un pontaj nefinalizat pentru alt cont. Intră cu contul corect sau anunță responsabilul firmei.';

export function PermissionsSetupScreen() {
  const isAuthenticated = useAuthStore((session) => session.isAuthenticated);
  // The content is a component of its own, so its permission, reminder and evidence hooks are not
  // mounted without a session.
  if (!isAuthenticated) return <Redirect href="/(auth)/login" />;
  return (
    <ErrorBoundary>
      <PermissionsSetupScreenContent />
    </ErrorBoundary>
  );
}

/** The session may be renewed at every return from the phone's settings; only another worker must not be led on. */
function preferManual(): Promise<void> {
  // The owner is taken at the press and compared each time the callback is asked, so a renewed
  // session of the same worker still passes.
  const owner = consentOwner(useAuthStore.getState());
  return declineTracking(() => isSameOwner(consentOwner(useAuthStore.getState()), owner));
}

/** Walks the worker through what the phone must allow for automatic attendance. */
function PermissionsSetupScreenContent() {
  const { copy } = useMobileCopy();
  const phone = usePermissions();
  const { permissions, isLoading, criticalGranted, verificationFailed } = phone;
  const flow = usePermissionFlow(phone);
  const unfinished = useUnfinishedAttendance();
  const attendanceStart = useAttendanceStart();
  const isByHand = checksInByHand();
  // Nothing is asked of the reminder while permissions are still loading, since `criticalGranted`
  // is not yet settled then, nor for whoever checks in by hand.
  useSetupReminder(!isLoading && !criticalGranted && !isByHand);
  // Whoever presses a button himself need only have been asked where he is.
  const isReady = criticalGranted || (isByHand && permissions.location !== 'undetermined');
  // An unfinished attendance opens the way even without permissions, so that the worker can still
  // reach the tabs and end it.
  const canContinue = isReady || unfinished.criticalAttendanceEvidence;

  const handleContinue = async () => {
    // Read again at the press, because the evidence may have changed since the last render. Both
    // the journal entry and the route below use this fresh result.
    const evidence = await unfinished.readNow();
    recordPermissionsStep({
      event: 'permissions_setup_continue_degraded_manual',
      severity: criticalGranted ? 'info' : 'warning',
      details: { permissionState: permissions, criticalGranted, ...evidence },
    });
    // `isReady` is tested first, so a worker who has both goes the normal way, through the guide
    // if he has not seen it. With neither ready permissions nor evidence, no route is taken and
    // the page stays.
    if (isReady) router.replace((await isGuideSeen()) ? '/' : '/onboarding-ghid');
    // The entry route would send the worker back here.
    else if (evidence.criticalAttendanceEvidence) router.replace('/(tabs)');
  };
  // Keeps the handler of the first render. The timer below therefore works with that render's
  // permissions and readiness, not with later ones.
  const continueAtFirst = useRef(handleContinue);
  useEffect(() => {
    // Outside automated runs no timer is set. The cleanup stops it on unmount, so it cannot
    // navigate after the page has gone.
    if (!isEndToEndAutomationEnabled()) return;
    const timer = timers.setTimeout(() => void continueAtFirst.current(), AUTOMATION_DELAY_MS);
    return () => timers.clearTimeout(timer);
  }, []);

  // The rows, the progress count and the jump to the first unfinished group all use this list, so
  // they agree and keep the order of `PERMISSION_GROUPS`.
  const groups = PERMISSION_GROUPS.map((group) => ({
    group,
    state: stateOfGroup(group, permissions, verificationFailed),
  }));
  // Loading and failed verification come before the count, because the states are not reliable
  // then. With one of three groups done it would read "1 din 3 gata".
  const progress = () => {
    if (isLoading) return copy('Verificăm…');
    if (verificationFailed) return copy('Verificare indisponibilă');
    const done = groups.filter(({ state }) => state.allDone).length;
    return copy('{{done}} din {{total}} gata', { done, total: groups.length });
  };
  // Holds the first unfinished group, or a falsy value while loading, after a failed verification
  // or when all are done. Only with a group does the progress text become a link that scrolls to
  // it.
  const missing = !isLoading && !verificationFailed && groups.find(({ state }) => !state.allDone);
  const page = useRef<ScrollView>(null);
  // Kept in a ref because the positions are needed only at a press and storing them should not
  // render the page again.
  const places = useRef<Partial<Record<PermissionGroup['key'], number>>>({});
  // Shown only while the worker cannot continue. Another account's attendance comes first, since
  // permissions would not settle that, then the by-hand explanation, then the list of what is
  // missing.
  const missingNote = () => {
    if (unfinished.criticalAttendanceScopeMismatch) return copy(OTHER_ACCOUNT);
    // What he allows does not press the button for him.
    if (attendanceStart === 'by_hand') return copy(HOW_BY_HAND);
    // This `missing` is a string and hides the outer one, which is a group. An empty string leads
    // to the general sentence instead of a list with nothing in it.
    const missing = describeMissingCritical(permissions).join(', ');
    return missing
      ? copy(
          'Mai lipsește pentru Orvanta: {{permissions}}. Fără ele nu te pontăm singur. Apasă „Activează tot” sau pornește-le din Setări.',
          { permissions: missing },
        )
      : copy('Pentru auto-pontaj sunt necesare: locație, locație în fundal și locație precisă.');
  };
  // Counts every permission shown, not only the critical ones, so the offer to enable the rest can
  // remain after the worker may already continue.
  const isAnythingMissing = SHOWN_PERMISSIONS.some((key) => permissions[key] !== 'granted');

  // False when loading or when nothing is missing, in which case no button is drawn. It is the
  // main button until the worker can continue; then it moves to the foot of the page as a
  // secondary one.
  const enableAll = !isLoading && isAnythingMissing && (
    <Button
      variant={canContinue ? 'secondary' : 'primary'}
      accessibilityLabel={copy('Activează tot — îți cerem permisiunile una câte una')}
      isBusy={flow.isBusy}
      label={flow.isBusy ? copy('Îți cerem permisiunile…') : copy('Activează tot')}
      onPress={flow.handleEnableAll}
      testID="permissions-enable-all-btn"
    />
  );
  // Disabled while a request runs, so the worker cannot leave the page between two of the phone's
  // questions.
  const goOn = (
    <Button
      icon="arrow-forward"
      isDisabled={isLoading || flow.isBusy}
      label={copy('Continuă')}
      onPress={handleContinue}
      testID="permissions-continue-btn"
    />
  );

  // A row calls for attention only when something critical is missing, its group has been
  // attempted and no request is running. A worker who has just arrived therefore sees no warning
  // about things he was never asked.
  return (
    <ActionPage
      testID="permissions-screen"
      above={<WayBack />}
      mainButton={canContinue ? goOn : enableAll}
      pageRef={page}
    >
      <View style={styles.intro}>
        <FontScaleText style={type.kicker}>{copy('Configurarea telefonului')}</FontScaleText>
        <PageTitle text={copy('Pregătim pontajul')} />
        <FontScaleText style={type.muted}>
          {copy('Câteva permisiuni ajută Orvanta să funcționeze și cu ecranul stins.')}
        </FontScaleText>
      </View>
      <AuroraRule />
      {!isLoading && !criticalGranted && unfinished.criticalAttendanceEvidence && (
        <Banner
          icon="warning-outline"
          isWarning
          text={copy(
            'Pontajul tău nefinalizat rămâne disponibil pentru ieșire sau verificare. Activează permisiunile pentru Orvanta.',
          )}
        />
      )}
      {unfinished.criticalAttendanceScopeMismatch && (
        <Banner icon="warning-outline" isWarning text={copy(OTHER_ACCOUNT)} />
      )}

      <View style={styles.heading}>
        <Heading text={copy('Ce pregătim')} />
        <View accessibilityLiveRegion="polite">
          {missing ? (
            <TextLink
              iconAfter="chevron-down"
              label={progress()}
              onPress={() => page.current?.scrollTo({ y: places.current[missing.group.key] })}
            />
          ) : (
            <FontScaleText style={type.small}>{progress()}</FontScaleText>
          )}
        </View>
      </View>
      {isLoading ? (
        <ActivityIndicator color={GN_ACCENTS.lime} size="large" style={styles.loading} />
      ) : (
        groups.map(({ group, state }) => (
          <View
            key={group.key}
            onLayout={({ nativeEvent }) => {
              // `y` counts from the direct parent, so wrapping the rows in a further view would
              // make the scroll link stop at the wrong place.
              places.current[group.key] = nativeEvent.layout.y;
            }}
          >
            <PermissionGroupRow
              group={group}
              state={state}
              permissions={permissions}
              needsAttention={state.criticalMissing && flow.attempted.has(group.key) && !flow.isBusy}
              isBusy={flow.isBusy}
              isRequesting={flow.isBusy && flow.requestingKey !== null && group.items.includes(flow.requestingKey)}
              onRequest={() => flow.handleRequestGroup(group)}
            />
          </View>
        ))
      )}
      {!isLoading && !canContinue && <FontScaleText style={type.body}>{missingNote()}</FontScaleText>}
      {!isLoading && verificationFailed && (
        <>
          <FontScaleText accessibilityLiveRegion="polite" style={type.warning}>
            {copy(
              'Nu am putut reverifica permisiunile. Starea anterioară nu este confirmată. Apasă „Verifică din nou” sau revino în aplicație.',
            )}
          </FontScaleText>
          <Button variant="secondary" label={copy('Verifică din nou')} onPress={() => phone.checkAllPermissions()} />
        </>
      )}
      <TextLink
        accessibilityRole="link"
        label={copy('Cum sunt folosite datele tale')}
        onPress={() => openScreen('/(tabs)/privacy')}
      />
      {canContinue ? (
        enableAll
      ) : (
        <>
          <FontScaleText style={[type.small, type.centred]}>
            {copy('Telefonul te întreabă pe rând. Tu alegi ce permiți.')}
          </FontScaleText>
          {/* Nobody has to give the phone away to be paid. */}
          <Button
            variant="secondary"
            isDisabled={flow.isBusy}
            label={copy('Prefer pontaj manual')}
            onPress={preferManual}
            testID="permissions-manual-btn"
          />
        </>
      )}
      <Button variant="ghost" label={copy('Deschide setările telefonului')} onPress={phone.openSettings} />
    </ActionPage>
  );
}

const styles = StyleSheet.create({
  intro: { gap: 6 },
  heading: { flexDirection: 'row', flexWrap: 'wrap', alignItems: 'baseline', justifyContent: 'space-between', gap: 8 },
  loading: { marginVertical: 48 },
});
