/*
 * Lays out the leave request form over the draft that the screen state holds. The fields keep no
 * copies of their own: an edit goes to the draft editor as a patch and returns through the draft's
 * value. Pressing a date tile sets pickedEnd, which mounts the date sheet, and closing the sheet
 * clears it. Once the draft is in the submitting phase its fields are locked, and the button
 * resumes the same request.
 */
import { AskFirstLink } from '@/components/AskFirstLink';
import { Button } from '@/components/Button';
import { Heading } from '@/components/Heading';
import { type } from '@/components/pageStyles';
import { TextField } from '@/components/TextField';
import { TextLink } from '@/components/TextLink';
import { CopyText } from '@/components/text';
import { useMobileCopy, useTranslation } from '@/i18n';
import { isRead } from '@/services/foundation/readState';
import { MAX_LEAVE_NOTES } from '@/services/submissions';
import { LeaveTypes, PeriodTiles } from './LeaveChoices';
import { LeaveDatePicker } from './LeaveDatePicker';
import { Warning } from './LeaveNotices';
import { hasEntries, offersDiscard, PERIOD_END_LABELS, withDay } from './leaveRules';
import type { LeaveScreenState } from './useLeaveScreen';

export function LeaveForm({ screen }: { screen: LeaveScreenState }) {
  const { copy } = useMobileCopy();
  const { t } = useTranslation();
  const { draft, isBusy, pickedEnd, setPickedEnd } = screen;
  const { value, editor } = draft;
  // A submitting draft with nothing running is a request that was begun and not finished, which is
  // when the warning below appears.
  const isFrozen = value?.phase === 'submitting';
  // Without a value there is no draft to edit yet, so the fields wait for it. The submit button
  // does not use this flag: it must stay usable on a frozen draft, or the request could not be
  // resumed.
  const isLocked = isBusy || !value || isFrozen;
  const submitLabel = isFrozen ? copy('Reia aceeași cerere') : copy('Trimite cererea');
  // The picker mounts afresh for each opening, so it starts at the month of the end being picked.
  // Only the last day has a minimum. A first day after the current last day may be picked, and
  // withDay then clears the last day. Whether the notes field is open is part of the draft, so it
  // is not lost when this form unmounts.
  return (
    <>
      <Heading text={t('workerScreens.newRequest')} />
      <DraftLine draft={draft} />
      {value?.meant?.corrects && <CopyText style={type.strong}>În locul celei refuzate</CopyText>}
      {isFrozen && !isBusy && (
        <Warning text="Reia cererea începută. Păstrăm aceeași perioadă și aceleași detalii pentru a evita dublarea." />
      )}
      <LeaveTypes chosen={value?.type} isDisabled={isLocked} onChoose={(chosen) => editor.update({ type: chosen })} />
      <PeriodTiles period={value} isDisabled={isLocked} onPress={setPickedEnd} />
      {value?.showNotes ? (
        <TextField
          multiline
          accessibilityLabel={copy('Detalii')}
          placeholder={copy('Detalii pentru responsabil (opțional)')}
          description={copy('Cel mult 5.000 de caractere.')}
          maxLength={MAX_LEAVE_NOTES}
          isDisabled={isLocked}
          value={value.notes}
          onChangeText={(notes) => editor.update({ notes })}
        />
      ) : (
        <TextLink
          label={t('workerScreens.addDetails')}
          iconBefore="add"
          isDisabled={isLocked}
          onPress={() => editor.update({ showNotes: true })}
        />
      )}
      <Button
        icon="arrow-up"
        isBusy={isBusy}
        label={isBusy ? copy('Se salvează…') : submitLabel}
        isDisabled={!value || !isRead(screen.queued.state)}
        onPress={screen.submit}
      />
      {offersDiscard(draft) && (
        <AskFirstLink
          cancelLabel={copy('Păstrează formularul')}
          confirmLabel={copy('Da, șterge formularul')}
          link={{ label: copy('Renunță la formularul salvat'), isDisabled: isBusy }}
          message={copy(
            'Se șterge doar formularul de pe acest telefon. Cererile trimise sau în așteptare rămân păstrate.',
          )}
          onConfirm={screen.discard}
          title={copy('Ștergi formularul de concediu?')}
        />
      )}
      {pickedEnd && value && (
        <LeaveDatePicker
          title={t(PERIOD_END_LABELS[pickedEnd])}
          value={value[pickedEnd]}
          minimum={pickedEnd === 'endDate' ? value.startDate : undefined}
          onSelect={(day) => editor.update(withDay(value, pickedEnd, day))}
          onClose={() => setPickedEnd(null)}
        />
      )}
    </>
  );
}

/**
 * Keyed by the draft's error. The texts stay as plain Romanian because Warning looks them up
 * itself.
 */
const DRAFT_FAILURES = {
  read: {
    text: 'Formularul salvat nu poate fi citit. Reîncearcă înainte de a începe altul.',
    label: 'Reîncearcă citirea formularului',
  },
  write: {
    text: 'Ultima modificare a formularului nu a fost salvată. Păstrează pagina deschisă și reîncearcă.',
    label: 'Reîncearcă salvarea formularului',
  },
};

function DraftLine({ draft: { value, status, error, editor } }: Pick<LeaveScreenState, 'draft'>) {
  // The error comes before the status, so a failed read or write is not hidden behind a line about
  // saving.
  if (error) {
    const { text, label } = DRAFT_FAILURES[error];
    return <Warning text={text} action={{ label, onPress: () => void editor.retry() }} />;
  }
  if (status === 'loading') return <CopyText style={type.small}>Se verifică formularul salvat…</CopyText>;
  // An untouched draft needs no line. Neither does a saved one in the submitting phase, for which
  // hasEntries is false and the form has its own warning. A draft where just the leave type was
  // changed is also silent here, though it can still be discarded.
  if (status === 'saved' && !hasEntries(value)) return null;
  return (
    <CopyText accessibilityLiveRegion="polite" style={type.small}>
      {status === 'saving' ? 'Se salvează formularul pe telefon…' : 'Formular salvat pe telefon. Nu este trimis.'}
    </CopyText>
  );
}
