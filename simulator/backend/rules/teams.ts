import { refusal } from '../define';
import type { Document, Reader, Writer } from '../store';
import { fingerprintOf } from './fingerprint';

declare module '../schema' {
  interface Tables {
    teamChannels: {
      companyId: string;
      title: string;
      memberIds: string[];
      /** Counts the changes of its members: one who left and came back has changed it twice. */
      membershipChanges: number;
    };
    teamMessages: {
      teamId: string;
      authorId: string;
      authorName: string;
      body: string;
      clientMessageId: string;
      createdAt: number;
    };
    /** How many of the team's messages there were when the worker last looked. */
    teamReadMarks: { teamId: string; workerId: string; messageCount: number };
  }
}

type Team = Document<'teamChannels'>;
type Worker = Document<'workers'>;

export const isMember = (team: Team, worker: Worker) =>
  team.companyId === worker.companyId && team.memberIds.includes(worker._id);

// The phone finds the code of a team's refusal in its message.
export const teamRefusal = (code: string) => refusal(code, code);

export function requireTeam(db: Reader, worker: Worker, teamId: string): Team {
  const team = db.get('teamChannels', teamId);
  if (!team || !isMember(team, worker)) throw teamRefusal('team_conversation_forbidden');
  return team;
}

export const membershipRevisionOf = ({ _id, membershipChanges }: Team) => fingerprintOf([_id, membershipChanges]);

export const messagesOfTeam = (db: Reader, teamId: string) => db.all('teamMessages', (one) => one.teamId === teamId);

export function addTeamMessage(
  db: Writer,
  author: Worker,
  message: { teamId: string; body: string; clientMessageId: string; createdAt: number },
) {
  return db.insert('teamMessages', { ...message, authorId: author._id, authorName: author.name });
}
