/*
 * Draws the recovery of attendance on a new phone, from the first check to the finished restore.
 * One call of `useRecoveryRestore` supplies the state, and the same object goes to each child, so
 * that header, steps, copies and actions agree. A failure takes away that body and leaves the
 * header, the question for leaving if the phone is held, and a new check if the failure allows
 * one. The links back and to support stay in each state.
 */
import { View } from 'react-native';
import { Button } from '@/components/Button';
import { type } from '@/components/pageStyles';
import { TextLink } from '@/components/TextLink';
import { CopyText } from '@/components/text';
import { useWorkerSession } from '@/hooks/useWorkerSession';
import { useMobileCopy } from '@/i18n';
import { GN_ACCENTS, TONES } from '@/theme/ink';
import { CopyChoice } from './CopyChoice';
import { StateHeader, styles } from './parts';
import { Leaving, RestoreActions } from './RestoreActions';
import { RestoreButton } from './RestoreButton';
import { RestoreOutcome, RestoreSteps } from './RestoreSteps';
import { restoreRequestCopy } from './restoreViews';
import { type RecoveryRestore, useRecoveryRestore } from './useRecoveryRestore';

interface RecoveryRestoreContentProps {
  onBack: () => void;
  onOpenSupport: () => void;
  onOpenHours?: () => void;
  /** A restore moves on only while it is shown. */
  active?: boolean;
}

/** From the request for the old phone's copy to attendance on this one. */
export function RecoveryRestoreContent(props: RecoveryRestoreContentProps) {
  // A new session key mounts everything below afresh, so the next worker sees no selection,
  // question or progress of the former one. A renewed token of the same worker must leave the
  // progress in view.
  return <RestoreOfOwner key={useWorkerSession().key} {...props} />;
}

/**
 * Title as long as no message is known. Later it is a small line below the message, while a call
 * runs that reports no progress.
 */
const CHECKING = 'Verific cererea';

function iconOf({ failure, event }: RecoveryRestore) {
  // Failure is tested first, so it outweighs even a finished stage.
  if (failure || event?.stage === 'review') return { name: 'alert-circle-outline', color: TONES.amber.base } as const;
  if (event?.stage === 'complete') return { name: 'checkmark-circle-outline', color: GN_ACCENTS.lime } as const;
  return { name: 'phone-portrait-outline', color: GN_ACCENTS.steel } as const;
}

function RestoreOfOwner({ onBack, onOpenSupport, onOpenHours, active = true }: RecoveryRestoreContentProps) {
  const { copy } = useMobileCopy();
  const restore = useRecoveryRestore(active);
  const { content, failure, event, progress, request, isDisabled } = restore;
  // The most pressing text wins: a failure, then the progress of a run, then the state of the
  // request.
  const message = failure ?? progress ?? request;
  // A finished restore has nothing left to ask the server, so the button for a new check goes
  // away. It is also absent while a selected copy awaits its confirmation.
  const isComplete = event?.stage === 'complete';
  return (
    <View style={styles.view}>
      <TextLink testID="restore-back" iconBefore="chevron-back" label={copy('Înapoi la copie')} onPress={onBack} />
      <StateHeader icon={iconOf(restore)} title={message?.title ?? CHECKING} body={message?.body}>
        {isDisabled && !progress && !!message && <CopyText style={type.small}>{CHECKING}</CopyText>}
      </StateHeader>
      {content && !failure && (
        <>
          <RestoreSteps restore={restore} />
          <RestoreOutcome restore={restore} onOpenHours={onOpenHours} />
          <CopyChoice restore={restore} />
          <RestoreActions restore={restore} />
        </>
      )}
      {failure && restore.isHeld && (
        <Leaving restore={restore} question={request?.leaving ?? restoreRequestCopy.transfer_pending.leaving} />
      )}
      {(!failure || failure.canRetry) && !restore.selected && !isComplete && (
        <RestoreButton
          testID="restore-refresh"
          restore={restore}
          label="Verifică răspunsul"
          onPress={restore.inspect}
        />
      )}
      <Button testID="restore-support" variant="ghost" label={copy('Cere ajutor')} onPress={onOpenSupport} />
    </View>
  );
}
