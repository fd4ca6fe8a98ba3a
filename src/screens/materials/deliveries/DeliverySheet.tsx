/*
 * Draws the sheet in which a worker counts what arrived from a transfer or an order. All of its
 * state lives in the DeliveryForm that it is given: the fields write through edit and editEntry,
 * and the button calls submit when canSend allows it. The kind of the delivery picks the wording
 * and whether the parts for orders alone are shown. Once a confirmation is under way the fields
 * are locked, so that a repeated sending carries the same amounts.
 */
import { StyleSheet, View } from 'react-native';
import { Button } from '@/components/Button';
import { ChoiceRow } from '@/components/ChoiceRow';
import { materialSheetStyles as styles } from '@/components/materials/materialSheetStyles';
import { layout, type } from '@/components/pageStyles';
import { TextField } from '@/components/TextField';
import { CopyText, FontScaleText } from '@/components/text';
import { WorkerSheet } from '@/components/WorkerSheet';
import { useIsNarrow } from '@/hooks/useIsNarrow';
import { useIsScreenFocused } from '@/hooks/useIsScreenFocused';
import { useMobileCopy } from '@/i18n';
import {
  enteredMilli,
  entryProblem,
  isUnexplained,
  milliWords,
  type ReceiptLine,
} from '@/services/materials/deliveries/receiptLines';
import { LONGEST_DELIVERY_NOTE_NUMBER, LONGEST_NOTE } from '@/services/materials/deliveries/receipts';
import type { DeliveryForm } from './useDeliveryForm';

/**
 * Chosen by the kind of the delivery, so each kind needs all three texts. They are keys for copy,
 * and the {{amount}} in left is filled in for each line by LineField.
 */
const WORDS = {
  transfer: {
    intro: 'Scrie cât a ajuns din fiecare. Ce lipsește rămâne pe drum și îl vede depozitul.',
    left: 'trimis {{amount}}',
    send: 'Confirm ce am primit',
  },
  order: {
    intro: 'Numără ce a descărcat camionul. Ce lipsește rămâne comandat; biroul vede diferența.',
    left: 'mai vin {{amount}}',
    send: 'Confirm ce a venit',
  },
};
/**
 * Serves as visible label and as accessibility hint, while the field has a shorter name for screen
 * readers.
 */
const NOTE = 'Notă (opțional): ce lipsea, ce era spart';

/**
 * Shows nothing without a form. With one, the sheet is visible only while its screen has the
 * focus; losing the focus does not call close, so the entries stay in the state.
 */
export function DeliverySheet({ form: state }: { form: DeliveryForm }) {
  const { copy } = useMobileCopy();
  const isFocused = useIsScreenFocused();
  const { form } = state;
  if (!form) return null;
  // Taken out together, so that testing kind === 'order' also tells TypeScript that this record
  // has a supplier.
  const { kind, record } = form.delivery;
  const words = WORDS[kind];
  // The warning about too much concerns orders alone: it appears when isUnexplained holds for at
  // least one line, and the checkbox that answers it is offered on order lines only. While a
  // confirmation is under way the note, the amounts, the number and the photo are disabled, yet
  // the send button still follows canSend, as sending the same again is how an answer is obtained.
  return (
    <WorkerSheet
      dark
      scrollable
      visible={isFocused}
      onClose={state.close}
      title={
        kind === 'order'
          ? copy('Ce a venit de la {{supplier}}?', { supplier: record.supplier })
          : copy('Ce ai primit efectiv?')
      }
    >
      <View style={styles.form}>
        <View style={styles.group}>
          <FontScaleText style={type.muted}>{copy(words.intro)}</FontScaleText>
          <CopyText style={styles.hint}>Virgulă sau punct pentru zecimale, fără separatori de mii.</CopyText>
        </View>
        {form.lines.map((line) => (
          <LineField key={line.id} line={line} left={words.left} state={state} isOrder={kind === 'order'} />
        ))}
        {kind === 'order' && <DeliveryNote state={state} />}
        <TextField
          label={copy(NOTE)}
          accessibilityLabel={copy('Notă la primire')}
          accessibilityHint={copy(NOTE)}
          maxLength={LONGEST_NOTE}
          multiline
          isDisabled={state.isUnderWay}
          value={form.note}
          onChangeText={(note) => state.edit({ note })}
        />
        {kind === 'order' && form.lines.some((line) => isUnexplained(line, form.entries)) && (
          <CopyText accessibilityLiveRegion="polite" style={type.warning}>
            Ai scris mai mult decât mai vine: bifează „A venit mai mult” la rândul acela.
          </CopyText>
        )}
        {form.error && (
          <FontScaleText accessibilityRole="alert" style={styles.error}>
            {copy(form.error)}
          </FontScaleText>
        )}
        {state.isUnderWay && (
          <CopyText accessibilityLiveRegion="polite" style={type.warning}>
            Există o confirmare în curs. Reîncercăm exact aceleași cantități până primim răspunsul serverului.
          </CopyText>
        )}
        <Button
          size="lg"
          label={copy(words.send)}
          isBusy={state.isSending}
          isDisabled={!state.canSend}
          onPress={state.submit}
        />
      </View>
    </WorkerSheet>
  );
}

interface LineFieldProps {
  line: ReceiptLine;
  /**
   * The untranslated template from WORDS, still with its {{amount}}.
   */
  left: string;
  isOrder: boolean;
  state: DeliveryForm;
}

/**
 * One line of goods: its name with the amount left, the field for the amount received, and below
 * it either the problem with the entry or the amount that will be confirmed. The checkbox for a
 * surplus is there for orders only and disappears while a confirmation is under way. A first press
 * on it sets true, as a missing entry counts as not accepted.
 */
function LineField({ line, left, isOrder, state }: LineFieldProps) {
  const { copy, locale } = useMobileCopy();
  const isNarrow = useIsNarrow(40);
  const { id, materialName: name, unit, leftMilli } = line;
  const { isUnderWay } = state;
  // The sheet draws lines only after it has found a form in this same state, which is what the !
  // rests on.
  const { entries, linesBefore } = state.form!;
  // May be undefined for a line without an entry; the field then shows an empty text.
  const entry = entries[id];
  // What was left when the worker filled in the form, if linesBefore knows it. With 5000 before
  // and 3000 now, the line warns that the amount has changed and tells the old one. Without
  // linesBefore, or for a line that is not in it, both are equal and no warning appears.
  const leftBefore = linesBefore?.find((one) => one.id === id)?.leftMilli ?? leftMilli;
  // Decides between the error and the confirmation below. enteredMilli is asked only where there
  // is no problem, and its ! relies on that: both must agree on which entries are valid.
  const problem = entryProblem(entry);
  // Wraps the words as the parameter that the texts expect, so that the three amounts on this line
  // are written in the same unit and locale.
  const amount = (milli: number) => ({ amount: milliWords(milli, unit, locale) });
  return (
    <View style={styles.group}>
      <View style={isNarrow ? styles.group : layout.row}>
        <FontScaleText style={[type.body, !isNarrow && layout.grow]}>
          {`${name} · ${copy(left, amount(leftMilli))}`}
        </FontScaleText>
        <View style={!isNarrow && styles.quantity}>
          <TextField
            accessibilityLabel={copy('Cantitate primită {{name}}', { name })}
            keyboardType="decimal-pad"
            isDisabled={isUnderWay}
            value={entry?.text ?? ''}
            onChangeText={(text) => state.editEntry(id, { text })}
          />
        </View>
      </View>
      {leftBefore !== leftMilli && (
        <FontScaleText style={type.warning}>
          {copy('Înainte, rămăsese de primit: {{amount}}.', amount(leftBefore))}
        </FontScaleText>
      )}
      {problem ? (
        <FontScaleText accessibilityRole="alert" style={styles.error}>
          {copy(problem)}
        </FontScaleText>
      ) : (
        <FontScaleText style={styles.hint}>
          {copy('Se confirmă {{amount}}.', amount(enteredMilli(entry)!))}
        </FontScaleText>
      )}
      {isOrder && !isUnderWay && (
        <ChoiceRow
          kind="checkbox"
          label={copy('A venit mai mult')}
          accessibilityLabel={copy('A venit mai mult {{name}}', { name })}
          isChosen={!!entry?.isOverAccepted}
          onPress={() => state.editEntry(id, { isOverAccepted: !entry?.isOverAccepted })}
        />
      )}
    </View>
  );
}

/**
 * Only for orders: the number of the delivery note and its photo, both held in the form. The
 * visible label changes once photoStorageId is set, and a further press takes the photo again; the
 * accessibility label stays the same in both cases.
 */
function DeliveryNote({ state }: { state: DeliveryForm }) {
  const { copy } = useMobileCopy();
  const { form } = state;
  // Repeats the check of the sheet, because the type of state.form still allows null here.
  if (!form) return null;
  return (
    <View style={parts.deliveryNote}>
      <TextField
        label={copy('Nr. avizului (opțional)')}
        accessibilityLabel={copy('Numărul avizului')}
        maxLength={LONGEST_DELIVERY_NOTE_NUMBER}
        isDisabled={state.isUnderWay}
        value={form.deliveryNoteNumber}
        onChangeText={(deliveryNoteNumber) => state.edit({ deliveryNoteNumber })}
      />
      <Button
        variant="outline"
        icon="camera-outline"
        label={copy(form.photoStorageId ? 'Avizul e fotografiat · refă poza' : 'Fotografiază avizul')}
        accessibilityLabel={copy('Fotografiază avizul')}
        isBusy={form.photographing !== null}
        isDisabled={state.isUnderWay}
        onPress={state.snapAviz}
      />
    </View>
  );
}

const parts = StyleSheet.create({ deliveryNote: { gap: 14 } });
