/*
 * Kills the phone's process at chosen storage writes and checks that the office still ends up with
 * exactly one more request or declaration. Each case runs the two halves of the scenario in
 * separate processes over the same phone folder, while the office lives on in this one.
 */
import { DEMONSTRATION } from '@simulator/backend';
import { phoneProcesses } from '@simulator/testing/phoneProcess';
import { newTemporaryPhoneFolder } from '@/platform/node/phoneFolder';
import { ION, withBackend } from '@/store/testing';

const backend = withBackend();
const scenario = phoneProcesses<typeof import('./killed.scenario')>(require.resolve('./killed.scenario'));
const { aviatiei } = DEMONSTRATION.sites;

/**
 * The first matching write after the fault is set freezes the form. With "after: 1" that one
 * passes, and the process dies at the next, which empties it.
 */
const draft = { store: 'keyValue', operation: 'write', matching: 'draft' } as const;
const outbox = { store: 'databases', operation: 'write' } as const;
const recording = { ...outbox, matching: 'INSERT INTO field_action_outbox_v1' };
/** The first update takes the row for sending, the second writes down that the office has it. */
const receipt = { ...outbox, matching: 'UPDATE field_action_outbox_v1', after: 1 };

test.each([
  ['request', 'freezes the form', draft],
  ['request', 'records it', recording],
  ['request', 'empties the form', { ...draft, after: 1 }],
  ['request', 'hears that the office has it', receipt],
  ['use', 'records it', recording],
  ['use', 'empties the form', { ...draft, after: 1 }],
] as const)('a %s reaches the office once when the phone dies before it %s', async (form, _, fault) => {
  const office = backend().controls;
  // Counts this worker's entries of the kind being sent. The comparison is with an earlier count,
  // so entries that were already there do no harm.
  const count = () => {
    const { requests, uses } = office.readMaterials();
    return (form === 'request' ? requests : uses).filter(({ workerId }) => workerId === ION).length;
  };
  const [before, folder] = [count(), newTemporaryPhoneFolder()];
  const link = office.createSignInLink({ workerId: ION });
  // The rejection also proves that the fault was met; without it the case would test an ordinary
  // sending.
  await expect(scenario.run(folder, 'sendAndDie', link, form, aviatiei, fault)).rejects.toThrow('SIGKILL');
  // Here the office already has the entry and only the phone does not know it, so the restart must
  // not add a second one.
  if (fault === receipt) expect(count()).toBe(before + 1);
  await scenario.run(folder, 'startAgain', form, aviatiei);
  expect(count()).toBe(before + 1);
});
