/*
 * Turns the state of a recovery request into the buttons that fit it. The flags of `request` say
 * what is possible, and once there is an `event` its stage decides about preparing, moving,
 * leaving and cancelling. Moving, leaving and cancelling share `FinalStep`, which first shows a
 * button and then a question. The open question is kept in `restore.asking`, so one at most is
 * open, and the answers call the methods of `restore`.
 */
import type { ReactNode } from 'react';
import { View } from 'react-native';
import { Heading } from '@/components/Heading';
import { type } from '@/components/pageStyles';
import { CopyText, FontScaleText } from '@/components/text';
import { useSheetScroll } from '@/components/WorkerSheet';
import { useMobileCopy } from '@/i18n';
import { styles } from './parts';
import { RestoreButton, type RestoreButtonProps } from './RestoreButton';
import type { Message } from './restoreViews';
import type { RecoveryRestore } from './useRecoveryRestore';

/**
 * The end of the install id is enough to read aloud: 'install-0123abcd' gives '0123abcd'. A
 * shorter id is shown whole.
 */
const CODE_LENGTH = 8;

/** What the worker can do about his request, at most one step at a time. */
export function RestoreActions({ restore }: { restore: RecoveryRestore }) {
  // Once `event` is set, the buttons to prepare and to continue are gone whatever the flags say.
  // Stage 'ready' brings the move, 'review' allows leaving, and 'complete' removes the
  // cancellation.
  const { content, request, event, asking } = restore;
  // While the worker browses, `CopyChoice` has the screen, and actions on an earlier request would
  // only compete with the list.
  if (!content || !request || content.browsing) return null;
  // Null until a request has its receipt. The code of the phone comes from there, so it is not
  // shown earlier.
  const { receipt } = content.snapshot;
  return (
    <>
      {receipt && (
        <View style={styles.dated}>
          <CopyText style={type.small}>Codul telefonului nou</CopyText>
          <FontScaleText testID="restore-phone-code" selectable style={type.heading}>
            {receipt.destinationInstallId.slice(-CODE_LENGTH)}
          </FontScaleText>
        </View>
      )}
      {!event && request.canPrepare && (
        <RestoreButton
          testID="restore-prepare"
          restore={restore}
          primary
          icon="download-outline"
          label="Pregătește copia"
          onPress={() => restore.run('prepare')}
        />
      )}
      {!event && request.canContinue && (
        <RestoreButton
          testID="restore-continue"
          restore={restore}
          primary
          icon="phone-portrait-outline"
          label="Continuă recuperarea"
          onPress={() => restore.run('restore')}
        />
      )}
      {event?.stage === 'ready' && asking !== 'cancel' && <Move restore={restore} />}
      {request.canFinishCancel && (
        <RestoreButton
          testID="restore-finish-cancel"
          restore={restore}
          primary
          icon="close-circle-outline"
          label="Încheie anularea"
          onPress={restore.cancel}
        />
      )}
      {request.canResume && (
        <RestoreButton
          testID="restore-resume"
          restore={restore}
          primary
          label={request.kind === 'cancellation_pending' ? 'Reîncearcă anularea' : 'Retrimite cererea'}
          onPress={request.kind === 'cancellation_pending' ? restore.cancel : restore.resend}
        />
      )}
      {request.canBrowse && (
        <RestoreButton
          testID="restore-browse"
          restore={restore}
          label="Alege altă copie"
          onPress={() => restore.browse(null)}
        />
      )}
      {request.leaving && (!event || event.stage === 'review') && (
        <Leaving restore={restore} question={request.leaving} isPrimary={!request.canContinue} />
      )}
      {request.canCancel && event?.stage !== 'complete' && <Cancellation restore={restore} />}
    </>
  );
}

interface FinalStepProps {
  restore: RecoveryRestore;
  /**
   * The value of `asking` that opens this question. It must differ between steps, or one press
   * would open two of them.
   */
  step: NonNullable<RecoveryRestore['asking']>;
  /** What leads to the question. */
  button: Omit<RestoreButtonProps, 'restore' | 'onPress'>;
  title: string;
  /**
   * Brings its own `onPress`, unlike `button` and `refuse`, whose presses `FinalStep` supplies.
   */
  confirm: Omit<RestoreButtonProps, 'restore'>;
  refuse: Pick<RestoreButtonProps, 'testID' | 'label'>;
  testID?: string;
  children: ReactNode;
}

/** A step that cannot be taken back: the worker is asked first. The question often appears beyond the sheet's edge. */
function FinalStep({ restore, step, button, title, confirm, refuse, testID, children }: FinalStepProps) {
  const { copy } = useMobileCopy();
  // `RestoreButton` scrolls to the top when pressed. The question is laid out only after that, and
  // its `onLayout` then brings the sheet down to it.
  const scrollTo = useSheetScroll();
  // With `asking` null the worker sees the button. Pressing it calls `confirmFirst('transfer')`,
  // for example, and the next render shows the question instead. Refusing sets null again and
  // brings the button back, with nothing started.
  if (restore.asking !== step) {
    return <RestoreButton {...button} restore={restore} onPress={() => restore.confirmFirst(step)} />;
  }
  return (
    <View testID={testID} style={styles.card} onLayout={({ nativeEvent }) => scrollTo(nativeEvent.layout.y)}>
      <Heading text={copy(title)} />
      {children}
      <RestoreButton {...confirm} restore={restore} />
      <RestoreButton {...refuse} restore={restore} onPress={() => restore.confirmFirst(null)} />
    </View>
  );
}

/** The point of no return. */
function Move({ restore }: { restore: RecoveryRestore }) {
  // Shared by the first button and the confirming one, so that both look like the same step.
  const look = { primary: true, icon: 'phone-portrait-outline' } as const;
  return (
    <FinalStep
      restore={restore}
      step="transfer"
      button={{ ...look, testID: 'restore-transfer', label: 'Mută pontajul aici' }}
      testID="restore-transfer-confirmation"
      title="Muți pontajul pe acest telefon?"
      confirm={{
        ...look,
        testID: 'restore-transfer-confirm',
        label: 'Da, mută pontajul aici',
        // The same mode as behind 'Continuă recuperarea', which starts it without a question. Here
        // the copy is only prepared, so the move has to be agreed to first.
        onPress: () => restore.run('restore'),
      }}
      refuse={{ testID: 'restore-transfer-later', label: 'Nu acum' }}
    >
      <CopyText style={type.body}>
        Telefonul vechi nu va mai putea trimite pontaje. Datele sale nu se șterg. Mutarea nu poate fi anulată din
        aplicație.
      </CopyText>
      <CopyText style={type.muted}>
        Continuă doar pe un telefon fără pontaje locale. Nu înlocuim date deja înregistrate.
      </CopyText>
    </FinalStep>
  );
}

/** For a restore that cannot end, or that another would have to finish: the phone records again without it. */
export function Leaving(props: { restore: RecoveryRestore; question: Message; isPrimary?: boolean }) {
  // Rendered by `RestoreActions` for a request that can be left, and by `RecoveryRestoreContent`
  // after a failure while the phone is held. `isPrimary` affects only the first button.
  // `RestoreActions` leaves it false when continuing is offered, so that leaving does not stand
  // out beside it.
  const { restore, question, isPrimary } = props;
  return (
    <FinalStep
      restore={restore}
      step="leave"
      button={{ testID: 'restore-leave', label: 'Oprește recuperarea', primary: isPrimary }}
      title={question.title}
      confirm={{
        testID: 'restore-leave-confirm',
        label: 'Da, oprește recuperarea',
        primary: true,
        onPress: restore.leave,
      }}
      refuse={{ testID: 'restore-leave-later', label: 'Nu acum' }}
    >
      <CopyText style={type.body}>{question.body}</CopyText>
    </FinalStep>
  );
}

/**
 * Asks before `cancel` is first called. The buttons that finish or retry a cancellation call the
 * same method directly.
 */
function Cancellation({ restore }: { restore: RecoveryRestore }) {
  return (
    <FinalStep
      restore={restore}
      step="cancel"
      button={{ testID: 'restore-cancel', label: 'Anulează cererea' }}
      title="Anulezi cererea de recuperare?"
      confirm={{ testID: 'restore-cancel-confirm', label: 'Da, anulează cererea', onPress: restore.cancel }}
      refuse={{ testID: 'restore-keep', label: 'Păstrează cererea' }}
    >
      <CopyText style={type.body}>Oprești doar această cerere. Nu ștergem pontaje sau copii de recuperare.</CopyText>
    </FinalStep>
  );
}
