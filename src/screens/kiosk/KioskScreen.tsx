import { useEffect, useState } from 'react';
import { ActivityIndicator, StyleSheet, View } from 'react-native';
import { useSafeAreaInsets } from 'react-native-safe-area-context';
import { Button } from '@/components/Button';
import { ErrorBoundary } from '@/components/ErrorBoundary';
import { InternalRoute } from '@/components/InternalRoute';
import { layout, type } from '@/components/pageStyles';
import { CopyText } from '@/components/text';
import { useBackKeyWhile } from '@/hooks/useBackKeyWhile';
import { useMobileCopy } from '@/i18n';
import { isKioskOpen } from '@/services/kiosk/openKiosk';
import { useAuthStore } from '@/store/authStore';
import { GN_ACCENTS } from '@/theme/ink';
import { CloseQuestion } from './CloseQuestion';
import { KioskSetUp } from './KioskSetUp';
import { Terminal } from './Terminal';
import { useKiosk } from './useKiosk';

export function KioskScreen() {
  const { copy } = useMobileCopy();
  const { top, bottom } = useSafeAreaInsets();
  const companyId = useAuthStore((session) => session.user?.companyId);
  return (
    <InternalRoute message={copy('Modul chioșc se activează de către firmă — nu ai nimic de setat aici.')}>
      <View style={[layout.page, { paddingTop: top, paddingBottom: bottom }]}>
        <ErrorBoundary key={companyId}>
          <KioskContent />
        </ErrorBoundary>
      </View>
    </InternalRoute>
  );
}

function KioskContent() {
  const { phase, view, refresh, chooseProject, tryAgain } = useKiosk();
  if (phase === 'ready') return <Terminal view={view} refresh={refresh} />;
  if (phase === 'setUp') return <KioskSetUp onChoose={chooseProject} />;
  return <NotReady isLoading={phase === 'loading'} onTryAgain={tryAgain} />;
}

function NotReady({ isLoading, onTryAgain }: { isLoading: boolean; onTryAgain: () => void }) {
  const { copy } = useMobileCopy();
  // Until the phone has said that nobody had opened the kiosk: a restart leads whoever stands before it here.
  const [wasOpened, setWasOpened] = useState(true);
  const [isAskedToSignOut, setAskedToSignOut] = useState(false);
  useEffect(() => {
    isKioskOpen().then(setWasOpened, () => undefined);
  }, []);
  useBackKeyWhile(wasOpened, () => setAskedToSignOut(true));
  return (
    <View style={[layout.centre, styles.waiting]}>
      {isLoading ? (
        <>
          <ActivityIndicator size="large" color={GN_ACCENTS.lime} />
          <CopyText style={[type.muted, type.centred]}>Se inițializează kiosk-ul...</CopyText>
        </>
      ) : (
        <>
          <CopyText style={[type.body, type.centred]}>Datele kiosk-ului nu au putut fi citite.</CopyText>
          <Button label={copy('Reîncearcă')} onPress={onTryAgain} />
        </>
      )}
      {isAskedToSignOut && <CloseQuestion isUnread presentCount={0} onClose={() => setAskedToSignOut(false)} />}
    </View>
  );
}

const styles = StyleSheet.create({ waiting: { gap: 16, padding: 32 } });
