import { View, type ViewProps } from 'react-native';
import { type } from '@/components/pageStyles';
import { CopyText, FontScaleText } from '@/components/text';
import { useSheetScroll } from '@/components/WorkerSheet';
import { styles } from './parts';
import { RestoreButton } from './RestoreButton';
import type { Message } from './restoreViews';
import type { RecoveryRestore } from './useRecoveryRestore';

const CODE_LENGTH = 8;

/** What the worker can do about his request, at most one step at a time. */
export function RestoreActions({ restore }: { restore: RecoveryRestore }) {
  const { content, request, event, asking } = restore;
  if (!content || !request || content.browsing) return null;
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

/** Before a step that cannot be taken back. It often appears beyond the sheet's edge. */
function Question(props: Pick<ViewProps, 'testID' | 'children'>) {
  const scrollTo = useSheetScroll();
  return <View {...props} style={styles.card} onLayout={({ nativeEvent }) => scrollTo(nativeEvent.layout.y)} />;
}

/** The point of no return. */
function Move({ restore }: { restore: RecoveryRestore }) {
  if (restore.asking !== 'transfer') {
    return (
      <RestoreButton
        testID="restore-transfer"
        restore={restore}
        primary
        icon="phone-portrait-outline"
        label="Mută pontajul aici"
        onPress={() => restore.confirmFirst('transfer')}
      />
    );
  }
  return (
    <Question testID="restore-transfer-confirmation">
      <CopyText accessibilityRole="header" style={type.heading}>
        Muți pontajul pe acest telefon?
      </CopyText>
      <CopyText style={type.body}>
        Telefonul vechi nu va mai putea trimite pontaje. Datele sale nu se șterg. Mutarea nu poate fi anulată din
        aplicație.
      </CopyText>
      <CopyText style={type.muted}>
        Continuă doar pe un telefon fără pontaje locale. Nu înlocuim date deja înregistrate.
      </CopyText>
      <RestoreButton
        testID="restore-transfer-confirm"
        restore={restore}
        primary
        icon="phone-portrait-outline"
        label="Da, mută pontajul aici"
        onPress={() => restore.run('restore')}
      />
      <RestoreButton
        testID="restore-transfer-later"
        restore={restore}
        label="Nu acum"
        onPress={() => restore.confirmFirst(null)}
      />
    </Question>
  );
}

/** For a restore that cannot end, or that another would have to finish: the phone records again without it. */
export function Leaving(props: { restore: RecoveryRestore; question: Message; isPrimary?: boolean }) {
  const { restore, question, isPrimary = false } = props;
  if (restore.asking !== 'leave') {
    return (
      <RestoreButton
        testID="restore-leave"
        restore={restore}
        primary={isPrimary}
        label="Oprește recuperarea"
        onPress={() => restore.confirmFirst('leave')}
      />
    );
  }
  return (
    <Question>
      <CopyText accessibilityRole="header" style={type.heading}>
        {question.title}
      </CopyText>
      <CopyText style={type.body}>{question.body}</CopyText>
      <RestoreButton
        testID="restore-leave-confirm"
        restore={restore}
        primary
        label="Da, oprește recuperarea"
        onPress={restore.leave}
      />
      <RestoreButton
        testID="restore-leave-later"
        restore={restore}
        label="Nu acum"
        onPress={() => restore.confirmFirst(null)}
      />
    </Question>
  );
}

function Cancellation({ restore }: { restore: RecoveryRestore }) {
  if (restore.asking !== 'cancel') {
    return (
      <RestoreButton
        testID="restore-cancel"
        restore={restore}
        label="Anulează cererea"
        onPress={() => restore.confirmFirst('cancel')}
      />
    );
  }
  return (
    <Question>
      <CopyText accessibilityRole="header" style={type.heading}>
        Anulezi cererea de recuperare?
      </CopyText>
      <CopyText style={type.body}>Oprești doar această cerere. Nu ștergem pontaje sau copii de recuperare.</CopyText>
      <RestoreButton
        testID="restore-cancel-confirm"
        restore={restore}
        label="Da, anulează cererea"
        onPress={restore.cancel}
      />
      <RestoreButton
        testID="restore-keep"
        restore={restore}
        label="Păstrează cererea"
        onPress={() => restore.confirmFirst(null)}
      />
    </Question>
  );
}
