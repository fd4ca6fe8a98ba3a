/*
 * Lets the chief of a site look at one machine and act on it: log use, inspect it, report a
 * defect, mark it found, hand it over or ask for its return. The commands are all built by
 * command, which checks the session, the operation id, the chief's right and the machine's site,
 * and only then runs the command's own step. The read gives out the revisions that several
 * commands want back, so a phone reads first and then acts on what it saw. A repeated operation is
 * answered without being carried out twice.
 */
import { type ObjectType, type PropertyValidators, v } from 'convex/values';
import { mutation, query, refusal } from '../define';
import type { FieldContext } from '../fieldWork/feature';
import { leadsSite } from '../rules/access';
import {
  changeCustody,
  changeMachine,
  deadlinesOf,
  inspect,
  logUsage,
  type Machine,
  nameOf,
  requireReason,
  requireRevision,
  setDefect,
  standAt,
  startHandover,
} from '../rules/equipment';
import { answerOnce } from '../rules/givenAnswers';
import { requireSession } from '../rules/sessions';
import { peopleOfSite } from '../rules/siteSubjects';
import { randomId } from '../store';

const OF_MACHINE = { sessionToken: v.string(), equipmentId: v.string() };
/**
 * The phone names the site it believes the machine is on; the operation id and the idempotency key
 * have to be the same string.
 */
const COMMAND = { ...OF_MACHINE, expectedProjectId: v.string(), operationId: v.string(), idempotencyKey: v.string() };
const EXPLAINED = { reason: v.string(), occurredAt: v.number() };
const text = v.optional(v.string());
const amount = v.optional(v.number());

/** A worker's phone calls a mended defect "cleared"; the chief's would take that word for an open one. */
const DEFECT_STATES = { reported: 'reported', cleared: 'resolved' };

export const getSiteMachineForSession = query({
  args: OF_MACHINE,
  run: (context, { sessionToken, equipmentId }) => {
    const { db } = context;
    const { worker } = requireSession(context, sessionToken);
    const stored = db.get('equipment', equipmentId);
    // An unknown machine and one on a site the worker does not lead get the same answer, so the
    // caller cannot tell which it was.
    if (!stored || !leadsSite(db, worker, stored.projectId)) return { kind: 'forbidden' };
    // The custody, defect and inspection revisions count separately. A command sends back the one
    // for the part it changes.
    const { name, code, projectId, holderId, defect, inspectionRevision, handover, returnRequest } = stored;
    const holder = { holderName: nameOf(db, holderId), holderWorkerId: holderId };
    const machine = {
      equipmentId,
      name,
      code,
      projectId,
      projectName: db.get('projects', projectId)!.name,
      custody: { state: stored.custodyState, ...holder, revision: stored.custodyRevision },
      defect: { state: defect ? DEFECT_STATES[defect.state] : 'none', revision: stored.defectRevision },
      inspectionRevision,
      pendingHandover: handover && { fromName: nameOf(db, handover.giver), toName: nameOf(db, handover.recipient) },
      returnRequest: returnRequest && {
        requestedAt: returnRequest.requestedAt,
        byName: nameOf(db, returnRequest.byId),
      },
      deadlines: deadlinesOf(stored),
      siteWorkers: peopleOfSite(db, projectId).map((workerId) => ({ workerId, name: nameOf(db, workerId) })),
    };
    return { kind: 'ready', machine };
  },
});

/**
 * Wraps a command's own step in the checks they all share. Fields are the arguments that only this
 * command takes; apply gets them as its payload once the checks have passed.
 */
function command<Fields extends PropertyValidators>(
  fields: Fields,
  apply: (context: FieldContext, machine: Machine, payload: ObjectType<Fields>) => unknown,
) {
  // The cast narrows the arguments to the common ones, as the compiler cannot follow a generic
  // spread. That is why the payload is cast back to its own type before apply.
  return mutation({
    args: { ...fields, ...COMMAND } as typeof COMMAND,
    run: (context, { sessionToken, equipmentId, expectedProjectId, operationId, idempotencyKey, ...payload }) => {
      const { db } = context;
      const { worker } = requireSession(context, sessionToken);
      if (!operationId.trim() || idempotencyKey !== operationId) {
        throw refusal('site_machine_identity_invalid', 'The key is not that of the operation');
      }
      // Stays true unless the callback below runs, so it tells the phone whether this call did the
      // work or met an earlier answer.
      let replayed = true;
      // Before the checks: the command itself has moved the revision on, and the machine may have left since.
      const id = answerOnce(db, { functionName: 'siteMachine', key: operationId, workerId: worker._id }, () => {
        replayed = false;
        const machine = db.get('equipment', equipmentId);
        // Commands name their time in one of two fields, and the return requests have none. Hours
        // used yesterday are checked against who led the site and where the machine stood
        // yesterday, so a late report still goes through after the machine has moved.
        const { occurredAt, inspectedAt } = payload as { occurredAt?: number; inspectedAt?: number };
        // With whom a machine is changes now, whenever the reason was written.
        const at = 'expectedCustodyRevision' in payload ? undefined : (occurredAt ?? inspectedAt);
        // An unknown machine has no firm and fails here too. This proves only that the worker
        // leads the site they named.
        if (machine?.companyId !== worker.companyId || !leadsSite(db, worker, expectedProjectId, at)) {
          throw refusal('not_site_boss', 'Only the chief of the site does that');
        }
        // Ties the machine to the named site. Without it a chief could name their own site and act
        // on a machine of the firm that stands elsewhere.
        if (standAt(machine, at).projectId !== expectedProjectId) {
          throw refusal('site_machine_project_changed', 'The machine is on another site');
        }
        apply({ ...context, worker }, machine, payload as ObjectType<Fields>);
        return randomId();
      });
      return { id, replayed };
    },
  });
}

/**
 * Takes no expected revision, so reports of use do not shut each other out.
 */
export const logSiteMachineHoursForSession = command(
  { occurredAt: v.number(), hoursUsed: amount, fuelUsed: amount, taskId: text, notes: text },
  (context, machine, usage) => logUsage(context, machine, context.worker._id, usage),
);

export const inspectSiteMachineForSession = command(
  {
    verdict: v.union(v.literal('functional'), v.literal('defective')),
    note: v.string(),
    inspectedAt: v.number(),
    expectedRevision: v.number(),
  },
  (context, machine, { verdict, note, inspectedAt, expectedRevision }) => {
    requireRevision(expectedRevision, machine.inspectionRevision);
    inspect(context, machine, { verdict, note, at: inspectedAt });
  },
);

/**
 * The time is not used in the step itself, but command reads it to settle the chief and the site
 * at that moment.
 */
export const reportSiteMachineDefectForSession = command(
  { ...EXPLAINED, expectedRevision: v.number() },
  (context, machine, { reason, expectedRevision }) => {
    requireRevision(expectedRevision, machine.defectRevision);
    requireReason(reason);
    setDefect(context, machine, { state: 'reported', reason });
  },
);

export const markSiteMachineFoundForSession = command(
  { ...EXPLAINED, expectedCustodyRevision: v.number() },
  (context, machine, { reason, expectedCustodyRevision }) => {
    requireRevision(expectedCustodyRevision, machine.custodyRevision);
    requireReason(reason);
    if (machine.custodyState !== 'lost') throw refusal('equipment_not_lost', 'The machine is not lost');
    // A found machine belongs to nobody until it is given out again, so the old holder is cleared.
    // It cannot be handed over from this state, since a handover starts from a held machine.
    changeCustody(context, machine, { custodyState: 'unassigned', holderId: undefined });
  },
);

export const startSiteMachineHandoverForSession = command(
  { ...EXPLAINED, toWorkerId: v.string(), expectedCustodyRevision: v.number() },
  (context, machine, { toWorkerId, reason, expectedCustodyRevision }) => {
    requireRevision(expectedCustodyRevision, machine.custodyRevision);
    requireReason(reason);
    // The recipient is looked up on the machine's own site, so someone from another site of the
    // firm is refused.
    if (machine.custodyState !== 'held' || !peopleOfSite(context.db, machine.projectId).includes(toWorkerId)) {
      throw refusal('equipment_handover_invalid', 'A machine goes from its holder to a worker of its site');
    }
    startHandover(context, machine, { recipient: toWorkerId, reason });
  },
);

export const requestSiteMachineReturnForSession = command({ note: text }, (context, machine, { note }) => {
  // A request that already stands is kept with its first time and author; a new one is made only
  // where there is none. Asking again with the same note, or again with no note, changes nothing
  // in it, while a different note is refused.
  const { returnRequest = { requestedAt: context.now, byId: context.worker._id, note } } = machine;
  if (returnRequest.note !== note)
    throw refusal('site_machine_return_note_conflict', 'Its return is asked for already');
  changeMachine(context, machine, { returnRequest });
});

/**
 * Clears the request without checking that there is one, so cancelling when nothing is pending is
 * not refused here.
 */
export const cancelSiteMachineReturnForSession = command({}, (context, machine) =>
  changeMachine(context, machine, { returnRequest: undefined }),
);
