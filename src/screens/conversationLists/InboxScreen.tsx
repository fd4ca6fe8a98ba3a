/*
 * Shows the worker's inbox: one entry for the office conversation, a row that leads to the teams,
 * a search field and a refresh button. The state of useOfficeConversation decides which notices
 * appear and is also handed to the office entry, so both speak of the same read. When access is
 * blocked the entry and the hint about older messages are hidden, while the teams row stays. The
 * search is kept on this screen and applies to the office entry alone.
 */
import { router } from 'expo-router';
import { useState } from 'react';
import { ActivityIndicator } from 'react-native';
import { AuroraIdentity, AuroraSurface } from '@/components/Aurora';
import { Button } from '@/components/Button';
import { LinkRow } from '@/components/conversations/LinkRow';
import { AlertText } from '@/components/conversations/pieces';
import { authorPrefixOf, previewOf } from '@/components/conversations/wording';
import { IconBadge, WorkerListEmpty, WorkerSearchField } from '@/components/list';
import { openScreen } from '@/components/openScreen';
import { Page } from '@/components/Page';
import { type } from '@/components/pageStyles';
import { SignedInRoute } from '@/components/SignedInRoute';
import { CopyText } from '@/components/text';
import { useOfficeConversation } from '@/hooks/conversations/useOfficeConversation';
import { usePhoneIsOnline } from '@/hooks/usePhoneIsOnline';
import { useMobileCopy } from '@/i18n';
import { GN_ACCENTS } from '@/theme/ink';
import { messageDay } from '@/utils/messageTime';
import { matchesWorkerSearch } from '@/utils/workerSearch';
import { listLayout, OFFICE_CONVERSATION, openTeams, RefreshButton } from './pieces';

/**
 * The const assertion keeps 'numeric' and 'short' as literal types, which date format options ask
 * for; plain strings would not fit them.
 */
const SHORT_DAY = { day: 'numeric', month: 'short' } as const;

/**
 * Pushed, so that going back from the conversation leads to the inbox again.
 */
const openOffice = () => router.push(OFFICE_CONVERSATION);

/**
 * The hooks that load the conversation sit in the child, so they run only when SignedInRoute
 * renders it.
 */
export function InboxRoute() {
  return (
    <SignedInRoute>
      <Inbox />
    </SignedInRoute>
  );
}

function Inbox() {
  const { copy } = useMobileCopy();
  const isOffline = !usePhoneIsOnline();
  const [search, setSearch] = useState('');
  const office = useOfficeConversation();
  return (
    <Page
      title={copy('Mesaje')}
      subtitle={copy('Conversațiile tale')}
      backLabel={copy('Acasă')}
      onBack={() => openScreen('/(tabs)')}
      action={<Button size="sm" icon="create-outline" label={copy('Mesaj nou')} onPress={openOffice} />}
      testID="inbox-screen"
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
    </Page>
  );
}

/**
 * Ends in one of four ways: an empty notice, a "no result" notice, the office row, or nothing
 * while another part of the page already tells the state.
 */
function OfficeEntry({ view, state, search }: ReturnType<typeof useOfficeConversation> & { search: string }) {
  const { copy } = useMobileCopy();
  const messages = view?.messages ?? [];
  // The last message supplies the row's preview, author prefix and day; with an empty list it is
  // undefined.
  const last = messages.at(-1);
  const preview = last ? previewOf(last) : '';
  // A view without messages that still has more to load is not empty: it goes on to the row, whose
  // preview then says that older messages are available.
  if (!last && !view?.hasMore) {
    // Loading and errors already have their spinner and notice on the page. Only 'empty' may claim
    // that there is no conversation; 'offline' says just that the messages are unavailable.
    if (state !== 'empty' && state !== 'offline') return null;
    return (
      <WorkerListEmpty
        icon="chatbubble-outline"
        title={copy(state === 'empty' ? 'Nicio conversație încă' : 'Mesajele nu sunt disponibile acum')}
        body={copy('Apasă Mesaj nou pentru a scrie biroului.')}
      />
    );
  }
  // Looks at the office's name, the preview and the text of every message in the view. Older
  // messages that have not been loaded are not found.
  if (!matchesWorkerSearch(search, ['Birou', preview, ...messages.map(({ body }) => body)])) {
    // While messages are still loading, "no result" would be premature.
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
