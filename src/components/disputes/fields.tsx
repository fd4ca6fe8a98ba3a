/*
 * Holds the inputs for a dispute's details: a worked duration, a time of day, a site and the
 * warning for an unreadable day. The values belong to the caller; each edit goes up through a
 * callback and comes back as a prop. The two hour-and-minute inputs share one value shape but
 * treat text differently, since the duration passes it on as typed and the time strips it to
 * digits. ProjectPicker is the exception that fetches something itself, namely the worker's sites.
 */
import { useRef } from 'react';
import { StyleSheet, type TextInput, View } from 'react-native';
import { useOwnSites } from '@/hooks/sites/useOwnSites';
import { useMobileCopy } from '@/i18n';
import type { HoursAndMinutes } from '@/services/submissions/disputeForm';
import { TONES } from '@/theme/ink';
import { formatHoursMinutes } from '@/utils/gamificationUtils';
import { ChoiceRow } from '../ChoiceRow';
import { layout, type } from '../pageStyles';
import { TextField } from '../TextField';
import { CopyText, FontScaleText } from '../text';

/**
 * Hours and minutes are text, so a half-filled field can be held as it is. Each change sends the
 * whole pair, with the untouched half copied from the current value.
 */
interface PairProps {
  value: HoursAndMinutes;
  onChange: (value: HoursAndMinutes) => void;
}

interface DurationInputProps extends PairProps {
  /**
   * Decided by the caller; the input shows the message but does not check the range itself.
   */
  isInvalid: boolean;
  /** Whoever misses one hour would write that one. */
  isOfMissingHours: boolean;
  /**
   * Undefined leaves out the line with the system's hours, while 0 is still shown.
   */
  recordedHours: number | undefined;
  /** The keyboard's next key was pressed in the last field. */
  onNext: () => void;
}

export function DurationInput(props: DurationInputProps) {
  const { value, onChange, isInvalid, isOfMissingHours, recordedHours, onNext } = props;
  const { copy } = useMobileCopy();
  // Lets the next key in the hours field move the focus to the minutes; from there the same key
  // calls onNext.
  const minutesInput = useRef<TextInput>(null);
  // The submit behaviour keeps the field from blurring when next is pressed, so the keyboard stays
  // up while focus moves. With room for eight characters, an entry such as 120 minutes stays
  // visible and reaches the caller uncut.
  const keypad = { keyboardType: 'number-pad', maxLength: 8, returnKeyType: 'next', submitBehavior: 'submit' } as const;
  return (
    <View style={styles.block}>
      <CopyText style={type.strong}>Cât ai lucrat în total? (opțional)</CopyText>
      <View style={layout.row}>
        <View style={layout.grow}>
          <TextField
            {...keypad}
            label={copy('Ore')}
            accessibilityLabel={copy('Ore lucrate')}
            placeholder="0"
            value={value.hours}
            onChangeText={(hours) => onChange({ ...value, hours })}
            onSubmitEditing={() => minutesInput.current?.focus()}
          />
        </View>
        <View style={layout.grow}>
          <TextField
            {...keypad}
            ref={minutesInput}
            label={copy('Minute')}
            accessibilityLabel={copy('Minute lucrate')}
            placeholder="00"
            value={value.minutes}
            onChangeText={(minutes) => onChange({ ...value, minutes })}
            onSubmitEditing={onNext}
          />
        </View>
      </View>
      {isOfMissingHours && <CopyText style={type.small}>Scrie toate orele zilei, nu doar cele care lipsesc.</CopyText>}
      {isInvalid && (
        <CopyText accessibilityLiveRegion="polite" style={[type.warning, styles.invalid]}>
          Scrie ore întregi și minute între 0 și 59. Durata trebuie să fie între 1 minut și 16 ore.
        </CopyText>
      )}
      {recordedHours !== undefined && (
        <FontScaleText style={type.small}>{`${copy('În sistem:')} ${formatHoursMinutes(recordedHours)}`}</FontScaleText>
      )}
    </View>
  );
}

/**
 * Drops everything but digits and keeps the first two: '7:30' becomes '73', '123' becomes '12' and
 * 'ab' becomes empty. It sets no upper limit, so '99' passes through.
 */
const twoDigits = (text: string) => text.replace(/\D/g, '').slice(0, 2);

/**
 * Pasted or typed text is cut by twoDigits before it reaches the caller, so each half that this
 * input changes is at most two digits and may be empty. The label also goes into both
 * accessibility labels, which tells several time inputs on one form apart.
 */
export function TimeInput({ label, value, onChange }: PairProps & { label: string }) {
  const { copy } = useMobileCopy();
  return (
    <View style={styles.block}>
      <FontScaleText style={type.strong}>{label}</FontScaleText>
      <View style={layout.row}>
        <TextField
          accessibilityLabel={copy('{{label}} — ore', { label })}
          keyboardType="number-pad"
          placeholder="07"
          style={styles.digits}
          value={value.hours}
          onChangeText={(text) => onChange({ ...value, hours: twoDigits(text) })}
        />
        <FontScaleText style={type.heading}>:</FontScaleText>
        <TextField
          accessibilityLabel={copy('{{label}} — minute', { label })}
          keyboardType="number-pad"
          placeholder="00"
          style={styles.digits}
          value={value.minutes}
          onChangeText={(text) => onChange({ ...value, minutes: twoDigits(text) })}
        />
      </View>
    </View>
  );
}

interface ProjectPickerProps {
  selectedId: string | null;
  onSelect: (id: string) => void;
}

/**
 * Keyed by the states of useOwnSites other than ready; a further state would need its own text
 * here.
 */
const WHY_NO_SITES = {
  loading: 'Se verifică locațiile repartizate…',
  offline: 'Nu ești conectat la internet acum.',
  error: 'Nu putem confirma lista acum. Verifică conexiunea și sesiunea contului.',
  empty: 'Nu s-au găsit locații',
};

/**
 * The message and the list do not exclude each other: when the state is not ready but sites are
 * known, they are still drawn below the message and can be chosen. A null selectedId leaves the
 * rows unmarked.
 */
export function ProjectPicker({ selectedId, onSelect }: ProjectPickerProps) {
  const { sites, state } = useOwnSites();
  return (
    <View accessibilityRole="radiogroup" style={styles.block}>
      <CopyText style={type.strong}>La ce locație ai lucrat?</CopyText>
      {state !== 'ready' && <CopyText style={type.muted}>{WHY_NO_SITES[state]}</CopyText>}
      {sites.map(({ _id, name }) => (
        <ChoiceRow
          key={_id}
          icon="location-outline"
          isChosen={_id === selectedId}
          kind="radio"
          label={name}
          onPress={() => onSelect(_id)}
        />
      ))}
    </View>
  );
}

/**
 * Declared as an alert so that a screen reader announces it when it appears, as the day is typed
 * in a different field.
 */
export const DayWarning = () => (
  <CopyText accessibilityRole="alert" style={type.warning}>
    Scrie o zi validă în format AAAA-LL-ZZ sau alege una din listă.
  </CopyText>
);

const styles = StyleSheet.create({
  block: { gap: 8 },
  invalid: { color: TONES.red.base },
  digits: { width: 84, textAlign: 'center' },
});
