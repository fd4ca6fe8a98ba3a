/*
 * Holds the rules for what a chief can do with a machine, each action being a door. offeredDoors
 * picks the doors from the machine's state, a DoorForm collects what he enters, isFilledIn says
 * whether that is enough, and payloadOf turns it into what the server is sent. newCommand wraps
 * the payload with its identity, ready to be kept and sent. payloadOf does not check reasons or
 * recipients itself, so isFilledIn has to come first.
 */
import { crypto } from '#platform/crypto';
import {
  type Door,
  SHORTEST_REASON,
  type SiteMachineCommand,
  type SiteMachineCommandScope,
} from '@/services/fieldWork/machines/command';
import { hasOpenDefect, recipientsOf, type SiteMachine } from '@/services/fieldWork/machines/siteMachines';
import { usageAmounts } from '@/services/fieldWork/machines/usage';
import { dropUndefined } from '@/utils/plainData';
import type { OfficePayload, OfficeTime } from '@/utils/time';

export const DOORS: Record<Door, { label: string; finished: string; question?: string }> = {
  hours: { label: 'Notez orele', finished: 'Orele sunt notate.', question: 'Observație opțională' },
  inspect: { label: 'Verificare', finished: 'Verificarea e salvată.', question: 'Ce ai verificat?' },
  defect: {
    label: 'Raportează un defect',
    finished: 'Defectul e raportat; biroul îl vede la Utilaje.',
    question: 'Ce nu funcționează?',
  },
  found: { label: 'L-am găsit', finished: 'Utilajul e găsit; e pe șantier, nepredat cuiva.', question: 'Unde era?' },
  handover: {
    label: 'Predă altcuiva',
    finished: 'Predarea e pornită; o semnează amândoi pe telefon.',
    question: 'De ce îl predai?',
  },
  release: {
    label: 'Nu mai e nevoie de el aici',
    finished: 'Biroul vede că nu mai e nevoie de el aici; îl ia sau îl trimite pe alt șantier.',
    question: 'Ce trebuie știut? (nu e obligatoriu)',
  },
  keep: { label: 'Mai e nevoie de el', finished: 'Rămâne pe șantier; biroul nu-l mai ia.' },
};

export interface DoorForm {
  hours: string;
  litres: string;
  taskId: string | null;
  note: string;
  verdict: 'functional' | 'defective';
  toWorkerId: string | null;
}

export const EMPTY_FORM: DoorForm = {
  hours: '',
  litres: '',
  taskId: null,
  note: '',
  verdict: 'functional',
  toWorkerId: null,
};

/**
 * Only typed text counts, and a single space is text already. A chosen verdict, task or recipient
 * alone does not count.
 */
export const saysSomething = ({ hours, litres, note }: DoorForm) => hours + litres + note !== '';

/**
 * A lost machine has found as its main door, and hours, handover and release fall away. A pending
 * handover leaves no main door unless the machine is lost, so hours moves down among the further
 * ones.
 */
export function offeredDoors(machine: SiteMachine): { main: Door | null; further: Door[] } {
  const { custody, pendingHandover, returnRequest } = machine;
  const isLost = custody.state === 'lost';
  const usualMain = pendingHandover ? null : 'hours';
  const main = isLost ? 'found' : usualMain;
  const conditions: [Door, boolean][] = [
    ['hours', !isLost],
    ['inspect', true],
    ['defect', !hasOpenDefect(machine)],
    ['handover', custody.state === 'held' && !pendingHandover && recipientsOf(machine).length > 0],
    ['release', !isLost && !pendingHandover && !returnRequest],
    ['keep', !!returnRequest],
  ];
  // The further doors keep the order of the table, and the main one is taken out so that it is not
  // offered twice.
  return { main, further: conditions.filter(([door, holds]) => holds && door !== main).map(([door]) => door) };
}

/** They tell of a day. All others change now, and where it stands, with whom the machine is. */
export const isOfItsDay = (door: Door | null) => door === 'hours' || door === 'inspect' || door === 'defect';

export const needsReason = (door: Door) => ['inspect', 'defect', 'found', 'handover'].includes(door);

/**
 * The length is measured after trimming, so spaces cannot make up a reason. A handover needs a
 * recipient as well as a reason.
 */
export function isFilledIn(door: Door, { note, toWorkerId }: DoorForm): boolean {
  if (door === 'handover' && !toWorkerId) return false;
  return !needsReason(door) || note.trim().length >= SHORTEST_REASON;
}

/** Null when the hours' form holds no amount that can be. */
export function payloadOf(
  door: Door,
  form: DoorForm,
  machine: SiteMachine,
  occurredAt: OfficeTime,
): OfficePayload | null {
  const note = form.note.trim() || undefined;
  // The revisions come from the machine as last read, so the command says which state it was based
  // on.
  const expectedCustodyRevision = machine.custody.revision;
  switch (door) {
    case 'hours': {
      const amounts = usageAmounts(form.hours, form.litres);
      // Either amount is enough: "1,5" hours with no litres gives hoursUsed 1.5. With both fields
      // blank the result is null, and submit shows an error instead of sending.
      if (!amounts?.hoursUsed && !amounts?.fuelUsed) return null;
      // Task and note are optional here, and their keys are left out altogether when empty.
      return dropUndefined({ occurredAt, ...amounts, taskId: form.taskId ?? undefined, notes: note });
    }
    case 'inspect':
      return { verdict: form.verdict, note, inspectedAt: occurredAt, expectedRevision: machine.inspectionRevision };
    case 'defect':
      return { reason: note, occurredAt, expectedRevision: machine.defect.revision };
    case 'found':
      return { reason: note, occurredAt, expectedCustodyRevision };
    case 'handover':
      return { toWorkerId: form.toWorkerId, expectedCustodyRevision, reason: note, occurredAt };
    case 'release':
      return dropUndefined({ note });
    case 'keep':
      return {};
  }
}

export function newCommand(
  { companyId, workerId, equipmentId }: SiteMachineCommandScope,
  projectId: string,
  door: Door,
  payload: OfficePayload,
): SiteMachineCommand {
  // The random part makes each new command an operation of its own. Sending a kept command again
  // reuses its id, and sendCommand compares ids to notice that another command was kept first.
  const operationId = `site-machine-${door}:${equipmentId}:${crypto.randomUuid()}`;
  const identity = { operationId, idempotencyKey: operationId };
  // A null confirmation means that the server has not confirmed yet; once it is set, sendCommand
  // skips the call and only finishes on the phone.
  return { companyId, workerId, equipmentId, version: 1, projectId, door, ...identity, payload, confirmation: null };
}
