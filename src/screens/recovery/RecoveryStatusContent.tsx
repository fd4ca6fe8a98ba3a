/*
 * Shows the worker how far the copy of his attendance is verified, and offers the next steps from
 * there. `useRecoveryStatus` supplies the status, and its `kind` decides the header and which of
 * the refresh and support buttons appear. Refreshing goes back to that hook, while hours, support
 * and restore are callbacks that the parent handles. The explanation at the end opens and closes
 * by itself, apart from the status.
 */
import { useState } from 'react';
import { ActivityIndicator, View } from 'react-native';
import { Button } from '@/components/Button';
import { IconLine } from '@/components/fieldWork/pieces';
import { Icon } from '@/components/Icon';
import { Pressable } from '@/components/Pressable';
import { layout, type } from '@/components/pageStyles';
import { CopyText } from '@/components/text';
import { useSheetScroll } from '@/components/WorkerSheet';
import { useWorkerSession } from '@/hooks/useWorkerSession';
import { useMobileCopy } from '@/i18n';
import { INK_SURFACES } from '@/theme/ink';
import { DatedRow, StateHeader, styles } from './parts';
import { isRecoveryWarning, recoveryStatusCopy, recoveryStatusIcon } from './statusViews';
import { useRecoveryStatus } from './useRecoveryStatus';

interface RecoveryStatusContentProps {
  onOpenHours: () => void;
  onOpenSupport: () => void;
  onOpenRestore: () => void;
}

/**
 * Serves twice: as the title until a first status is there, and as the spoken label of the
 * spinner.
 */
const READING = 'Citesc starea copiei';

/** How far the recovery copy of this phone is verified. */
export function RecoveryStatusContent(props: RecoveryStatusContentProps) {
  // Mounting afresh for each session key drops the state held below, such as the opened
  // explanation, when another worker signs in.
  return <StatusOfOwner key={useWorkerSession().key} {...props} />;
}

function StatusOfOwner({ onOpenHours, onOpenSupport, onOpenRestore }: RecoveryStatusContentProps) {
  const { copy } = useMobileCopy();
  // `isReading` and `status` are independent: during a repeated check the former status can stay
  // on view beside the spinner, while the refresh button is disabled.
  const { status, hasDates, isReading, refresh } = useRecoveryStatus();
  // Undefined until a status is there. 'unsupported' removes the refresh button, since trying
  // again is not offered for it, and shows the one for support. A warning shows both buttons.
  const kind = status?.kind;
  return (
    <View style={styles.view}>
      <StateHeader icon={recoveryStatusIcon(kind)} {...(kind ? recoveryStatusCopy[kind] : { title: READING })}>
        {isReading && (
          <ActivityIndicator
            accessibilityLabel={copy(READING)}
            color={INK_SURFACES.textMuted}
            style={{ alignSelf: 'flex-start' }}
          />
        )}
      </StateHeader>
      {status && hasDates && (
        <View style={styles.card}>
          <DatedRow label="Copie verificată" moment={status.copyVerifiedAt} otherwise="Încă neconfirmată" />
          <DatedRow
            label="Date locale verificate până la"
            moment={status.localCheckedThroughAt}
            otherwise="Încă neverificate"
          />
        </View>
      )}
      {kind !== 'unsupported' && (
        <Button
          testID="recovery-refresh"
          variant="secondary"
          label={copy('Reîncearcă verificarea')}
          isDisabled={isReading}
          onPress={refresh}
        />
      )}
      {(kind === 'unsupported' || isRecoveryWarning(kind)) && (
        <Button testID="recovery-support" variant="ghost" label={copy('Cere ajutor')} onPress={onOpenSupport} />
      )}
      <IconLine
        icon="time-outline"
        text={copy('Copia nu confirmă trimiterea pontajelor și nu aprobă orele pentru salariu.')}
      />
      <Button testID="recovery-hours" variant="outline" label={copy('Vezi orele mele')} onPress={onOpenHours} />
      <Button
        testID="recovery-restore"
        variant="outline"
        icon="phone-portrait-outline"
        label={copy('Am schimbat telefonul')}
        onPress={onOpenRestore}
      />
      <Coverage />
    </View>
  );
}

function Coverage() {
  // Starts closed, and is closed again whenever the content is mounted anew.
  const [isOpen, setOpen] = useState(false);
  // Opening makes the view taller, which fires `onLayout` with `isOpen` already true, and the
  // sheet scrolls to it. Closing fires it too, but then `isOpen` is false and the sheet stays
  // where it is. Scrolling from the press itself would come too early, before the texts have a
  // place. The position is measured from the parent view, so wrapping `Coverage` in another view
  // would change where the sheet scrolls.
  const scrollTo = useSheetScroll();
  return (
    // What it opens often lies beyond the sheet's edge.
    <View onLayout={({ nativeEvent }) => isOpen && scrollTo(nativeEvent.layout.y)}>
      <Pressable
        testID="recovery-details"
        accessibilityRole="button"
        aria-expanded={isOpen}
        onPress={() => setOpen(!isOpen)}
        style={({ pressed }) => [layout.row, layout.target, pressed && layout.pressed]}
      >
        <CopyText style={[type.strong, layout.grow]}>Ce acoperă copia?</CopyText>
        <Icon name={isOpen ? 'chevron-up' : 'chevron-down'} size={20} color={INK_SURFACES.textMuted} />
      </Pressable>
      {isOpen && (
        <View style={styles.view}>
          <CopyText style={type.muted}>
            Această copie este pentru pontaj. Pozele, vocalele și cererile rămase numai pe telefon nu sunt incluse.
          </CopyText>
          <CopyText style={type.muted}>
            Pe un telefon nou, recuperarea cere acordul firmei și confirmarea mutării. Datele rămase doar pe telefonul
            pierdut nu pot fi recuperate.
          </CopyText>
          <CopyText style={type.muted}>
            Reîncercarea respectă pauzele dintre trimiteri. Nu șterge date și nu confirmă singură o copie nouă.
          </CopyText>
        </View>
      )}
    </View>
  );
}
