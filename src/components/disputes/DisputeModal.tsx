/*
 * Lets a worker contest one day through a sheet that goes from the kind of problem to the details
 * and then to the outcome. DisputeModal compares the owner named by its opener with the signed-in
 * session, and only a match mounts the form. Otherwise a sheet with a spinner or an expiry notice
 * takes its place. Inside the form, the state returned by useDisputeForm is handed to whichever
 * step is shown, and its step value picks both body and title.
 */
import { ActivityIndicator, StyleSheet, View } from 'react-native';
import { type DisputeOpening, useDisputeForm } from '@/hooks/disputes/useDisputeForm';
import { useWorkerSession } from '@/hooks/useWorkerSession';
import { useMobileCopy } from '@/i18n';
import { type CompleteSessionOwner, isCompleteOwner, isSameOwner, useAuthStore } from '@/store/authStore';
import { GN_ACCENTS } from '@/theme/ink';
import { Modal } from '../Modal';
import { type } from '../pageStyles';
import { CopyText } from '../text';
import { DetailsStep } from './DetailsStep';
import { SuccessStep } from './SuccessStep';
import { TypeStep } from './TypeStep';

export interface DisputeModalProps extends DisputeOpening {
  isOpen: boolean;
  /** Whom the opener believes signed in: the day and its hours are this worker's. */
  workerId: string | null | undefined;
  companyId: string | null | undefined;
}

/** Asks the office to check one day. It changes no hours. */
export function DisputeModal({ isOpen, workerId, companyId, ...form }: DisputeModalProps) {
  const { key, session } = useWorkerSession();
  const owner = { companyId, workerId };
  if (!isOpen) return null;
  // A session key, a complete owner and the same owner in the session are all required. If the
  // session changes while the sheet is open, the form unmounts, so a day opened for one worker is
  // not edited under another.
  if (!key || !isCompleteOwner(owner) || !isSameOwner(owner, session)) return <SessionSheet onClose={form.onClose} />;
  // A new key makes React mount a fresh form, so its component state does not carry over to the
  // next session.
  return <DisputeForm key={key} owner={owner} {...form} />;
}

export default DisputeModal;

function SessionSheet({ onClose }: { onClose: () => void }) {
  const { copy } = useMobileCopy();
  const isLoading = useAuthStore((session) => session.isLoading);
  const title = copy(isLoading ? 'Se verifică accesul…' : 'Sesiune expirată');
  return (
    <Modal isOpen size="xl" title={title} onClose={onClose}>
      <View style={styles.body}>
        {isLoading ? (
          <ActivityIndicator accessibilityLabel={title} color={GN_ACCENTS.steel} size="large" />
        ) : (
          <CopyText style={type.muted}>Sesiunea a expirat. Cererile salvate pe telefon nu se pierd.</CopyText>
        )}
      </View>
    </Modal>
  );
}

/**
 * Two kinds of key live here: type and details are steps, the other three are outcomes. With step
 * success and outcome kept, the title becomes 'Salvată pe telefon'.
 */
const TITLES = {
  type: 'Raportează o problemă',
  details: 'Detalii contestație',
  sent: 'Contestație trimisă',
  kept: 'Salvată pe telefon',
  refused: 'Nu s-a trimis',
};

function DisputeForm({ owner, ...opening }: DisputeOpening & { owner: CompleteSessionOwner }) {
  const { copy } = useMobileCopy();
  const form = useDisputeForm(owner, opening);
  const { step, fields } = form;
  return (
    <Modal
      isOpen
      size="xl"
      title={copy(TITLES[step === 'success' ? form.outcome : step])}
      page={step}
      onClose={form.dismiss}
    >
      <View style={styles.body}>
        {step === 'type' && <TypeStep form={form} />}
        {step === 'details' && fields.type && <DetailsStep form={form} disputeType={fields.type} />}
        {step === 'success' && <SuccessStep form={form} onClose={opening.onClose} />}
      </View>
    </Modal>
  );
}

const styles = StyleSheet.create({ body: { gap: 16, paddingTop: 8 } });
