/*
 * Lists the machines on the sites of a worker with the one role it accepts, as short rows with
 * custody, holder, defect and first deadline. Sites are read in turn and their rows joined into
 * one list, with a flag that says whether a site was cut short.
 */
import { v } from 'convex/values';
import { query } from '../define';
import { projectsOf } from '../rules/access';
import { deadlinesOf, isBroken, nameOf } from '../rules/equipment';
import { requireSession } from '../rules/sessions';

const MOST_A_SITE = 50;

export const listSiteMachinesForSession = query({
  args: { sessionToken: v.string() },
  run: (context, { sessionToken }) => {
    const { db } = context;
    const { worker } = requireSession(context, sessionToken);
    if (worker.role !== 'sef_santier') return { kind: 'forbidden' };
    const sites = projectsOf(db, worker).map(({ _id, name }) => ({
      projectName: name,
      machines: db.all('equipment', ({ projectId }) => projectId === _id),
    }));
    // The cut is made for each site, not for the whole list: sites with 60 and 10 machines give 50
    // + 10 = 60 rows.
    const rows = sites.flatMap(({ projectName, machines }) =>
      machines.slice(0, MOST_A_SITE).map((machine) => ({
        equipmentId: machine._id,
        name: machine.name,
        code: machine.code,
        projectName,
        custody: machine.custodyState,
        broken: isBroken(machine),
        holderName: nameOf(db, machine.holderId),
        nextDeadline: deadlinesOf(machine)[0],
      })),
    );
    // The uncut lists are kept so that this can be told: exactly 50 machines on a site is
    // complete, 51 is partial.
    return { kind: 'ready', rows, partial: sites.some(({ machines }) => machines.length > MOST_A_SITE) };
  },
});
