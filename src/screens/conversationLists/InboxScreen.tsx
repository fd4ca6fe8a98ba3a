import { router } from 'expo-router';
import { useState } from 'react';
import { ActivityIndicator, ScrollView, View } from 'react-native';
import { useSafeAreaInsets } from 'react-native-safe-area-context';
import { AuroraIdentity, AuroraSurface } from '@/components/Aurora';
import { Button } from '@/components/Button';
import { LinkRow } from '@/components/conversations/LinkRow';
import { AlertText } from '@/components/conversations/pieces';
import { authorPrefixOf, previewOf } from '@/components/conversations/wording';
import { IconBadge, WorkerListEmpty, WorkerListHeader, WorkerSearchField } from '@/components/list';
import { openScreen } from '@/components/openScreen';
import { layout, type } from '@/components/pageStyles';
import { SignedInRoute } from '@/components/SignedInRoute';
import { CopyText } from '@/components/text';
import { useOfficeConversation } from '@/hooks/conversations/useOfficeConversation';
import { usePhoneIsOnline } from '@/hooks/usePhoneIsOnline';
import { useMobileCopy } from '@/i18n';
import { GN_ACCENTS } from '@/theme/ink';
import { messageDay } from '@/utils/messageTime';
import { matchesWorkerSearch } from '@/utils/workerSearch';
import { listLayout, OFFICE_CONVERSATION, openTeams, RefreshButton } from './pieces';

const SHORT_DAY = { day: 'numeric', month: 'short' } as const;

const openOffice = () => router.push(OFFICE_CONVERSATION);

export function InboxRoute() {
  return (
    <SignedInRoute>
      <Inbox />
    </SignedInRoute>
  );
}

function Inbox() {
  const { copy } = useMobileCopy();
  const { top, bottom } = useSafeAreaInsets();
  const isOffline = !usePhoneIsOnline();
  const [search, setSearch] = useState('');
  const office = useOfficeConversation();
  return (
    <View style={[layout.page, { paddingTop: top }]} testID="inbox-screen">
      <WorkerListHeader
        title={copy('Mesaje')}
        subtitle={copy('Conversațiile tale')}
        backLabel={copy('Acasă')}
        onBack={() => openScreen('/(tabs)')}
        action={
          <Button
            size="sm"
            icon="create-outline"
            label={copy('Mesaj nou')}
            onPress={openOffice}
            style={listLayout.action}
          />
        }
      />
      <ScrollView
        keyboardShouldPersistTaps="handled"
        contentContainerStyle={[listLayout.body, { paddingBottom: bottom + 24 }]}
      >
        <WorkerSearchField value={search} onChangeText={setSearch} placeholder={copy('Caută în conversații')} />
        {isOffline && <AlertText>Fără internet. Vezi mesajele disponibile pe acest telefon.</AlertText>}
        {office.state === 'error' && <AlertText>Nu am putut actualiza conversațiile. Încearcă din nou.</AlertText>}
        {office.isBlocked && <AlertText>Accesul la mesaje trebuie verificat. Autentifică-te din nou.</AlertText>}
        {(office.isBusy || office.state === 'loading') && <ActivityIndicator color={GN_ACCENTS.steel} />}
        {!office.isBlocked && <OfficeEntry {...office} search={search} />}
        {!office.isBlocked && office.view?.hasMore && (
          <CopyText style={type.small}>Deschide conversația pentru a încărca și mesajele mai vechi.</CopyText>
        )}
        <AuroraSurface style={listLayout.rows}>
          <LinkRow
            art={<IconBadge ion="people-outline" size={48} />}
            title={copy('Echipele mele')}
            preview={copy('Deschide conversațiile cu echipa')}
            accessibilityLabel={copy('Conversații cu echipele')}
            onPress={openTeams}
          />
        </AuroraSurface>
        <RefreshButton onPress={office.refresh} />
      </ScrollView>
    </View>
  );
}

function OfficeEntry({ view, state, search }: ReturnType<typeof useOfficeConversation> & { search: string }) {
  const { copy } = useMobileCopy();
  const messages = view?.messages ?? [];
  const last = messages.at(-1);
  const preview = last ? previewOf(last) : '';
  if (!last && !view?.hasMore) {
    if (state !== 'empty' && state !== 'offline') return null;
    return (
      <WorkerListEmpty
        icon="chatbubble-outline"
        title={copy(state === 'empty' ? 'Nicio conversație încă' : 'Mesajele nu sunt disponibile acum')}
        body={copy('Apasă Mesaj nou pentru a scrie biroului.')}
      />
    );
  }
  if (!matchesWorkerSearch(search, ['Birou', preview, ...messages.map(({ body }) => body)])) {
    if (state === 'loading') return null;
    return (
      <WorkerListEmpty icon="search-outline" title={copy('Niciun rezultat')} body={copy('Încearcă un alt nume.')} />
    );
  }
  return (
    <AuroraSurface style={listLayout.rows}>
      <LinkRow
        art={<AuroraIdentity name={copy('Birou')} size={48} />}
        title={copy('Birou')}
        aside={last && messageDay(last.createdAt, SHORT_DAY, 'ro-RO')}
        preview={(last ? authorPrefixOf(last) : '') + (preview || copy('Mesaje mai vechi disponibile'))}
        accessibilityLabel={copy('Conversația cu biroul')}
        onPress={openOffice}
      />
    </AuroraSurface>
  );
}
