import { router } from 'expo-router';
import { type ReactNode, useEffect } from 'react';
import { ScrollView, StyleSheet, View } from 'react-native';
import { useSafeAreaInsets } from 'react-native-safe-area-context';
import { Button, type ButtonProps } from '@/components/Button';
import { Heading } from '@/components/Heading';
import { Icon } from '@/components/Icon';
import { layout, type } from '@/components/pageStyles';
import { WayBack } from '@/components/ScreenHeader';
import { FontScaleText } from '@/components/text';
import { useOneAtATime } from '@/hooks/useOneAtATime';
import { useWorkerPrivateSessionCurrent } from '@/hooks/useWorkerSession';
import { useMobileCopy } from '@/i18n';
import { seamlessTracking } from '@/services/autoTracking/seamlessTimeTracking';
import { useAuthStore } from '@/store/authStore';
import { INK_SURFACES } from '@/theme/ink';
import { withdrawConsent } from '../profile/useConsentWithdrawal';
import { isSureToGoByHand } from './declineTracking';

interface ContinueWithoutNoticeProps extends Pick<ButtonProps, 'label' | 'variant' | 'style'> {
  onAnswer: () => void;
}

/** Leads on to attendance by hand. Also whoever cannot answer the notice now has to end his shift. */
export function ContinueWithoutNotice({ label, onAnswer, ...look }: ContinueWithoutNoticeProps) {
  const isCurrent = useWorkerPrivateSessionCurrent();
  const { isBusy, run } = useOneAtATime();

  const goOn = async () => {
    if (!isCurrent()) return;
    const { trackingConsentAccepted, continueWithoutPublishedNotice } = useAuthStore.getState();
    try {
      if (!(await isSureToGoByHand()) || !isCurrent()) return;
      onAnswer();
      if (trackingConsentAccepted) await withdrawConsent();
      // Whoever has only withdrawn has not chosen, and his tabs would lead him back here, as the entry would.
      await continueWithoutPublishedNotice();
      if (isCurrent()) router.replace('/(tabs)');
    } catch (error) {
      if (isCurrent()) throw error;
    }
  };
  return (
    <Button
      {...look}
      isDisabled={isBusy}
      label={label}
      onPress={() => run(goOn)}
      testID="firm-notice-continue-manual"
    />
  );
}

/** The page while there is no notice to read. */
export function InsteadOfNotice({ children }: { children: ReactNode }) {
  const { top, bottom } = useSafeAreaInsets();
  return (
    <View style={[layout.page, { paddingTop: top }]} testID="firm-notice-screen">
      <WayBack />
      <ScrollView contentContainerStyle={[layout.centre, styles.content, { paddingBottom: bottom + 24 }]}>
        {children}
      </ScrollView>
    </View>
  );
}

/** Until there is something to agree to, the worker goes on without automatic attendance. */
export function NoticeNotPublished({ onAnswer }: Pick<ContinueWithoutNoticeProps, 'onAnswer'>) {
  const { copy } = useMobileCopy();
  // As the page says, also for whoever agreed to an earlier one. Whoever is at work is still seen to leave.
  useEffect(() => void seamlessTracking.disable({ afterVisit: true }), []);
  return (
    <InsteadOfNotice>
      <Icon name="document-text-outline" size={48} color={INK_SURFACES.textMuted} />
      <Heading isCentred text={copy('Firma pregătește informarea despre pontaj')} />
      <FontScaleText style={[type.muted, type.centred]}>
        {copy(
          'Până o publică, telefonul nu îți ia locul, iar șeful de echipă te trece în pontaj. Când e gata, o găsești aici.',
        )}
      </FontScaleText>
      <ContinueWithoutNotice onAnswer={onAnswer} label={copy('Continuă')} style={styles.action} />
    </InsteadOfNotice>
  );
}

const styles = StyleSheet.create({
  content: { gap: 16, paddingHorizontal: 24, paddingTop: 24 },
  action: { alignSelf: 'stretch', marginTop: 8 },
});
