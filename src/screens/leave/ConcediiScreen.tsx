import { useEffect, useRef, useState } from 'react';
import { Keyboard, KeyboardAvoidingView, ScrollView, StyleSheet, TextInput, View } from 'react-native';
import { useSafeAreaInsets } from 'react-native-safe-area-context';
import { Button } from '@/components/Button';
import { ErrorBoundary } from '@/components/ErrorBoundary';
import { WorkerListHeader } from '@/components/list';
import { layout, type } from '@/components/pageStyles';
import { SignedInRoute } from '@/components/SignedInRoute';
import { CopyText } from '@/components/text';
import { useMobileCopy, useTranslation } from '@/i18n';
import { LeaveBalance } from './LeaveBalance';
import { LeaveForm } from './LeaveForm';
import { LeaveNotices } from './LeaveNotices';
import { LeaveRequests } from './LeaveRequests';
import { useLeaveScreen } from './useLeaveScreen';

export function ConcediiScreen() {
  return (
    <SignedInRoute>
      <LeaveQueryBoundary />
    </SignedInRoute>
  );
}

function LeaveQueryBoundary() {
  const [tries, setTries] = useState(0);
  const retry = () => setTries(tries + 1);
  return (
    <ErrorBoundary key={tries} fallback={<LeaveUnavailable onRetry={retry} />}>
      <ConcediiContent onRetry={retry} />
    </ErrorBoundary>
  );
}

function LeaveHeader({ onBack }: { onBack?: () => void }) {
  const { t } = useTranslation();
  return (
    <WorkerListHeader title={t('workerScreens.leaveTitle')} subtitle={t('workerScreens.leaveIntro')} onBack={onBack} />
  );
}

function LeaveUnavailable({ onRetry }: { onRetry: () => void }) {
  const { copy } = useMobileCopy();
  const { top } = useSafeAreaInsets();
  return (
    <ScrollView style={layout.page} contentContainerStyle={{ paddingTop: top }}>
      <LeaveHeader />
      <View style={styles.body}>
        <CopyText accessibilityRole="alert" style={type.warning}>
          Cererile și soldul nu pot fi verificate acum. Nu presupunem că lipsesc sau că au fost aprobate.
        </CopyText>
        <Button label={copy('Încearcă din nou')} onPress={onRetry} />
      </View>
    </ScrollView>
  );
}

function ConcediiContent({ onRetry }: { onRetry: () => void }) {
  const { top, bottom } = useSafeAreaInsets();
  const page = useRef<ScrollView>(null);
  const screen = useLeaveScreen(() => page.current?.scrollTo({ y: 0 }));
  const [formY, setFormY] = useState(0);

  useEffect(() => {
    const listener = Keyboard.addListener('keyboardDidShow', () => {
      const field = TextInput.State.currentlyFocusedInput();
      if (field) page.current?.scrollResponderScrollNativeHandleToKeyboard(field, top + 16, true);
    });
    return () => listener.remove();
  }, [top]);

  if (screen.cannotBeRead) return <LeaveUnavailable onRetry={onRetry} />;
  return (
    <KeyboardAvoidingView behavior="padding" style={[layout.page, { paddingTop: top }]}>
      <ScrollView ref={page} keyboardShouldPersistTaps="handled" contentContainerStyle={{ paddingBottom: bottom }}>
        <LeaveHeader onBack={screen.leave} />
        <View style={styles.body}>
          <LeaveBalance {...screen.balance} year={screen.year} />
          <LeaveNotices screen={screen} onReopened={() => page.current?.scrollTo({ y: formY })} />
          <View style={styles.form} onLayout={({ nativeEvent }) => setFormY(nativeEvent.layout.y)}>
            <LeaveForm screen={screen} />
          </View>
          <LeaveRequests screen={screen} />
        </View>
      </ScrollView>
    </KeyboardAvoidingView>
  );
}

const styles = StyleSheet.create({ body: { gap: 14, padding: 20 }, form: { gap: 14 } });
