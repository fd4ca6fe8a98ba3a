/*
 * Tells a signed-in worker about his own safety: the trainings and equipment on record for him
 * and, when he names a site, the assessment of that site. The three tables are added to the shared
 * schema here. The session decides whose rows are read; the one query that takes a worker id
 * answers null.
 */
import { v } from 'convex/values';
import { query } from '../define';
import { isOnSite } from '../rules/access';
import { requireSession } from '../rules/sessions';
import type { Document, Reader } from '../store';

declare module '../schema' {
  interface Tables {
    siteAssessments: {
      projectId: string;
      version: number;
      updatedAt: number;
      hazardTypes: string[];
      requiredEIP: string[];
      requiredCertifications: string[];
      coordinatorName: string;
      coordinatorPhone: string;
    };
    safetyTrainings: OfWorker & { type: string; trainedAt: number; testResult: string; expiresAt?: number };
    protectiveEquipment: OfWorker & { equipmentName: string; status: string; issuedAt: number; expiresAt?: number };
  }
}

const MOST_RECORDS = 50;

function assessmentOf(db: Reader, worker: Document<'workers'>, projectId: string) {
  // Asked before the lookup, so a worker off the site gets the same answer whether or not an
  // assessment exists.
  if (!isOnSite(db, worker, projectId)) return { status: 'forbidden', projectId };
  const stored = db.first('siteAssessments', (one) => one.projectId === projectId);
  if (!stored) return { status: 'not_configured', projectId };
  const { _id, _creationTime, ...assessment } = stored;
  return { status: 'ready', coverage: 'complete', ...assessment };
}

/**
 * Needs the rows oldest first: of 60 it keeps the 11th to the 60th and puts the 60th in front. The
 * owner's ids are dropped and _id goes out as id.
 */
const newest = <Row extends Document<'safetyTrainings' | 'protectiveEquipment'>>(rows: Row[]) =>
  rows
    .slice(-MOST_RECORDS)
    .reverse()
    .map(({ _id: id, _creationTime, companyId: _, workerId: __, ...record }) => ({ id, ...record }));

export const getMySafetyForSession = query({
  args: { sessionToken: v.string(), projectId: v.optional(v.string()) },
  run: (context, { sessionToken, projectId }) => {
    const { db } = context;
    const { worker } = requireSession(context, sessionToken);
    const isOwn = ({ workerId }: { workerId: string }) => workerId === worker._id;
    const [training, eip] = [db.all('safetyTrainings', isOwn), db.all('protectiveEquipment', isOwn)];
    // One coverage speaks for both lists: 51 trainings and 3 pieces of equipment give 'partial',
    // while exactly 50 of each is still 'complete'.
    return {
      projectSafety: projectId === undefined ? undefined : assessmentOf(db, worker, projectId),
      coverage: Math.max(training.length, eip.length) > MOST_RECORDS ? 'partial' : 'complete',
      training: newest(training),
      eip: newest(eip),
    };
  },
});

/** It carries no session, so it tells nobody anything. */
export const getWorkerTrainingStatus = query({ args: { workerId: v.string() }, run: () => null });
