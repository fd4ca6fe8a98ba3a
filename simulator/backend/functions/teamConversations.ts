/*
 * Serves team chat to the members of a team: the channels with their unread counts, the messages
 * page by page, the read mark, and sending. What has been read is kept as a number of messages,
 * not as a message id, so it holds only while messagesOfTeam keeps its order and new messages come
 * at the end. Reading a channel gives out the membership revision that sending must bring back.
 */
import { paginationOptsValidator } from 'convex/server';
import { v } from 'convex/values';
import { mutation, query } from '../define';
import { isAgentEnabled, requireAgentEnabled } from '../rules/agent/access';
import { MAX_BODY } from '../rules/agent/threads';
import { requireSession } from '../rules/sessions';
import {
  addTeamMessage,
  isMember,
  membershipRevisionOf,
  messagesOfTeam,
  requireTeam,
  teamRefusal,
} from '../rules/teams';
import type { Reader } from '../store';

const OF_TEAM = { sessionToken: v.string(), teamId: v.string() };

const findReadMark = (db: Reader, teamId: string, workerId: string) =>
  db.first('teamReadMarks', (one) => one.teamId === teamId && one.workerId === workerId);

export const listChannelsForSession = query({
  args: { sessionToken: v.string(), paginationOpts: paginationOptsValidator },
  run: (context, { sessionToken, paginationOpts }) => {
    const { db, paginate } = context;
    const { worker } = requireSession(context, sessionToken);
    const teams = db.all('teamChannels', (team) => isMember(team, worker));
    // The id behind the creation time keeps the keys of two teams made in the same millisecond
    // distinct.
    const { page, ...rest } = paginate(teams, (team) => [team._creationTime, team._id], paginationOpts);
    // With 10 messages and a mark at 7, the last 3 are looked at and his own among them left out.
    // Without a mark, slice gets undefined and starts at the first message.
    const unreadOf = (teamId: string) =>
      messagesOfTeam(db, teamId)
        .slice(findReadMark(db, teamId, worker._id)?.messageCount)
        .filter(({ authorId }) => authorId !== worker._id).length;
    // Counted for the teams on this page only, since each count goes through the messages of its
    // team.
    return { ...rest, page: page.map(({ _id, title }) => ({ id: _id, title, unreadCount: unreadOf(_id) })) };
  },
});

export const listMessagesForSession = query({
  args: { ...OF_TEAM, paginationOpts: paginationOptsValidator },
  run: (context, { sessionToken, teamId, paginationOpts }) => {
    const { db, paginate } = context;
    const { worker } = requireSession(context, sessionToken);
    const team = requireTeam(db, worker, teamId);
    const { page, ...rest } = paginate(messagesOfTeam(db, teamId), (one) => [one.createdAt, one._id], paginationOpts);
    return {
      ...rest,
      page: page.map(({ _id: id, body, authorName, authorId, clientMessageId, createdAt }) => ({
        ...{ id, body, authorName, authorId, clientMessageId, createdAt },
        status: 'accepted',
      })),
      viewerId: worker._id,
      canSend: isAgentEnabled(db, worker._id),
      membershipRevision: membershipRevisionOf(team),
      title: team.title,
      memberCount: team.memberIds.length,
    };
  },
});

export const markTeamReadForSession = mutation({
  args: OF_TEAM,
  run: (context, { sessionToken, teamId }) => {
    const { db } = context;
    const { worker } = requireSession(context, sessionToken);
    requireTeam(db, worker, teamId);
    // His own messages are counted too, because unreadOf cuts the whole list at this number before
    // it filters by author.
    const messageCount = messagesOfTeam(db, teamId).length;
    const mark = findReadMark(db, teamId, worker._id);
    if (mark) db.patch('teamReadMarks', mark._id, { messageCount });
    else db.insert('teamReadMarks', { teamId, workerId: worker._id, messageCount });
  },
});

export const sendMessageForSession = mutation({
  args: { ...OF_TEAM, body: v.string(), clientMessageId: v.string(), expectedMembershipRevision: v.string() },
  run: (context, { sessionToken, teamId, body: text, clientMessageId, expectedMembershipRevision }) => {
    const { db, now } = context;
    const { worker } = requireSession(context, sessionToken);
    // Trimmed before the comparison with the stored body, so a resend that differs only in outer
    // blanks is still known.
    const body = text.trim();
    const accepted = (messageId: string) => ({ messageId, clientMessageId, teamId, status: 'accepted' });

    // First of all: a message whose answer was lost has arrived, whatever has become of the team since.
    const known = db.first(
      'teamMessages',
      (one) => one.authorId === worker._id && one.clientMessageId === clientMessageId,
    );
    if (known?.teamId === teamId && known.body === body) return accepted(known._id);
    // Same author and client id, but another text or team: accepting it would lose the new message
    // behind the old id.
    if (known) throw teamRefusal('team_message_idempotency_collision');

    const team = requireTeam(db, worker, teamId);
    requireAgentEnabled(db, worker._id);
    // The length is that of the trimmed text, and exactly MAX_BODY still passes.
    if (!body || body.length > MAX_BODY || !clientMessageId) throw teamRefusal('team_message_invalid');
    // The revision must be that of the team as it stands now, so a message written for an earlier
    // membership is not added.
    if (expectedMembershipRevision !== membershipRevisionOf(team)) throw teamRefusal('team_membership_changed');
    return accepted(addTeamMessage(db, worker, { teamId, body, clientMessageId, createdAt: now })._id);
  },
});
