import type { FieldAction } from '@/database/mobileAgentV1';
import { enterUnlessBegun } from '../foundation/drafts/enteredDraft';
import { type MachineForms, machineFormOf } from './machines/forms';
import type { RefusedEntry } from './meantByRefused';

/** Answers where the form stands. */
type Reopening = (refused: RefusedEntry & Pick<FieldAction, 'companyId' | 'workerId'>) => Promise<string>;

export const reopenMachine =
  (form: keyof MachineForms): Reopening =>
  async ({ companyId, workerId, operationId, subject: { subjectId }, payload }) => {
    const value = { ...machineFormOf[form](payload), corrects: operationId };
    await enterUnlessBegun({ companyId, workerId, form, subject: subjectId }, value);
    return `/teren-detaliu?subjectType=equipment&subjectId=${encodeURIComponent(subjectId)}`;
  };
