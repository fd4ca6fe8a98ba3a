import { type ReactElement, type ReactNode, useEffect, useRef } from 'react';
import { KeyboardAvoidingView, type RefreshControlProps, ScrollView, StyleSheet, View } from 'react-native';
import { useSafeAreaInsets } from 'react-native-safe-area-context';
import { type DetailMessage, fieldLayout, MessageBanner } from '@/components/fieldWork/pieces';
import { InkGlow } from '@/components/InkGlow';
import { layout } from '@/components/pageStyles';
import { GN_ACCENTS } from '@/theme/ink';

interface FieldFrameProps {
  header: ReactNode;
  /** Stays in view with the header: it answers a press that may be far down the page. */
  message?: DetailMessage | null;
  children: ReactNode;
}

interface FieldPageProps extends FieldFrameProps {
  /** Each new one brings the top of the page back into view, where it is told what became of a press. */
  answeredAtTop?: object | null;
  refreshControl?: ReactElement<RefreshControlProps>;
}

export function FieldPage({ answeredAtTop, refreshControl, children, ...frame }: FieldPageProps) {
  const page = useRef<ScrollView>(null);
  useEffect(() => {
    if (answeredAtTop) page.current?.scrollTo({ y: 0, animated: false });
  }, [answeredAtTop]);
  const { bottom } = useSafeAreaInsets();
  return (
    <FieldFrame {...frame}>
      <ScrollView
        ref={page}
        contentContainerStyle={[fieldLayout.page, { paddingTop: 8, paddingBottom: bottom + 32 }]}
        keyboardShouldPersistTaps="handled"
        refreshControl={refreshControl}
      >
        {children}
      </ScrollView>
    </FieldFrame>
  );
}

/** For a page whose content scrolls by itself, as a long list does. */
export function FieldFrame({ header, message, children }: FieldFrameProps) {
  const { top } = useSafeAreaInsets();
  return (
    <KeyboardAvoidingView behavior="padding" style={[layout.page, { paddingTop: top }]}>
      <View pointerEvents="none" style={styles.glow}>
        <InkGlow color={GN_ACCENTS.steel} intensity={0.08} cx={0.9} cy={0.1} radius={0.85} />
      </View>
      {header}
      {message && (
        <View style={[fieldLayout.page, styles.message]}>
          <MessageBanner message={message} />
        </View>
      )}
      {children}
    </KeyboardAvoidingView>
  );
}

const styles = StyleSheet.create({
  glow: { position: 'absolute', top: 0, left: 0, right: 0, height: 260 },
  message: { paddingTop: 0, paddingBottom: 8 },
});
