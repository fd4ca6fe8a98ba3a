/*
 * Turns a refused machine entry back into a form: the payload is converted to the form's value,
 * entered under the company, worker, form and subject, and the route to the machine is answered.
 */
import type { FieldAction } from '@/database/mobileAgentV1';
import { enterUnlessBegun } from '../foundation/drafts/enteredDraft';
import { type MachineForms, machineFormOf } from './machines/forms';
import type { RefusedEntry } from './meantByRefused';

/** Answers where the form stands. */
type Reopening = (refused: RefusedEntry & Pick<FieldAction, 'companyId' | 'workerId'>) => Promise<string>;

export const reopenMachine =
  (form: keyof MachineForms): Reopening =>
  async (refused) => {
    const { companyId, workerId, subject, payload } = refused;
    const { subjectId } = subject;
    const meant = meantByRefused(refused);
    const value = machineFormOf[form]({ ...payload, taskId: meant.taskId });
    // Awaited before the route is given, so a failure here rejects and no route is answered.
    await enterUnlessBegun({ companyId, workerId, form, subject: subjectId }, value, meant);
    return `/teren-detaliu?subjectType=equipment&subjectId=${encodeURIComponent(subjectId)}`;
  };
