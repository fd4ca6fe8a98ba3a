/*
 * Shows one machine of a site to the chief who runs it, and lets him act on it. useMachinePanel
 * holds the reads, the open form, the waiting command and the message; the page passes that one
 * panel object down, so its blocks share the same state. Two reads must settle first, the machine
 * from the server and the waiting command from the phone. Then the page shows either why the
 * machine is not there, or its facts with one of three things: the waiting command, the open form
 * or the doors to choose from.
 */
import { router } from 'expo-router';
import type { ReactNode } from 'react';
import { ActivityIndicator, View } from 'react-native';
import { Button } from '@/components/Button';
import { Banner, type DetailMessage, fieldLayout, IconLine } from '@/components/fieldWork/pieces';
import { Heading } from '@/components/Heading';
import { DoorRow } from '@/components/hours/DoorRow';
import { DeadlineLines } from '@/components/machines/MachineFacts';
import { Page } from '@/components/Page';
import { type } from '@/components/pageStyles';
import { CopyText } from '@/components/text';
import { useFieldStoreRead } from '@/hooks/fieldWork/useFieldStoreRead';
import { useMobileCopy } from '@/i18n';
import type { SiteMachineCommandScope } from '@/services/fieldWork/machines/command';
import { hasOpenDefect, type SiteMachine } from '@/services/fieldWork/machines/siteMachines';
import { machineTitle } from '@/services/fieldWork/machines/wording';
import { getMobileAgentRelease1FieldSubject } from '@/services/mobileAgent/bridge';
import { TONES } from '@/theme/ink';
import { officeTime } from '@/utils/time';
import { custodyOf } from '../../fieldWork/detail/equipmentRules';
import { DoorFormCard, Doors } from './DoorParts';
import { handoverWords, placeWords, returnWords } from './machineWords';
import { PendingBlock } from './PendingBlock';
import { useMachinePanel } from './useMachinePanel';

const NOT_READ = {
  offline: 'Fără internet. Utilajele șantierului se citesc și se schimbă doar cu internet.',
  forbidden: 'Utilajul nu mai e pe un șantier pe care îl conduci.',
  error: 'Utilajul nu s-a putut citi.',
};

/**
 * With no screen behind this one there is nothing to go back to, so the list takes its place.
 */
const backToList = () => (router.canGoBack() ? router.back() : router.replace('/utilaje'));

/**
 * The frame is the same for each state of the page and for UtilajSefScreen, so the title and the
 * way back stay put while the content changes.
 */
export function MachinePage(page: { message?: DetailMessage | null; children: ReactNode }) {
  const { copy } = useMobileCopy();
  return <Page onBack={backToList} title={copy('Utilaj')} {...page} />;
}

export function SiteMachineBossPanel({ scope }: { scope: SiteMachineCommandScope }) {
  const { copy } = useMobileCopy();
  const panel = useMachinePanel(scope);
  const { state, machine, kept, pending, door, message } = panel;
  // Without waiting for the kept command too, the page could not yet tell whether one is already
  // under way.
  if (state === 'loading' || kept.state === 'loading') {
    return (
      <MachinePage>
        <ActivityIndicator color={TONES.blue.base} size="large" />
      </MachinePage>
    );
  }
  // PendingBlock stands in this branch as well: a command kept on the phone must stay in reach
  // after the machine itself can no longer be shown.
  if (state !== 'ready' || !machine) {
    // Whatever is neither offline nor error counts as forbidden, and that gets no retry button.
    const why = state === 'offline' || state === 'error' ? state : 'forbidden';
    return (
      <MachinePage message={message && { ...message, kind: 'error' }}>
        <PendingBlock panel={panel} />
        <Banner icon="information-circle-outline" text={copy(NOT_READ[why])} />
        {why !== 'forbidden' && (
          <Button
            isDisabled={panel.isBusy}
            label={copy('Încearcă din nou')}
            onPress={panel.readAgain}
            variant="outline"
          />
        )}
      </MachinePage>
    );
  }
  // The checks are for null and not for falsiness: after a failed read of the kept command pending
  // is undefined, and then neither form nor doors may appear.
  return (
    <MachinePage message={message}>
      <MachineHead machine={machine} />
      <PendingBlock panel={panel} />
      {pending === null && door && <DoorFormCard door={door} machine={machine} panel={panel} />}
      {pending === null && !door && <Doors machine={machine} panel={panel} />}
    </MachinePage>
  );
}

function MachineHead({ machine }: { machine: SiteMachine }) {
  const { equipmentId, pendingHandover, returnRequest, deadlines } = machine;
  return (
    <View style={fieldLayout.card}>
      <Heading text={machineTitle(machine)} />
      <IconLine icon="location-outline" isWarning={machine.custody.state === 'lost'} text={placeWords(machine)} />
      {hasOpenDefect(machine) && <CopyText style={type.warning}>Defect raportat</CopyText>}
      {pendingHandover && <Handover equipmentId={equipmentId} words={handoverWords(pendingHandover)} />}
      {returnRequest && <IconLine icon="return-down-back-outline" text={returnWords(returnRequest)} />}
      {deadlines.length > 0 && (
        <View>
          <DeadlineLines deadlines={deadlines} now={officeTime.now()} />
        </View>
      )}
    </View>
  );
}

/** Where it waits for the chief's own signature, it leads to the page on which he gives it. */
function Handover({ equipmentId, words }: { equipmentId: string; words: string }) {
  const own = useFieldStoreRead(equipmentId, () => getMobileAgentRelease1FieldSubject('equipment', equipmentId));
  const icon = 'swap-horizontal-outline';
  // Until the field subject is read and its custody holds an event, the words stay a plain line
  // that leads nowhere.
  if (!own.answer || !custodyOf(own.answer.payload).event) return <IconLine icon={icon} text={words} />;
  const route = `/teren-detaliu?subjectType=equipment&subjectId=${encodeURIComponent(equipmentId)}`;
  return <DoorRow icon={icon} route={route} title={words} />;
}
