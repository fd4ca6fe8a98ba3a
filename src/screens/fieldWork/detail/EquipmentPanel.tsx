/*
 * Draws the machine part of a subject's page: its facts, a hand-over waiting for an answer, and
 * the cards for usage, inspection, defects and handing the machine over. The panel keeps no state
 * of its own; drafts, permissions and save callbacks come in through one actions object that is
 * passed on to each card. A card writes into its draft through edit, or through setHandOver, and a
 * separate press saves or confirms it. While isBusy is set, the buttons that save or confirm are
 * disabled, but text can still be typed.
 */
import { View } from 'react-native';
import { Button } from '@/components/Button';
import { EntryDay, MeantDay, useEarlierDay } from '@/components/fieldWork/EntryDay';
import { Banner, Choices, fieldLayout } from '@/components/fieldWork/pieces';
import { Heading } from '@/components/Heading';
import { MachineFacts } from '@/components/machines/MachineFacts';
import { UsageFields } from '@/components/machines/UsageFields';
import { type } from '@/components/pageStyles';
import { TextField } from '@/components/TextField';
import { CopyText, FontScaleText } from '@/components/text';
import { useMobileCopy } from '@/i18n';
import { handOverWords } from './equipmentRules';
import type { EquipmentActions } from './useEquipmentActions';

interface Props {
  actions: EquipmentActions;
  isBusy: boolean;
}

const { card, pair } = fieldLayout;

/**
 * The cards have different conditions. Usage needs mayLog, inspection needs mayLog and the opened
 * extra part, hand-over needs mayHandOver and the opened part, while a defect needs just the
 * opened part. Somebody without mayLog who presses "Mai multe" therefore still gets the defect
 * card, with the line about who notes the hours in place of the usage card.
 */
export function EquipmentPanel(props: Props) {
  const { actions } = props;
  const { copy } = useMobileCopy();
  const { showsMore, mayLog } = actions;
  return (
    <>
      <MachineFacts payload={actions.payload} />
      <PendingHandOver {...props} />
      {mayLog ? (
        <Usage {...props} />
      ) : (
        <CopyText style={type.small}>Orele și verificarea le notează cine are utilajul în grijă.</CopyText>
      )}
      {actions.waitsForOffice && <Banner icon="time-outline" text={copy('Predarea așteaptă confirmarea biroului.')} />}
      <Button
        aria-expanded={showsMore}
        label={copy(showsMore ? 'Mai puțin' : 'Mai multe')}
        onPress={() => actions.setShowsMore(!showsMore)}
        variant="outline"
      />
      {showsMore && mayLog && <Inspection {...props} />}
      {showsMore && <Defect {...props} />}
      {showsMore && actions.mayHandOver && <HandOver {...props} />}
    </>
  );
}

/**
 * Has three outcomes: nothing without an event, a banner once the event is confirmed, and
 * otherwise a card with the confirming button. The confirmed case has to be tested before the card
 * is built, because the event can still be present after the press and the button would otherwise
 * be offered again.
 */
function PendingHandOver({ actions, isBusy }: Props) {
  const { copy } = useMobileCopy();
  if (!actions.event) return null;
  if (actions.isEventConfirmed) {
    return (
      <Banner
        icon="checkmark-circle-outline"
        text={copy('Ai confirmat predarea. Pagina se actualizează la următoarea citire.')}
      />
    );
  }
  // Both texts are shown as handOverWords returns them; unlike the fixed texts around them they do
  // not go through copy here.
  const { note, button } = handOverWords(actions.event);
  return (
    <View style={card}>
      <FontScaleText style={type.body}>{note}</FontScaleText>
      <Button isDisabled={isBusy} label={button} onPress={actions.confirmEvent} />
    </View>
  );
}

/**
 * Saving needs hours or litres, not both. The two strings are joined before trimming, so hours ''
 * with litres '12' gives '12' and enables the button, while two blank fields leave it disabled.
 * Moving the draft to today also passes taskId null, which drops the task picked for the earlier
 * day.
 */
function Usage({ actions: { usage, site, taskChoices, saveUsage }, isBusy }: Props) {
  const { copy } = useMobileCopy();
  const { value, meant, edit, reopened } = usage;
  // Null means that the entry belongs to today, and this picks the heading: "Notez orele de azi"
  // for null, the neutral "Notez orele" for an earlier day.
  const earlierDay = useEarlierDay(meant);
  // The card is keyed by reopened because autoFocus takes effect on mount. A new value remounts
  // the fields and focuses the first one again; the typed values survive, since they live in
  // actions and not in the card.
  return (
    <View key={reopened} style={card}>
      <Heading text={copy(earlierDay === null ? 'Notez orele de azi' : 'Notez orele')} />
      <MeantDay earlierDay={earlierDay} meant={meant} site={site} onToday={() => usage.makeTodays({ taskId: null })} />
      <UsageFields autoFocus={!!reopened} onEdit={edit} tasks={taskChoices} usage={value} />
      <TextField
        label={copy('Observație opțională')}
        maxLength={2000}
        onChangeText={(notes) => edit({ notes })}
        value={value.notes}
      />
      <Button
        isDisabled={isBusy || !(value.hours + value.litres).trim()}
        label={copy('Salvează utilizarea')}
        onPress={saveUsage}
      />
    </View>
  );
}

/**
 * The note must have at least three characters after trimming: ' ok ' counts as two and keeps the
 * button disabled. The verdict has no check of its own here, so whatever the draft holds is what
 * the choices show as chosen.
 */
function Inspection({ actions: { inspection, site, saveInspection }, isBusy }: Props) {
  const { copy } = useMobileCopy();
  const { value, meant, edit, reopened } = inspection;
  // As in the usage card, a changed key remounts the fields so that autoFocus works again.
  return (
    <View key={reopened} style={card}>
      <Heading text={copy('Inspecție rapidă')} />
      <EntryDay meant={meant} site={site} onToday={inspection.makeTodays} />
      <Choices<typeof value.verdict>
        chosen={value.verdict}
        isDisabled={isBusy}
        onChoose={(verdict) => edit({ verdict })}
        options={[
          { value: 'functional', text: copy('Funcțional') },
          { value: 'defective', text: copy('Defect'), isWarning: true },
        ]}
      />
      <TextField
        autoFocus={!!reopened}
        label={copy('Ce ai verificat?')}
        maxLength={2000}
        multiline
        onChangeText={(note) => edit({ note })}
        value={value.note}
      />
      <Button
        isDisabled={isBusy || value.note.trim().length < 3}
        label={copy('Salvează inspecția')}
        onPress={saveInspection}
        variant="secondary"
      />
    </View>
  );
}

/**
 * One non-blank character is enough for a defect, against three for an inspection note. A reason
 * of spaces alone trims to an empty string and keeps the button disabled.
 */
function Defect({ actions: { defect, site, saveDefect }, isBusy }: Props) {
  const { copy } = useMobileCopy();
  const { value, meant, edit, reopened } = defect;
  return (
    <View key={reopened} style={card}>
      <Heading text={copy('Raportează un defect')} />
      <EntryDay meant={meant} site={site} onToday={defect.makeTodays} />
      <TextField
        autoFocus={!!reopened}
        label={copy('Ce nu funcționează?')}
        maxLength={2000}
        multiline
        onChangeText={(reason) => edit({ reason })}
        value={value.reason}
      />
      <Button
        isDisabled={isBusy || !value.reason.trim()}
        label={copy('Salvează defectul')}
        onPress={saveDefect}
        variant="secondary"
      />
    </View>
  );
}

/**
 * Keyed by the values that handOver can take besides null. The texts are kept untranslated and go
 * through copy when they are drawn, so a new kind needs an entry here and a button in HandOver
 * that sets it.
 */
const HAND_OVERS = {
  return: { question: 'Biroul confirmă că l-a primit. Până atunci utilajul rămâne la tine.', yes: 'Da, l-am predat' },
  lost: { question: 'Utilajul trece la „pierdut” și biroul vede asta. Ești sigur?', yes: 'Da, e pierdut' },
};

/**
 * Handing over takes two presses. The first one just stores 'return' or 'lost' through
 * setHandOver, which swaps the buttons for a question and its answers; the second calls
 * confirmHandOver with that value. "Înapoi" sets null and brings the first pair back. A loss gets
 * the danger variant at the second step.
 */
function HandOver({ actions: { handOver, setHandOver, confirmHandOver }, isBusy }: Props) {
  const { copy } = useMobileCopy();
  // The buttons are returned in arrays, so each needs a key. The label serves as one, which means
  // that the two labels shown together must differ.
  const button = (label: string, onPress: () => void, variant: 'outline' | 'primary' | 'danger' = 'outline') => (
    <Button key={label} isDisabled={isBusy} label={label} onPress={onPress} isHalf variant={variant} />
  );
  return (
    <View style={card}>
      <Heading text={copy('Predare')} />
      {handOver && <FontScaleText style={type.body}>{copy(HAND_OVERS[handOver].question)}</FontScaleText>}
      <View style={pair}>
        {handOver
          ? [
              button(copy('Înapoi'), () => setHandOver(null)),
              button(
                copy(HAND_OVERS[handOver].yes),
                () => confirmHandOver(handOver),
                handOver === 'lost' ? 'danger' : 'primary',
              ),
            ]
          : [
              button(copy('Am predat utilajul'), () => setHandOver('return')),
              button(copy('L-am pierdut'), () => setHandOver('lost')),
            ]}
      </View>
    </View>
  );
}
