/*
 * Picks one of four views from the state in `restore`: a confirmation for a copy just selected, a
 * page of copies to choose from, the dates of the copy already asked for, or nothing. It keeps no
 * state of its own. Presses call `select`, `browse` and `requestCopy` on that object, and the view
 * follows from the values it then holds. Selecting a row therefore leads to the confirmation, and
 * only the confirm button there calls `requestCopy`.
 */
import { View } from 'react-native';
import { Heading } from '@/components/Heading';
import { Icon } from '@/components/Icon';
import { Pressable } from '@/components/Pressable';
import { layout, type } from '@/components/pageStyles';
import { CopyText, FontScaleText } from '@/components/text';
import { useSheetScroll } from '@/components/WorkerSheet';
import { useMobileCopy } from '@/i18n';
import type { RestoreCandidate } from '@/services/recovery/formats';
import { INK_SURFACES } from '@/theme/ink';
import { formatWorkerDate } from '@/utils/workerDate';
import { DatedRow, styles, TO_THE_SECOND } from './parts';
import { RestoreButton } from './RestoreButton';
import type { RecoveryRestore } from './useRecoveryRestore';

/** The copy that the worker is about to ask for, those that he can choose from, or the one that he has asked for. */
export function CopyChoice({ restore }: { restore: RecoveryRestore }) {
  const { selected, content } = restore;
  // Tested before browsing, so that a selected copy gets its confirmation even while the page it
  // came from is still loaded.
  if (selected) return <ChosenCopy restore={restore} copyOfPhone={selected} />;
  if (content?.browsing && content.page) return <CopyList restore={restore} />;
  // With neither a selection nor a list, the draft tells which copy was asked for. Without a draft
  // nothing is drawn.
  const asked = content?.snapshot.draft?.candidate;
  return asked ? <CopyDates copyOfPhone={asked} /> : null;
}

function CopyDates({ copyOfPhone: { capturedAt, verifiedAt } }: { copyOfPhone: RestoreCandidate }) {
  return (
    <View style={styles.card}>
      <DatedRow label="Copia din" moment={capturedAt} format={TO_THE_SECOND} />
      <DatedRow label="Verificată la" moment={verifiedAt} format={TO_THE_SECOND} />
    </View>
  );
}

function ChosenCopy({ restore, copyOfPhone }: { restore: RecoveryRestore; copyOfPhone: RestoreCandidate }) {
  const { copy } = useMobileCopy();
  return (
    <>
      <Heading text={copy('Ceri acordul pentru această copie?')} />
      <CopyDates copyOfPhone={copyOfPhone} />
      <CopyText style={type.muted}>
        Cererea nu înlocuiește datele de pe acest telefon și nu aprobă ore pentru salariu.
      </CopyText>
      <RestoreButton
        testID="restore-request-confirm"
        restore={restore}
        primary
        label="Cere acordul firmei"
        onPress={() => restore.requestCopy(copyOfPhone)}
      />
      <RestoreButton
        testID="restore-choose-again"
        restore={restore}
        label="Alege altă copie"
        onPress={() => restore.select(null)}
      />
    </>
  );
}

function CopyList({ restore }: { restore: RecoveryRestore }) {
  const { copy } = useMobileCopy();
  const scrollTo = useSheetScroll();
  // The assertions hold because `CopyChoice` renders this only after it has found both `content`
  // and `page`. Any other caller must check the same.
  const { candidates, isDone, nextCursor } = restore.content!.page!;
  return (
    <>
      {candidates.length === 0 && <NoCopies isLastPage={isDone} />}
      {candidates.map((one) => {
        // Used for the spoken label and the visible text alike. Seconds are included so that two
        // copies captured within the same minute can be told apart.
        const captured = formatWorkerDate(one.capturedAt, TO_THE_SECOND);
        return (
          <Pressable
            key={one.pointId}
            testID={`restore-candidate-${one.pointId}`}
            accessibilityRole="button"
            accessibilityLabel={`${copy('Alege copia din')} ${captured}`}
            disabled={restore.isDisabled}
            onPress={() => {
              // The pressed row may lie far down a long page. The confirmation takes the place of
              // the list, so the sheet goes back to its start to show it.
              scrollTo(0);
              restore.select(one);
            }}
            style={({ pressed }) => [styles.card, layout.row, pressed && layout.pressed]}
          >
            <Icon name="archive-outline" size={24} color={INK_SURFACES.textMuted} />
            <View style={layout.grow}>
              <CopyText style={type.small}>Copia din</CopyText>
              <FontScaleText style={type.strong}>{captured}</FontScaleText>
            </View>
            <Icon name="chevron-forward" size={18} color={INK_SURFACES.textMuted} />
          </Pressable>
        );
      })}
      {!isDone && (
        <RestoreButton
          testID="restore-older"
          restore={restore}
          label="Copii mai vechi"
          onPress={() => restore.browse(nextCursor)}
        />
      )}
      {restore.content!.cursor !== null && (
        <RestoreButton
          testID="restore-latest"
          restore={restore}
          label="Cele mai recente"
          onPress={() => restore.browse(null)}
        />
      )}
    </>
  );
}

/**
 * An empty page is not the end of the search. With no candidates, `isDone` false and `nextCursor`
 * 'older', the worker reads that more copies remain, and the button drawn by `CopyList` calls
 * `browse('older')`. Only with `isDone` true does the text say that none was found.
 */
function NoCopies({ isLastPage }: { isLastPage: boolean }) {
  return (
    <View style={styles.card}>
      <CopyText style={type.strong}>
        {isLastPage ? 'Nu am găsit copii disponibile' : 'Mai sunt copii de verificat'}
      </CopyText>
      <CopyText style={type.muted}>
        {isLastPage
          ? 'Nu există o copie eligibilă pe această pagină. Cere ajutor dacă te așteptai să o găsești.'
          : 'Această pagină nu conține o copie disponibilă. Continuă cu copiile mai vechi.'}
      </CopyText>
    </View>
  );
}
