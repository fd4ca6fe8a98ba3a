/*
 * Draws the actions offered for a machine and the form for the one that was chosen. Both work on
 * the same `MachinePanel`: `Doors` opens a door on it, `DoorFormCard` edits and submits that
 * door's form, and opening null cancels. The machine itself decides which doors are offered and
 * who can receive it, while the wording comes from `DOORS`.
 */
import { View } from 'react-native';
import { Button } from '@/components/Button';
import { EntryDay } from '@/components/fieldWork/EntryDay';
import { Choices, fieldLayout } from '@/components/fieldWork/pieces';
import { Heading } from '@/components/Heading';
import { UsageFields } from '@/components/machines/UsageFields';
import { TextField } from '@/components/TextField';
import { useMobileCopy } from '@/i18n';
import { type Door, LONGEST_NOTE, LONGEST_RELEASE_NOTE } from '@/services/fieldWork/machines/command';
import { recipientsOf, type SiteMachine } from '@/services/fieldWork/machines/siteMachines';
import { DOORS, type DoorForm, isFilledIn, needsReason, offeredDoors } from './doors';
import type { MachinePanel } from './useMachinePanel';

interface Props {
  machine: SiteMachine;
  panel: MachinePanel;
}

/**
 * The main door has its own button, if there is one; the further doors appear only after "Mai
 * multe". That switch lives in the panel and not here, so it does not depend on this component
 * staying mounted.
 */
export function Doors({ machine, panel: { open, showsMore, setShowsMore } }: Props) {
  const { copy } = useMobileCopy();
  const { main, further } = offeredDoors(machine);
  return (
    <View style={fieldLayout.group}>
      {main && <Button label={copy(DOORS[main].label)} onPress={() => open(main)} />}
      <Button
        aria-expanded={showsMore}
        label={copy(showsMore ? 'Mai puțin' : 'Mai multe')}
        onPress={() => setShowsMore(!showsMore)}
        variant="outline"
      />
      {showsMore &&
        further.map((door) => (
          <Button key={door} label={copy(DOORS[door].label)} onPress={() => open(door)} variant="secondary" />
        ))}
    </View>
  );
}

export function DoorFormCard({ door, machine, panel }: Props & { door: Door }) {
  const { copy } = useMobileCopy();
  // One form object serves all doors. `edit` is given only the field that changed, such as `{
  // verdict }` or `{ note }`.
  const { form, edit, isBusy } = panel;
  // The question is always the note's placeholder, but it is the spoken label only for doors that
  // need no reason; the others are announced as "Motivul".
  const question = copy(DOORS[door].question ?? '');
  // Hours, inspection and handover add their own fields between the day and the note. The note's
  // limit depends on the door, with a separate one for release. Sending stays disabled until
  // `isFilledIn` accepts the form, and while the panel is busy the fields and both buttons are
  // locked, so the form cannot be changed or sent a second time.
  return (
    <View style={fieldLayout.card}>
      <Heading text={copy(DOORS[door].label)} />
      <EntryDay meant={panel.meant} site={machine.projectId} onToday={panel.makeTodays} />
      {door === 'hours' && <UsageFields isDisabled={isBusy} onEdit={edit} tasks={panel.tasks} usage={form} />}
      {door === 'inspect' && (
        <Choices<DoorForm['verdict']>
          chosen={form.verdict}
          isDisabled={isBusy}
          onChoose={(verdict) => edit({ verdict })}
          options={[
            { value: 'functional', text: copy('Funcțional') },
            { value: 'defective', text: copy('Defect'), isWarning: true },
          ]}
        />
      )}
      {door === 'handover' && (
        <Choices
          chosen={form.toWorkerId}
          isDisabled={isBusy}
          onChoose={(toWorkerId) => edit({ toWorkerId })}
          options={recipientsOf(machine).map(({ workerId, name }) => ({ value: workerId, text: name }))}
        />
      )}
      <TextField
        accessibilityLabel={needsReason(door) ? copy('Motivul') : question}
        isDisabled={isBusy}
        maxLength={door === 'release' ? LONGEST_RELEASE_NOTE : LONGEST_NOTE}
        multiline
        onChangeText={(note) => edit({ note })}
        placeholder={question}
        value={form.note}
      />
      <Button
        isDisabled={isBusy || !isFilledIn(door, form)}
        label={copy(isBusy ? 'Se trimite…' : 'Trimite')}
        onPress={() => panel.submit(door)}
      />
      <Button isDisabled={isBusy} label={copy('Renunță')} onPress={() => panel.open(null)} variant="outline" />
    </View>
  );
}
