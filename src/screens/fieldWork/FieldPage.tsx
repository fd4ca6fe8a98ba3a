import type { ReactElement, ReactNode } from 'react';
import { KeyboardAvoidingView, type RefreshControlProps, ScrollView, StyleSheet, View } from 'react-native';
import { useSafeAreaInsets } from 'react-native-safe-area-context';
import { type DetailMessage, fieldLayout, MessageBanner } from '@/components/fieldWork/pieces';
import { InkGlow } from '@/components/InkGlow';
import { layout } from '@/components/pageStyles';
import { GN_ACCENTS } from '@/theme/ink';

interface FieldPageProps {
  header: ReactNode;
  /** Stays in view with the header: it answers a press that may be far down the page. */
  message?: DetailMessage | null;
  refreshControl?: ReactElement<RefreshControlProps>;
  children: ReactNode;
}

export function FieldPage({ header, message, refreshControl, children }: FieldPageProps) {
  const { top, bottom } = useSafeAreaInsets();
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
      <ScrollView
        contentContainerStyle={[fieldLayout.page, { paddingTop: 8, paddingBottom: bottom + 32 }]}
        keyboardShouldPersistTaps="handled"
        refreshControl={refreshControl}
      >
        {children}
      </ScrollView>
    </KeyboardAvoidingView>
  );
}

const styles = StyleSheet.create({
  glow: { position: 'absolute', top: 0, left: 0, right: 0, height: 260 },
  message: { paddingTop: 0, paddingBottom: 8 },
});
