/*
 * Makes and checks the context that ties a reply to one team. A binding built here passes through
 * the same check as one that arrives as a plain record, so both keep the same rules.
 */
import type { PlainRecord } from '@/utils/plainData';
import { isTeamThread } from './conversationMessages';

const CHANNEL = 'team_v1';
const MEMBERSHIP_REVISION = /^[0-9a-f]{64}$/;

export const teamThreadId = (teamId: string) => `team:${teamId}`;

/**
 * Either sign is enough, so an incomplete binding still counts as a team's and can be put to the
 * check.
 */
export const isForTeam = (threadId: string, context: PlainRecord) =>
  context.channel === CHANNEL || isTeamThread(threadId);

/** A team's message is bound to the members that the worker saw while writing it. */
export function checkedTeamBinding(threadId: string, { channel, teamId, expectedMembershipRevision }: PlainRecord) {
  // Thread and team must name each other: team "a7" passes only in thread "team:a7".
  const isBound =
    channel === CHANNEL &&
    typeof teamId === 'string' &&
    threadId === teamThreadId(teamId) &&
    typeof expectedMembershipRevision === 'string' &&
    MEMBERSHIP_REVISION.test(expectedMembershipRevision);
  if (!isBound) throw new Error('team_reply_binding_invalid');
  // Only these three fields go on; others in the record are dropped.
  return { channel, teamId, expectedMembershipRevision };
}

export const bindToTeam = (threadId: string, team: { id: string; membershipRevision: string }) =>
  checkedTeamBinding(threadId, {
    channel: CHANNEL,
    teamId: team.id,
    expectedMembershipRevision: team.membershipRevision,
  });
