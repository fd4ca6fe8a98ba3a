import { useState } from 'react';
import { dayOf, timeOf } from '../format';
import { backend } from '../links';
import { Card, Lines, Select, Switch, TextEntry } from '../pieces';
import type { CardProps } from '../readings';
import { useReading } from '../useReading';

export function TeamsCard({ workerId, act }: CardProps) {
  const [chosenTeamId, chooseTeam] = useState<string | null>(null);
  const [chosenAuthorId, chooseAuthor] = useState<string | null>(null);
  const { value: teams } = useReading(() => backend.listTeams());
  const team = teams?.find(({ _id }) => _id === chosenTeamId) ?? teams?.[0];
  if (!teams || !team) return null;

  const teamId = team._id;
  const colleagues = team.people.filter((person) => person.isMember && person.workerId !== workerId);
  const author = colleagues.find((person) => person.workerId === chosenAuthorId) ?? colleagues[0];
  const lines = team.messages.toReversed().map(({ _id, body, authorName, createdAt }) => ({
    key: _id,
    title: body,
    detail: `${dayOf(createdAt)} ${timeOf(createdAt)}`,
    state: authorName,
    isGood: true,
  }));

  return (
    <Card title="Teams">
      <Select<string>
        label="Team"
        value={teamId}
        options={Object.fromEntries(teams.map(({ _id, title }) => [_id, title]))}
        onChoose={chooseTeam}
      />
      {team.people.map((person) => (
        <Switch
          key={person.workerId}
          label={`${person.name} is a member`}
          isOn={person.isMember}
          onChange={(isMember) => act(() => backend.setTeamMember({ teamId, workerId: person.workerId, isMember }))}
        />
      ))}
      {author && (
        <>
          <Select<string>
            label="Write as"
            value={author.workerId}
            options={Object.fromEntries(colleagues.map((person) => [person.workerId, person.name]))}
            onChoose={chooseAuthor}
          />
          <TextEntry
            label="Message to the team"
            initial="A venit betonul."
            onSend={(body) => act(() => backend.writeToTeam({ teamId, workerId: author.workerId, body }))}
          />
        </>
      )}
      <Lines title="Messages" lines={lines} none="Nobody has written yet." />
    </Card>
  );
}
