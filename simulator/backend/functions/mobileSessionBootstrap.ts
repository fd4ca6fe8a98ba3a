/*
 * Gathers in one answer what a worker's screens need at the start, and spares the phone the
 * sections it already has. Once the session is found, the contents are computed in groups, each
 * with a named revision that is a fingerprint of the group. A group whose revision the phone
 * already named is answered with a short marker instead of its contents.
 */
import { v } from 'convex/values';
import { query } from '../define';
import { asWorkerRecord } from '../rules/access';
import { entriesOf, todaysEntries } from '../rules/entries';
import { fingerprintOf } from '../rules/fingerprint';
import { mobileConfigFor } from '../rules/mobileConfig';
import { consentSummary } from '../rules/notice';
import { projectInventory } from '../rules/projects';
import { workerSchedule } from '../rules/schedule';
import { findSession } from '../rules/sessions';
import { asTaskRecord, isClosed } from '../rules/tasks/task';
import { dashboardStats, payrollOf } from '../rules/workedHours';

/**
 * The phone may ask for fewer rows than these two ceilings, but gets no more.
 */
const LONGEST_ENTRY_LIST = 200;
const LONGEST_PROJECT_LIST = 500;

/** Everything that the worker's screens start from; a section that the phone already holds is only named. */
export const getMobileSessionBootstrapV2 = query({
  args: {
    sessionToken: v.string(),
    recentEntryLimit: v.number(),
    projectLimit: v.number(),
    knownRevisions: v.optional(v.record(v.string(), v.string())),
  },
  run: (context, { sessionToken, recentEntryLimit, projectLimit, knownRevisions = {} }) => {
    const { db, now } = context;
    const found = findSession(db, sessionToken, now);
    // A failed lookup comes back as a reason in text and is answered as a status, not thrown.
    // Reasons without an entry in STATUS_OF become invalid_session.
    if (typeof found === 'string') return { status: STATUS_OF[found] ?? 'invalid_session', generatedAt: now };

    const { session, worker } = found;
    const me = new Set([worker._id]);
    // Both sections share todayEntryRev, so a change in either sends both again.
    const entries = {
      todayEntry: todaysEntries(db, me, now)[0] ?? null,
      recentEntries: { rows: entriesOf(db, me).slice(0, Math.min(recentEntryLimit, LONGEST_ENTRY_LIST)) },
    };
    const sections: [revision: string, sections: Record<string, unknown>][] = [
      ['statsRev', { dashboardStats: dashboardStats(db, worker._id, now) }],
      ['todayEntryRev', entries],
      ['assignmentRev', { projects: projectInventory(db, worker, Math.min(projectLimit, LONGEST_PROJECT_LIST)) }],
      ['scheduleRev', { schedule: workerSchedule(db, worker._id, now) }],
      [
        'taskRev',
        {
          tasks: {
            topRows: db
              .all('tasks', (task) => task.workerId === worker._id && !isClosed(task))
              .map((task) => asTaskRecord(db, task)),
          },
        },
      ],
      ['configRev', { config: mobileConfigFor(db, worker, now) }],
      ['consentRev', { consent: consentSummary(db, found, now) }],
      ['payrollRev', { payroll: payrollOf(db, worker._id, now) }],
    ];

    const answer: Record<string, unknown> = {};
    const sectionRevisions: Record<string, string> = {};
    for (const [name, contents] of sections) {
      // Taken after the limits are applied: with 15 entries stored, raising recentEntryLimit from
      // 10 to 20 changes the revision though no entry changed.
      const revision = fingerprintOf(contents);
      sectionRevisions[name] = revision;
      const isKnown = knownRevisions[name] === revision;
      for (const [section, content] of Object.entries(contents)) {
        // If the phone sends the current todayEntryRev, todayEntry and recentEntries both become
        // the marker with that revision. The contents are computed either way; what is saved is
        // the transfer.
        answer[section] = isKnown ? { unchanged: true, revision } : content;
      }
    }
    return {
      status: 'ok',
      generatedAt: now,
      worker: asWorkerRecord(worker),
      session: {
        sessionId: session._id,
        companyId: session.companyId,
        workerId: session.workerId,
        expiresAt: session.expiresAt,
      },
      ...answer,
      sectionRevisions,
    };
  },
});

const STATUS_OF: Record<string, string> = {
  session_expired: 'expired',
  session_revoked: 'revoked',
  session_superseded: 'superseded',
};
