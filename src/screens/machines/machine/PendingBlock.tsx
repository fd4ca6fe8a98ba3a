/*
 * Shows the command kept on the phone for this machine and lets the worker send it again or, once
 * refused, give it up. The panel supplies the command, its read state and the actions; this block
 * only chooses the wording and which buttons are open.
 */
import { View } from 'react-native';
import { Button } from '@/components/Button';
import { Banner, fieldLayout } from '@/components/fieldWork/pieces';
import { Heading } from '@/components/Heading';
import { type } from '@/components/pageStyles';
import { RefusedChoices } from '@/components/RefusedChoices';
import { FontScaleText } from '@/components/text';
import { useMobileCopy } from '@/i18n';
import { DOORS } from './doors';
import { commandLines } from './machineWords';
import type { MachinePanel } from './useMachinePanel';

const STANDS = {
  waiting: {
    text: 'Cerere în așteptarea confirmării. Datele originale sunt păstrate; reîncercarea folosește aceeași cerere.',
    button: 'Reîncearcă trimiterea',
  },
  confirmed: {
    text: 'Cererea este confirmată de server. Finalizăm doar salvarea pe telefon.',
    button: 'Finalizează pe telefon',
  },
};

export function PendingBlock({ panel }: { panel: MachinePanel }) {
  const { copy } = useMobileCopy();
  const { pending, kept, isBusy, isRefused } = panel;
  // Comes before the check for a pending command: a failed read must not look like having none.
  // The only way on from here is to read again.
  if (kept.state === 'error') {
    return (
      <View style={fieldLayout.group}>
        <Banner
          icon="alert-circle-outline"
          isWarning
          text={copy(
            'Cererea păstrată pe telefon nu s-a putut citi. Nu trimitem altă operație până la recuperarea ei.',
          )}
        />
        <Button label={copy('Reîncearcă citirea cererii')} onPress={kept.refresh} variant="outline" />
      </View>
    );
  }
  if (!pending) return null;
  // A stored confirmation means the server has already accepted the command, so only the saving on
  // the phone remains.
  const { text, button } = STANDS[pending.confirmation ? 'confirmed' : 'waiting'];
  const title = copy(DOORS[pending.door].label);
  // Being offline therefore blocks the button only for an unconfirmed command. After a refusal the
  // status text gives way to "Nu s-a trimis", sending again becomes the secondary choice and
  // giving up is offered.
  return (
    <View style={fieldLayout.card}>
      <Heading text={title} />
      <FontScaleText style={isRefused ? type.warning : type.small}>
        {copy(isRefused ? 'Nu s-a trimis' : text)}
      </FontScaleText>
      <FontScaleText style={type.body}>{commandLines(pending, panel.machine, panel.tasks).join('\n')}</FontScaleText>
      <Button
        isDisabled={isBusy || (!pending.confirmation && panel.state === 'offline')}
        label={copy(isBusy ? 'Se trimite…' : button)}
        onPress={() => panel.send(pending)}
        variant={isRefused ? 'outline' : 'primary'}
      />
      {isRefused && <RefusedChoices what={title} onGiveUp={() => void panel.giveUp(pending)} />}
    </View>
  );
}
