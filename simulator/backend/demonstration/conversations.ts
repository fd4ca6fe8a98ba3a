/*
 * Fills the demonstration company with a short office exchange and a team chat, both dated from
 * one day before `now`. Ion's office thread is obtained first, then takes his question and the
 * supervisor's answer 25 minutes later. The team channel is inserted under a fixed id before its
 * messages, which name it by that id. The workers must already be stored, since the lookups assert
 * that they exist.
 */
import { addMessage, threadFor } from '../rules/agent/threads';
import { addTeamMessage } from '../rules/teams';
import type { Writer } from '../store';
import { DEMONSTRATION } from './ids';

const { company: companyId, workers, team: teamId } = DEMONSTRATION;
const MINUTE = 60_000;
const DAY = 86_400_000;

const IN_THE_TEAM = [
  [workers.vasile, 'Mâine turnăm placa la etajul 3. Betonul vine la 8.'],
  [workers.andrei, 'Aduc eu vibratorul din magazie.'],
] as const;

export function seedConversations(db: Writer, now: number): void {
  const yesterday = now - DAY;
  const thread = threadFor(db, db.get('workers', workers.ion)!, { destination: 'office' });
  const text = { mediaKind: 'text', status: 'seen' } as const;
  addMessage(db, thread, {
    ...text,
    direction: 'inbound',
    authorKind: 'worker',
    intent: 'worker_reply',
    body: 'Bună ziua. Am nevoie de o adeverință de salariat.',
    createdAt: yesterday,
    officeSeenAt: yesterday + 10 * MINUTE,
  });
  addMessage(db, thread, {
    ...text,
    direction: 'outbound',
    authorKind: 'supervisor',
    intent: 'message',
    body: 'Este gata, Ion. O găsești la șeful de șantier.',
    createdAt: yesterday + 25 * MINUTE,
  });

  const memberIds = [workers.ion, workers.andrei, workers.vasile];
  db.insert('teamChannels', { companyId, title: 'Echipa de structură', memberIds, membershipChanges: 0 }, teamId);
  for (const [index, [workerId, body]] of IN_THE_TEAM.entries()) {
    // The index sets both the message id and the minute: the second message becomes
    // demonstration-1, one minute after the first.
    const message = { teamId, body, clientMessageId: `demonstration-${index}`, createdAt: yesterday + index * MINUTE };
    addTeamMessage(db, db.get('workers', workerId)!, message);
  }
}
