/*
 * Files a phone's health snapshot as evidence under one fixed key per call, asking for the earlier
 * one to be replaced.
 */
import { v } from 'convex/values';
import { mutation } from '../define';
import { keepEvidence } from '../rules/evidence';
import { requireSession } from '../rules/sessions';

export const upsertLatest = mutation({
  args: { sessionToken: v.string(), snapshot: v.record(v.string(), v.any()) },
  run: (context, { sessionToken, snapshot }) => {
    const { worker } = requireSession(context, sessionToken);
    keepEvidence(context.db, worker, { kind: 'runtimeHealth', key: 'latest', body: snapshot, replaces: true });
    // True if the snapshot carried a counter observation, false if it was absent or empty.
    return { nativeRuntimeCounterObservationStored: Boolean(snapshot.nativeRuntimeCounterObservation) };
  },
});
