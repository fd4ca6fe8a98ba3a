import { keyValue } from '#platform/keyValue';
import type { CompleteSessionOwner } from '@/store/authStore';
import { createKeyedChain } from '@/utils/async';
import { attempt } from '@/utils/attempt';
import {
  isCommandOf,
  isId,
  isSiteMachineConfirmation,
  type SiteMachineCommand,
  type SiteMachineCommandScope,
  type SiteMachineConfirmation,
} from './command';

const LONGEST_TEXT = 16_384;

const inTurn = createKeyedChain();
const backupOf = (key: string) => `${key}:backup`;
const unreadable = () => new Error('site_machine_command_unreadable');
const identityOf = (command: SiteMachineCommand) => JSON.stringify({ ...command, confirmation: null });

/** Without the session generation: a command outlives a sign-out. */
export function siteMachineCommandStorageKey({ companyId, workerId, equipmentId }: SiteMachineCommandScope): string {
  const ids = [companyId, workerId, equipmentId];
  if (!ids.every(isId)) throw new Error('site_machine_command_scope_required');
  return `@site_machine_command_v1:${ids.map(encodeURIComponent).join(':')}`;
}

function checked(scope: SiteMachineCommandScope, command: unknown): SiteMachineCommand {
  if (!isCommandOf(scope, command)) throw unreadable();
  return command;
}

/** A text that is no JSON is a torn write, which the other copy mends. Any other fault is not ours to overwrite. */
function decode(scope: SiteMachineCommandScope, text: string | null): SiteMachineCommand | null {
  if (text === null) return null;
  if (text.length > LONGEST_TEXT) throw unreadable();
  const parsed = attempt((): unknown => JSON.parse(text));
  return parsed === undefined ? null : checked(scope, parsed);
}

async function writePair(key: string, text: string, stored: readonly (string | null)[] = []): Promise<void> {
  const [primary, backup] = stored;
  if (backup !== text) await keyValue.setItem(backupOf(key), text);
  if (primary !== text) await keyValue.setItem(key, text);
}

async function readPair(scope: SiteMachineCommandScope, key: string): Promise<SiteMachineCommand | null> {
  const texts = await Promise.all([keyValue.getItem(key), keyValue.getItem(backupOf(key))]);
  const copies = texts.flatMap((text) => decode(scope, text) ?? []);
  const [first, second] = copies;
  if (!first) {
    if (texts.some((text) => text !== null)) throw unreadable();
    return null;
  }
  if (second && identityOf(first) !== identityOf(second)) throw new Error('site_machine_command_copies_conflict');
  if (first.confirmation && second?.confirmation && first.confirmation.id !== second.confirmation.id) {
    throw new Error('site_machine_confirmation_changed');
  }
  const kept = copies.find(({ confirmation }) => confirmation) ?? first;
  await writePair(key, JSON.stringify(kept), texts);
  return kept;
}

/** One command a chief and machine, kept twice, from before it is sent until its confirmation is stored. */
export const siteMachinePendingCommands = {
  async load(scope: SiteMachineCommandScope): Promise<SiteMachineCommand | null> {
    const key = siteMachineCommandStorageKey(scope);
    return inTurn(key, () => readPair(scope, key));
  },

  /** Of each machine for which one waits. */
  async list(owner: CompleteSessionOwner): Promise<SiteMachineCommand[]> {
    const ofChief = siteMachineCommandStorageKey({ ...owner, equipmentId: '*' }).slice(0, -1);
    const keys = (await keyValue.getAllKeys()).filter((key) => key.startsWith(ofChief));
    const machines = new Set(keys.map((key) => key.slice(ofChief.length).split(':')[0]!));
    const scopes = [...machines].map((id) => ({ ...owner, equipmentId: decodeURIComponent(id) }));
    // One that cannot be read is told of on its machine's page, and hides no other.
    const commands = await Promise.all(scopes.map((scope) => this.load(scope).catch(() => null)));
    return commands.flatMap((command) => command ?? []);
  },

  /** Answers the command that now waits, which is an earlier one where there was one. */
  async prepare(scope: SiteMachineCommandScope, command: SiteMachineCommand): Promise<SiteMachineCommand> {
    const key = siteMachineCommandStorageKey(scope);
    const text = JSON.stringify(checked(scope, command));
    if (text.length > LONGEST_TEXT || command.confirmation !== null) throw unreadable();
    return inTurn(key, async () => {
      const earlier = await readPair(scope, key);
      if (earlier) return earlier;
      await writePair(key, text);
      return JSON.parse(text) as SiteMachineCommand;
    });
  },

  /** For one that the server has refused: it never will be confirmed, and no other could be made after it. */
  async giveUp(scope: SiteMachineCommandScope, command: SiteMachineCommand): Promise<void> {
    const key = siteMachineCommandStorageKey(scope);
    return inTurn(key, async () => {
      const stored = await readPair(scope, key);
      if (stored && identityOf(stored) === identityOf(command)) await keyValue.multiRemove([key, backupOf(key)]);
    });
  },

  async acknowledge(
    scope: SiteMachineCommandScope,
    command: SiteMachineCommand,
    confirmation: SiteMachineConfirmation,
  ): Promise<void> {
    const key = siteMachineCommandStorageKey(scope);
    const identity = identityOf(checked(scope, command));
    if (!isSiteMachineConfirmation(confirmation)) throw new Error('site_machine_confirmation_required');
    const { id, replayed } = confirmation;
    return inTurn(key, async () => {
      const stored = await readPair(scope, key);
      if (!stored) return;
      if (identityOf(stored) !== identity) throw new Error('site_machine_command_changed');
      if (stored.confirmation && stored.confirmation.id !== id) throw new Error('site_machine_confirmation_changed');
      // An end between the two removals then leaves a confirmed copy, which is never sent again.
      if (!stored.confirmation) await writePair(key, JSON.stringify({ ...stored, confirmation: { id, replayed } }));
      await keyValue.removeItem(key);
      await keyValue.removeItem(backupOf(key));
    });
  },
};
