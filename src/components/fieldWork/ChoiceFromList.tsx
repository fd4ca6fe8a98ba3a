/*
 * Draws a single button in the form and keeps the choices in a sheet behind it. The caller owns
 * the chosen value; only the open state and the search text live here. Opening clears the search,
 * typing narrows the options, and pressing a row reports its value and closes the sheet. The
 * button then takes its label from the option that matches the new chosen value.
 */
import { useMemo, useState } from 'react';
import { Keyboard, StyleSheet, View } from 'react-native';
import { useMobileCopy } from '@/i18n';
import { matchesWorkerSearch } from '@/utils/workerSearch';
import { Button } from '../Button';
import { ChoiceRow } from '../ChoiceRow';
import type { IconName } from '../Icon';
import { WorkerSearchField } from '../list/WorkerSearchField';
import { type } from '../pageStyles';
import { CopyText } from '../text';
import { WorkerSheet } from '../WorkerSheet';

/**
 * The value identifies a choice, by strict equality for the chosen one and by its string form for
 * the list key. The text is what gets searched and shown.
 */
export interface Choice<Value> {
  value: Value;
  text: string;
  isWarning?: boolean;
  accessibilityLabel?: string;
}

export interface ChoicesProps<Value> {
  label?: string;
  options: readonly Choice<Value>[];
  chosen: Value;
  /**
   * Also called when the row already chosen is pressed again, so it should bear a repeated value.
   */
  onChoose(value: Value): void;
  isDisabled?: boolean;
  /** They scroll sideways, and the chosen one has the colour of a main action. */
  isOneRow?: boolean;
}

/** More are chosen from a list. */
export const MOST_CHIPS = 12;

interface ChoiceFromListProps<Value> extends ChoicesProps<Value> {
  icon?: IconName;
  /** Of each choice in the list, where they are things. */
  rowIcon?: IconName | null;
  /** Below the choices. */
  note?: string | false;
}

/** For more choices than anybody reads through: a form draws only the chosen one, and the others stand in a list behind it. */
export function ChoiceFromList<Value>({ icon = 'list-outline', rowIcon, note, ...choice }: ChoiceFromListProps<Value>) {
  const { copy } = useMobileCopy();
  const { label, options, chosen, onChoose, isDisabled = false } = choice;
  const [isOpen, setOpen] = useState(false);
  const [search, setSearch] = useState('');
  // Filtering reruns when the options array changes identity, so a caller that builds a new array
  // on each render gets no benefit from the memo.
  const found = useMemo(() => options.filter(({ text }) => matchesWorkerSearch(search, [text])), [options, search]);
  // The limit itself still counts as short: 12 options give no search field, 13 do. The count is
  // of all options and not of the found ones, so the field does not vanish while a search narrows
  // the list.
  const isLong = options.length > MOST_CHIPS;
  const prompt = label || copy('Alege din listă');
  // Undefined when no option has the chosen value, for example null before a first choice; the
  // button then shows the prompt.
  const chosenText = options.find(({ value }) => value === chosen)?.text;
  // The keyboard may still be up from another field and would cover the sheet. Clearing the old
  // search makes the list start complete on each opening.
  const open = () => {
    Keyboard.dismiss();
    setSearch('');
    setOpen(true);
  };
  const choose = (value: Value) => {
    onChoose(value);
    setOpen(false);
  };
  return (
    <>
      <Button
        accessibilityLabel={prompt}
        accessibilityValue={{ text: chosenText }}
        aria-expanded={isOpen}
        icon={icon}
        iconAfter="chevron-down"
        isDisabled={isDisabled}
        label={chosenText ?? prompt}
        onPress={open}
        variant="secondary"
      />
      <WorkerSheet
        dark
        list={{
          data: found,
          // Values need distinct string forms. Plain objects would all become '[object Object]'
          // and share one key, and null would clash with the text 'null'.
          keyExtractor: ({ value }: Choice<Value>) => String(value),
          ListEmptyComponent: <CopyText style={type.body}>Niciun rezultat</CopyText>,
          ListFooterComponent: note ? <CopyText style={type.small}>{note}</CopyText> : null,
          // The padding belongs to the wrapper, so the gap between rows is part of each list item.
          renderItem: ({ item }: { item: Choice<Value> }) => (
            <View style={styles.row}>
              <ChoiceRow
                accessibilityLabel={item.accessibilityLabel}
                icon={rowIcon}
                isChosen={item.value === chosen}
                kind="radio"
                label={item.text}
                onPress={() => choose(item.value)}
              />
            </View>
          ),
        }}
        onClose={() => setOpen(false)}
        scrollable={isLong}
        title={prompt}
        visible={isOpen && !isDisabled}
      >
        {isLong && <WorkerSearchField onChangeText={setSearch} placeholder={copy('Caută în listă')} value={search} />}
      </WorkerSheet>
    </>
  );
}

const styles = StyleSheet.create({
  row: { paddingBottom: 10 },
});
