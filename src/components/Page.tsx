import { type ReactNode, type RefObject, useEffect, useRef } from 'react';
import { KeyboardAvoidingView, ScrollView, type ScrollViewProps, StyleSheet, View } from 'react-native';
import { useSafeAreaInsets } from 'react-native-safe-area-context';
import { GN_ACCENTS } from '@/theme/ink';
import { type DetailMessage, fieldLayout, MessageBanner } from './fieldWork/pieces';
import { InkGlow } from './InkGlow';
import { WorkerListHeader } from './list';
import { layout } from './pageStyles';
import { ScreenHeader, type ScreenHeaderProps } from './ScreenHeader';

interface PageFrameProps extends ScreenHeaderProps {
  /** With one, the title stands large above it. */
  subtitle?: string;
  /** Stays in view with the header: it answers a press that may be far down the page. */
  message?: DetailMessage | null;
  testID?: string;
  children: ReactNode;
}

type Scrolling = Pick<ScrollViewProps, 'contentContainerStyle' | 'keyboardDismissMode' | 'refreshControl'>;

export interface PageProps extends PageFrameProps, Scrolling {
  /** Each new one brings the top of the page back into view, where it is told what became of a press. */
  answeredAtTop?: object | null;
  pageRef?: RefObject<ScrollView | null>;
}

/** A page that lies on top of another: its way back stays in reach, and its column scrolls. */
export function Page({
  answeredAtTop,
  pageRef,
  contentContainerStyle,
  keyboardDismissMode,
  refreshControl,
  children,
  ...frame
}: PageProps) {
  const ownRef = useRef<ScrollView>(null);
  const page = pageRef ?? ownRef;
  useEffect(() => {
    if (answeredAtTop) page.current?.scrollTo({ y: 0, animated: false });
  }, [answeredAtTop, page]);
  const { bottom } = useSafeAreaInsets();
  return (
    <PageFrame {...frame}>
      <ScrollView
        ref={page}
        keyboardShouldPersistTaps="handled"
        keyboardDismissMode={keyboardDismissMode}
        refreshControl={refreshControl}
        contentContainerStyle={[fieldLayout.page, { paddingTop: 8, paddingBottom: bottom + 32 }, contentContainerStyle]}
      >
        {children}
      </ScrollView>
    </PageFrame>
  );
}

/** For a page whose content scrolls by itself, as a long list does. */
export function PageFrame({ message, testID, children, subtitle, title = '', ...way }: PageFrameProps) {
  const { top } = useSafeAreaInsets();
  return (
    <KeyboardAvoidingView behavior="padding" style={[layout.page, { paddingTop: top }]} testID={testID}>
      {subtitle ? (
        <WorkerListHeader title={title} subtitle={subtitle} {...way} />
      ) : (
        <>
          <View pointerEvents="none" style={styles.glow}>
            <InkGlow color={GN_ACCENTS.steel} intensity={0.1} cx={0.9} cy={0.17} radius={0.8} />
          </View>
          <ScreenHeader title={title} {...way} />
        </>
      )}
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
