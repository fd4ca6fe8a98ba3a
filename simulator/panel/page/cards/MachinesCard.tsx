/*
 * Lists the machines of the whole firm and offers, for each one, the moves its present state
 * permits. The machine's facts become one line of text, while its custody, handover and defect
 * decide which buttons appear. Only giving a machine involves the worker chosen in the panel; the
 * other actions need the machine, and for a move also the target site.
 */
import { backend } from '../links';
import { Card, Lines } from '../pieces';
import type { CardProps } from '../readings';
import { useReading } from '../useReading';

/**
 * Taken from the backend call itself, so a change in what it returns shows up here as a type
 * error.
 */
type Machine = Awaited<ReturnType<typeof backend.listMachines>>[number];

/**
 * Facts that don't apply come back as false, null or another empty value and keep their place in
 * the array. The caller has to filter them before joining.
 */
function factsOf({ holderName, handover, recipientName, defect, inspection, returnRequest, usage }: Machine) {
  // A record without the amount counts as 0. Rounding to two decimals removes floating point
  // noise, and the plus sign turns the text back into a number: 0.1 + 0.2 becomes "0.30" and then
  // 0.3.
  const total = (amount: 'hoursUsed' | 'fuelUsed') =>
    +usage.reduce((sum, one) => sum + (one[amount] ?? 0), 0).toFixed(2);
  return [
    holderName && `with ${holderName}`,
    handover && `on its way to ${recipientName ?? 'the office'}`,
    usage.length > 0 && `${total('hoursUsed')} h and ${total('fuelUsed')} l in ${usage.length} records`,
    inspection && `inspected: ${inspection.verdict}`,
    defect && `defect ${defect.state}: “${defect.reason}”`,
    returnRequest && `no longer needed there${returnRequest.note ? `: “${returnRequest.note}”` : ''}`,
  ];
}

export function MachinesCard({ workerId, backendReading: { projects }, act }: CardProps) {
  const machines = useReading(() => backend.listMachines()).value ?? [];
  // The label doubles as the key, since the buttons of a machine are passed as an array. Labels
  // within one machine must therefore differ.
  const button = (label: string, action: () => Promise<unknown>) => (
    <button key={label} type="button" onClick={() => act(action)}>
      {label}
    </button>
  );
  return (
    <Card title="Machines" aside="Of the whole firm">
      <Lines
        title="On the sites"
        none="The firm has no machines."
        lines={machines.map((machine) => {
          const { _id: equipmentId, handover, custodyState } = machine;
          // Only a defect in the state 'reported' counts as broken; a defect in another state is
          // still told in the details but offers nothing to clear.
          const isBroken = machine.defect?.state === 'reported';
          // Undefined when no project matches the machine. The filter below then removes nothing,
          // so a move to each project is offered.
          const site = projects.find(({ _id }) => _id === machine.projectId);
          // A machine on its way, lost, or already with this worker can't be given to them.
          const mayBeGiven = !handover && custodyState !== 'lost' && machine.holderId !== workerId;
          return {
            key: equipmentId,
            title: machine.name,
            detail: [site?.name, ...factsOf(machine)].filter(Boolean).join(' · '),
            state: custodyState,
            isGood: custodyState !== 'lost' && !isBroken,
            buttons: [
              mayBeGiven && button('Give to this worker', () => backend.giveMachine({ equipmentId, workerId })),
              handover &&
                !handover.recipient &&
                button('Confirm the return', () => backend.confirmMachineReturn({ equipmentId })),
              isBroken && button('Clear the defect', () => backend.clearMachineDefect({ equipmentId })),
              ...projects
                .filter((other) => other !== site)
                .map(({ _id: projectId, name }) =>
                  button(`Move to ${name}`, () => backend.moveMachine({ equipmentId, projectId })),
                ),
            ],
          };
        })}
      />
    </Card>
  );
}
