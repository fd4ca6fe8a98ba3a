import { useEffect, useRef, useState } from 'react';
import { Keyboard, type ScrollView, StyleSheet, TextInput, View } from 'react-native';
import { Button } from '@/components/Button';
import { ErrorBoundary } from '@/components/ErrorBoundary';
import { Page, type PageProps } from '@/components/Page';
import { type } from '@/components/pageStyles';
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

function LeavePage(page: Omit<PageProps, 'title' | 'subtitle'>) {
  const { t } = useTranslation();
  return <Page title={t('workerScreens.leaveTitle')} subtitle={t('workerScreens.leaveIntro')} {...page} />;
}

function LeaveUnavailable({ onRetry }: { onRetry: () => void }) {
  const { copy } = useMobileCopy();
  return (
    <LeavePage>
      <CopyText accessibilityRole="alert" style={type.warning}>
        Cererile și soldul nu pot fi verificate acum. Nu presupunem că lipsesc sau că au fost aprobate.
      </CopyText>
      <Button label={copy('Încearcă din nou')} onPress={onRetry} />
    </LeavePage>
  );
}

function ConcediiContent({ onRetry }: { onRetry: () => void }) {
  const page = useRef<ScrollView>(null);
  // At once: a page that still moves brings buttons under the finger long after they have appeared.
  const screen = useLeaveScreen(() => page.current?.scrollTo({ y: 0, animated: false }));
  const [formY, setFormY] = useState(0);
  const showForm = () => page.current?.scrollTo({ y: formY });
  const isCorrecting = !!screen.draft.value?.meant?.corrects && !screen.message;
  // Whoever comes to correct a refused request would find its card at the top once more.
  // biome-ignore lint/correctness/useExhaustiveDependencies: again when what stands above the form has grown
  useEffect(() => void (isCorrecting && showForm()), [isCorrecting, formY]);

  useEffect(() => {
    const listener = Keyboard.addListener('keyboardDidShow', () => {
      const field = TextInput.State.currentlyFocusedInput();
      // It takes the page for one that begins at the top of the screen.
      page.current?.getNativeScrollRef()?.measure((_x, top) => {
        if (field) page.current?.scrollResponderScrollNativeHandleToKeyboard(field, top + 16, true);
      });
    });
    return () => listener.remove();
  }, []);

  if (screen.cannotBeRead) return <LeaveUnavailable onRetry={onRetry} />;
  return (
    <LeavePage onBack={screen.leave} pageRef={page}>
      <LeaveBalance {...screen.balance} year={screen.year} />
      <LeaveNotices screen={screen} onReopened={showForm} />
      <View style={styles.form} onLayout={({ nativeEvent }) => setFormY(nativeEvent.layout.y)}>
        {/* The next request has buttons of its own: they come under the finger that has sent the last one. */}
        <LeaveForm key={screen.madeId} screen={screen} />
      </View>
      <LeaveRequests screen={screen} />
    </LeavePage>
  );
}

const styles = StyleSheet.create({ form: { gap: 14 } });
