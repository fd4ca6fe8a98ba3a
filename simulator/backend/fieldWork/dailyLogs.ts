/*
 * Stores a day's log that a worker reported for a site. The subject and payload are checked first,
 * so a refusal comes before the insert, and the new row's id is the outcome.
 */
import { type ObjectType, v } from 'convex/values';
import { problemWithFields, refusal } from '../define';
import { ownerOf } from '../rules/agent/access';
import type { FieldFeature } from './feature';

const text = v.optional(v.string());
const ENTRY = {
  date: v.number(),
  weather: text,
  temperature: v.optional(v.number()),
  workDescription: text,
  issues: text,
  notes: text,
};

export const dailyLogWork: FieldFeature = {
  actions: {
    daily_log_create({ db, worker }, { operationId, subject, payload, occurredAt }) {
      // The payload is looked at only once the subject is known to be a site, because the
      // subject's id becomes the project id.
      const problem = subject.subjectType === 'site' ? problemWithFields(ENTRY, payload, 'payload') : 'Not a site';
      if (problem) throw refusal('daily_log_invalid', problem);
      const entry = payload as ObjectType<typeof ENTRY>;
      const projectId = subject.subjectId;
      // The spread order matters: owner, operation id, project and time come after the entry and
      // win over it.
      return db.insert('dailyLogs', { ...entry, ...ownerOf(worker), operationId, projectId, createdAt: occurredAt })
        ._id;
    },
  },
};
