/*
 * Shows the worker's teams, or the messages of one team with a composer, to a signed-in worker.
 * The outer component checks the session and reads the team from the route; the inner one takes
 * its state from useTeamChat and shares it with the list and the composer. Opening a team and
 * going back are changes of that state, not of the route.
 */
import { useLocalSearchParams } from 'expo-router';
import { View } from 'react-native';
import { useSafeAreaInsets } from 'react-native-safe-area-context';
import { AuroraRule } from '@/components/Aurora';
import { Button } from '@/components/Button';
import { AlertText, chatLayout, MessageInput } from '@/components/conversations/pieces';
import { PageFrame } from '@/components/Page';
import { layout, type } from '@/components/pageStyles';
import { CopyText } from '@/components/text';
import { useWorkerSession } from '@/hooks/useWorkerSession';
import { useMobileCopy } from '@/i18n';
import { oneParam } from '../routeParams';
import { TeamList } from './TeamList';
import { useTeamChat } from './useTeamChat';

export function TeamConversationScreen() {
  const { key } = useWorkerSession();
  const teamId = oneParam(useLocalSearchParams().teamId);
  if (!key) {
    return (
      <View style={[layout.page, layout.centre, chatLayout.messages]}>
        <CopyText style={[type.muted, type.centred]}>Autentifică-te pentru a deschide conversațiile.</CopyText>
      </View>
    );
  }
  // Another session key mounts a fresh chat, so drafts, the open team and a pending message do not
  // carry over.
  return <TeamChat key={key} teamId={teamId} />;
}

/**
 * The teamId only seeds the state at mounting; after that openTeam decides which team is shown.
 */
function TeamChat({ teamId }: { teamId: string | undefined }) {
  const { copy } = useMobileCopy();
  const { bottom } = useSafeAreaInsets();
  const chat = useTeamChat(teamId);
  const { team, teamPage } = chat;
  // A team opened from the route starts with an empty title, so the heading takes the title from
  // the server's page, and a general word until that has come. onBack is given only with an open
  // team, where it leads to the list.
  return (
    <PageFrame
      title={team ? team.title || teamPage?.title || copy('Echipa') : copy('Echipele mele')}
      detail={
        teamPage
          ? copy('{{count}} membri · grup comun', { count: teamPage.memberCount })
          : copy('Conversații cu oamenii din echipă')
      }
      isSending={chat.isSending}
      onBack={team ? () => chat.openTeam(null) : undefined}
      testID="team-screen"
    >
      <AuroraRule />
      {!chat.isConnected && (
        <View style={chatLayout.composer}>
          <AlertText>Fără internet. Mesajele compuse într-un grup deja deschis se păstrează pe telefon.</AlertText>
        </View>
      )}
      <TeamList key={chat.team?.id} {...chat} />
      <View style={[chatLayout.composer, { paddingBottom: bottom + 8 }]}>
        {chat.error && (
          <>
            <AlertText isError>{chat.error}</AlertText>
            <Button variant="outline" label={copy('Reîncearcă')} onPress={chat.reload} />
          </>
        )}
        {chat.team && (
          <View style={chatLayout.composerRow}>
            <MessageInput
              accessibilityLabel={copy('Mesaj pentru echipă')}
              placeholder={copy('Mesaj pentru toată echipa')}
              isDisabled={!chat.canType}
              value={chat.draft}
              onChangeText={chat.setDraft}
            />
            <Button
              icon="arrow-up"
              isBusy={chat.isSending}
              accessibilityLabel={copy('Trimite mesajul echipei')}
              isDisabled={!chat.canSend}
              onPress={() => void chat.send()}
            />
          </View>
        )}
      </View>
    </PageFrame>
  );
}
