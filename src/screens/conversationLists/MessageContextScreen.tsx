/*
 * Lets the worker pick the job or workplace that a message to the office is about. useDestinations
 * supplies the rows and the flags for the notices, the search narrows the rows by title, and a
 * pressed row goes through choose(), which opens the office conversation with the subject in its
 * route parameters. Going back opens the same conversation without one. Both replace this screen,
 * so it does not stay in the history behind the conversation.
 */
import { router } from 'expo-router';
import { useState } from 'react';
import { ActivityIndicator, View } from 'react-native';
import { AuroraSurface } from '@/components/Aurora';
import { Button } from '@/components/Button';
import { AlertText } from '@/components/conversations/pieces';
import { fieldLayout } from '@/components/fieldWork/pieces';
import { ListRow, WorkerListEmpty, WorkerSearchField } from '@/components/list';
import { Page } from '@/components/Page';
import { type } from '@/components/pageStyles';
import { SignedInRoute } from '@/components/SignedInRoute';
import { CopyText } from '@/components/text';
import { useMobileCopy } from '@/i18n';
import { FIELD_SUBJECT_SECTIONS } from '@/services/fieldWork/fieldSubjects';
import { GN_ACCENTS } from '@/theme/ink';
import { matchesWorkerSearch } from '@/utils/workerSearch';
import { listLayout, OFFICE_CONVERSATION, openTeams, RefreshButton } from './pieces';
import { type DestinationRow, useDestinations } from './useDestinations';

/**
 * Turns a row into route parameters. A missing projectId adds no key at all: a row titled "Bloc A"
 * without a project yields only contextTitle, subjectType and subjectId.
 */
function choose({ title: contextTitle, subject: { subjectType, subjectId, projectId } }: DestinationRow): void {
  const linked = { contextTitle, subjectType, subjectId, ...(projectId && { projectId }) };
  // The subject's values are spread last, so they win over a parameter of the same name in
  // OFFICE_CONVERSATION.
  router.replace({ ...OFFICE_CONVERSATION, params: { ...OFFICE_CONVERSATION.params, ...linked } });
}

/**
 * The list is loaded by the child, so nothing is read until SignedInRoute renders it.
 */
export function MessageContextRoute() {
  return (
    <SignedInRoute>
      <ConversationDirectory />
    </SignedInRoute>
  );
}

/**
 * The notices are independent of each other and of the rows: an offline phone can show its alert,
 * a failed refresh and the rows it holds all at once. The empty notice waits until loading has
 * ended, so the spinner never stands beside a claim that nothing is there.
 */
function ConversationDirectory() {
  const { copy } = useMobileCopy();
  // Also picks the wording of an empty list: with any text in the field it says "no result", even
  // when there were no rows to search.
  const [search, setSearch] = useState('');
  const { rows, isOffline, isLoading, notice, lacksAssignments, isPartial, refresh } = useDestinations();
  // Worked out anew at each render, so a refresh that brings new rows is filtered by the text
  // already typed. Only the title counts, not the kind of subject.
  const found = rows.filter(({ title }) => matchesWorkerSearch(search, [title]));
  return (
    <Page
      title={copy('Leagă de un subiect')}
      subtitle={copy('Alege la ce se referă mesajul tău către birou.')}
      onBack={() => router.replace(OFFICE_CONVERSATION)}
    >
      <WorkerSearchField
        value={search}
        onChangeText={setSearch}
        placeholder={copy('Caută locul de muncă sau lucrarea')}
      />
      {isOffline && <AlertText>Fără internet. Sunt afișate conversațiile disponibile pe acest telefon.</AlertText>}
      {notice && <AlertText>{notice}</AlertText>}
      {lacksAssignments && (
        <AlertText>Repartizările nu sunt disponibile. Conectează-te la internet pentru a le verifica.</AlertText>
      )}
      <View style={fieldLayout.pair}>
        <RefreshButton onPress={refresh} isHalf />
        <Button
          variant="outline"
          icon="people-outline"
          label={copy('Echipe')}
          accessibilityLabel={copy('Conversații cu echipele')}
          onPress={openTeams}
          isHalf
        />
      </View>
      {isLoading && <ActivityIndicator color={GN_ACCENTS.steel} />}
      {found.length > 0 && <Destinations rows={found} />}
      {found.length === 0 && !isLoading && (
        <WorkerListEmpty
          icon="chatbubbles-outline"
          title={copy(search ? 'Niciun rezultat' : 'Nicio conversație disponibilă aici')}
          body={copy(
            search
              ? 'Încearcă un alt nume.'
              : 'Actualizează lista cu internetul pornit. Mesajele trimise rămân în conversația locului de muncă sau a lucrării.',
          )}
        />
      )}
      {isPartial && (
        <CopyText style={type.small}>
          Lista este parțială. Poți deschide conversația și din detaliile locului de muncă sau ale lucrării.
        </CopyText>
      )}
    </Page>
  );
}

/**
 * Expects at least one row, since its header is shown regardless; the caller leaves it out when
 * nothing was found. The key joins type and id, so that two subjects of different types may share
 * an id. A type that has no section in FIELD_SUBJECT_SECTIONS gets the chat bubble icon.
 */
function Destinations({ rows }: { rows: DestinationRow[] }) {
  const { copy } = useMobileCopy();
  return (
    <>
      <CopyText accessibilityRole="header" style={type.kicker}>
        Locuri de muncă și lucrări
      </CopyText>
      <AuroraSurface style={listLayout.rows}>
        {rows.map((row, index) => (
          <ListRow
            dark
            key={`${row.subject.subjectType}:${row.subject.subjectId}`}
            ion={
              FIELD_SUBJECT_SECTIONS.find((one) => one.type === row.subject.subjectType)?.icon ?? 'chatbubble-outline'
            }
            title={row.title}
            accessibilityLabel={copy('Deschide conversația: {{title}}', { title: row.title })}
            isLast={index === rows.length - 1}
            onPress={() => choose(row)}
          />
        ))}
      </AuroraSurface>
    </>
  );
}
