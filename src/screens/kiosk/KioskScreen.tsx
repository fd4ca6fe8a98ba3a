/*
 * Decides what the kiosk page shows: the opening question, the running terminal, the choice of a
 * site, or a waiting or error state. Two things settle it: how far the kiosk's data has been read,
 * and whether this phone is noted as an open kiosk. The second may be unknown for a while, and the
 * code treats that differently from a plain no. Back is handled here for the states in which the
 * terminal is not shown.
 */
import { ActivityIndicator, StyleSheet, View } from 'react-native';
import { useSafeAreaInsets } from 'react-native-safe-area-context';
import { Button } from '@/components/Button';
import { ErrorBoundary } from '@/components/ErrorBoundary';
import { InternalRoute } from '@/components/InternalRoute';
import { layout, type } from '@/components/pageStyles';
import { CopyText } from '@/components/text';
import { useIsKioskOpen } from '@/hooks/kiosk/useIsKioskOpen';
import { useBackKeyWhile } from '@/hooks/useBackKeyWhile';
import { useMobileCopy } from '@/i18n';
import type { ReadState } from '@/services/foundation/readState';
import type { BootstrapProject } from '@/services/workerSession/mobileSessionBootstrap';
import { useAuthStore } from '@/store/authStore';
import { GN_ACCENTS } from '@/theme/ink';
import { CloseQuestion } from './CloseQuestion';
import { KioskSetUp } from './KioskSetUp';
import { OpeningQuestion } from './OpeningQuestion';
import { Terminal } from './Terminal';
import { useExitWithoutPin } from './useExitWithoutPin';
import { useKiosk } from './useKiosk';

export function KioskScreen() {
  const { copy } = useMobileCopy();
  const { top, bottom } = useSafeAreaInsets();
  // Serves as the key of the error boundary: another company mounts the content anew and drops an
  // error caught for the former one.
  const companyId = useAuthStore((session) => session.user?.companyId);
  // Not known yet counts as not open here, so the route is excused from its usual check only for a
  // kiosk that surely is open.
  const isOpen = useIsKioskOpen() === true;
  return (
    <InternalRoute
      isLeftOpen={isOpen}
      message={copy('Modul chioșc se activează de către firmă — nu ai nimic de setat aici.')}
    >
      <View style={[layout.page, { paddingTop: top, paddingBottom: bottom }]}>
        <ErrorBoundary key={companyId}>
          <KioskContent />
        </ErrorBoundary>
      </View>
    </InternalRoute>
  );
}

/**
 * Both the opening question and the terminal need data that is ready and a definite answer on
 * whether the kiosk is open. While that answer is unknown, ready data still falls through to
 * NotReady, which then shows its spinner.
 */
function KioskContent() {
  const { state, view, refresh, chooseProject, chooseAgain, keepChosen, tryAgain } = useKiosk();
  const isOpen = useIsKioskOpen();
  if (state === 'ready' && isOpen === false)
    return <OpeningQuestion site={view.status.config?.projectName ?? ''} onChooseSite={chooseAgain} />;
  if (state === 'ready' && isOpen) return <Terminal view={view} refresh={refresh} />;
  return <NotReady state={state} onChoose={chooseProject} onKeepChosen={keepChosen} onTryAgain={tryAgain} />;
}

interface NotReadyProps {
  state: ReadState;
  onChoose: (project: BootstrapProject) => void;
  /** Where a site is chosen already. */
  onKeepChosen: (() => void) | undefined;
  onTryAgain: () => void;
}

/** Of a kiosk that was open before: a restart leads whoever stands before it here, and no PIN can be checked. */
function NotReady({ state, onChoose, onKeepChosen, onTryAgain }: NotReadyProps) {
  const { copy } = useMobileCopy();
  // Also of one that is set up, for as long as nobody knows whether it is open.
  const isLoading = state === 'loading' || state === 'ready';
  // Unknown counts as opened, unlike in KioskScreen: Back stays taken until it is certain that the
  // kiosk was not open.
  const wasOpened = useIsKioskOpen() !== false;
  const { exit, isAskedToSignOut, closeQuestion } = useExitWithoutPin();
  // Its PINs are there in a moment, and hers leads out.
  const leave = () => {
    if (!isLoading) void exit();
  };
  // A site chosen before comes first: Back then merely keeps it. Otherwise Back leads to the exit
  // if the kiosk was opened, and if it was not, the key is left to the router.
  const onBack = onKeepChosen ?? (wasOpened ? leave : undefined);
  // The hook runs at each render, as hooks must, and its flag says whether the key is wanted.
  // During loading it is still taken, though leave does nothing then.
  useBackKeyWhile(onBack !== undefined, () => onBack?.());
  return (
    <>
      {state === 'empty' ? (
        <KioskSetUp onChoose={onChoose} onBack={onBack} />
      ) : (
        <View style={[layout.centre, styles.waiting]}>
          {isLoading ? (
            <>
              <ActivityIndicator size="large" color={GN_ACCENTS.lime} />
              <CopyText style={[type.muted, type.centred]}>Se inițializează kiosk-ul...</CopyText>
            </>
          ) : (
            <>
              <CopyText style={[type.body, type.centred]}>Datele chioșcului nu au putut fi citite.</CopyText>
              <Button label={copy('Reîncearcă')} onPress={onTryAgain} />
            </>
          )}
        </View>
      )}
      {isAskedToSignOut && <CloseQuestion isUnread presentCount={0} onClose={closeQuestion} />}
    </>
  );
}

const styles = StyleSheet.create({ waiting: { gap: 16, padding: 32 } });
