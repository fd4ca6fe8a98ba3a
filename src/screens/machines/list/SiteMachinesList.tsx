/*
 * Lists the machines on the chief's sites, with the commands still waiting for the server above
 * them. Both come from `useSiteMachines`, but they are drawn independently, so waiting commands
 * stay visible while the machines load or cannot be read. `Machines` turns the read's state into a
 * spinner, an explanation, an empty text or rows. A press on a waiting command or on a row ends in
 * the same `onOpen` with the machine's id.
 */
import { ActivityIndicator, View } from 'react-native';
import { Button } from '@/components/Button';
import { Banner, fieldLayout } from '@/components/fieldWork/pieces';
import { Icon } from '@/components/Icon';
import { ListRow } from '@/components/list';
import { Pressable } from '@/components/Pressable';
import { layout, type } from '@/components/pageStyles';
import { TextLink } from '@/components/TextLink';
import { CopyText, FontScaleText } from '@/components/text';
import { useMobileCopy } from '@/i18n';
import type { SiteMachineCommand } from '@/services/fieldWork/machines/command';
import type { SiteMachineRow } from '@/services/fieldWork/machines/siteMachines';
import { deadlineWords, machineStateWords, machineTitle } from '@/services/fieldWork/machines/wording';
import { GN_ACCENTS, INK_SURFACES, TONES } from '@/theme/ink';
import { type OfficeMoment, officeTime } from '@/utils/time';
import { DOORS } from '../machine/doors';
import { commandLines } from '../machine/machineWords';
import { useSiteMachines } from './useSiteMachines';

/**
 * The keys are the reasons that `Machines` works out below, not the raw states of the read.
 */
const NOT_SHOWN = {
  offline: 'Lista utilajelor are nevoie de internet. Pornește datele sau Wi-Fi și încearcă din nou.',
  forbidden: 'Utilajele șantierului le vede șeful de șantier.',
  error: 'Lista utilajelor nu e încă disponibilă. Încearcă din nou mai târziu.',
};

interface ListProps {
  onOpen(equipmentId: string): void;
}

export function SiteMachinesList({ onOpen }: ListProps) {
  const { copy } = useMobileCopy();
  const { machines, waiting } = useSiteMachines();
  // Without a ready answer there are no rows, and `detailOf` then describes each command by its
  // own content instead of by a machine's name.
  const rows = machines.answer?.kind === 'ready' ? machines.answer.rows : [];
  // The result has several lines: the waiting notice first, then either the machine's title or the
  // lines of the command. For 7 hours on a machine no longer listed, one of them contains "Ore:
  // 7".
  const detailOf = (command: SiteMachineCommand) => {
    const machine = rows.find(({ equipmentId }) => equipmentId === command.equipmentId);
    // One that has left the chief's sites has no name here: what he wrote tells which it was.
    const about = machine ? [machineTitle(machine)] : commandLines(command, null, []);
    return [copy('Așteaptă confirmarea serverului.'), ...about].join('\n');
  };
  // The warning needs a failed read together with an earlier ready answer: the old rows stay below
  // it and the link reads again. When there is no ready answer, `Machines` explains the failure
  // itself, so the two do not appear together.
  return (
    <>
      {waiting?.map((command) => (
        <View key={command.operationId} style={layout.card}>
          <ListRow
            dark
            isLast
            ion="construct-outline"
            title={copy(DOORS[command.door].label)}
            detail={detailOf(command)}
            detailPlacement="below"
            onPress={() => onOpen(command.equipmentId)}
          />
        </View>
      ))}
      {machines.hasFailed && machines.answer?.kind === 'ready' && (
        <Banner
          icon="cloud-offline-outline"
          isWarning
          text={copy('Lista nu a putut fi actualizată. Încearcă din nou.')}
        >
          <TextLink label={copy('Încearcă din nou')} onPress={machines.refresh} />
        </Banner>
      )}
      <Machines read={machines} onOpen={onOpen} />
    </>
  );
}

function Machines({ read, onOpen }: ListProps & { read: ReturnType<typeof useSiteMachines>['machines'] }) {
  const { copy } = useMobileCopy();
  const { answer: machines, state, refresh } = read;
  // Must come before the check of the answer, because a first read has none yet and would be taken
  // for a refusal.
  if (state === 'loading') return <ActivityIndicator color={TONES.blue.base} size="large" />;
  if (machines?.kind !== 'ready') {
    // Offline and error keep their own text and get a retry button. Any other state without a
    // ready answer counts as forbidden, where asking again is not offered.
    const why = state === 'offline' || state === 'error' ? state : 'forbidden';
    return (
      <>
        <Banner icon="information-circle-outline" text={copy(NOT_SHOWN[why])} />
        {why !== 'forbidden' && <Button label={copy('Încearcă din nou')} onPress={refresh} variant="outline" />}
      </>
    );
  }
  if (machines.rows.length === 0) {
    return <CopyText style={type.muted}>Niciun utilaj nu e acum pe șantierele tale.</CopyText>;
  }
  // Read once for the whole list, so all rows judge their deadlines against the same moment.
  const now = officeTime.now();
  return (
    <View style={fieldLayout.group}>
      {machines.rows.map((row) => (
        <MachineRow key={row.equipmentId} now={now} onPress={() => onOpen(row.equipmentId)} row={row} />
      ))}
      {machines.partial && <CopyText style={type.small}>Sunt afișate primele utilaje de pe fiecare șantier.</CopyText>}
    </View>
  );
}

/**
 * The press covers the whole card, so its label sums it up as name and state, for example "digger.
 * " followed by the state's words.
 */
function MachineRow({ row, now, onPress }: { row: SiteMachineRow; now: OfficeMoment; onPress(): void }) {
  const state = machineStateWords(row);
  // Either reason is enough to turn the icon amber and the state text into a warning. A machine
  // can be broken while its custody is in order.
  const isInTrouble = row.custody === 'lost' || row.broken;
  // Without a deadline the separator is left out too, so the line ends with the project's name. A
  // late one is coloured on its own, apart from the trouble colour above.
  const deadline = deadlineWords(row.nextDeadline, now);
  return (
    <Pressable
      accessibilityLabel={`${row.name}. ${state}`}
      accessibilityRole="button"
      onPress={onPress}
      style={({ pressed }) => [layout.card, layout.row, pressed && layout.pressed]}
    >
      <Icon color={isInTrouble ? TONES.amber.base : GN_ACCENTS.steel} name="construct-outline" size={24} />
      <View style={layout.grow}>
        <FontScaleText numberOfLines={1} style={type.strong}>
          {machineTitle(row)}
        </FontScaleText>
        <FontScaleText style={isInTrouble ? type.warning : type.body}>{state}</FontScaleText>
        <FontScaleText style={type.small}>
          {row.projectName}
          {deadline && ' · '}
          {deadline && <FontScaleText style={deadline.late && LATE}>{deadline.text}</FontScaleText>}
        </FontScaleText>
      </View>
      <Icon color={INK_SURFACES.textMuted} name="chevron-forward" size={20} />
    </Pressable>
  );
}

/**
 * Can stand below its use because `MachineRow` reads it only when rendering, after the module has
 * been evaluated.
 */
const LATE = { color: TONES.amber.base };
