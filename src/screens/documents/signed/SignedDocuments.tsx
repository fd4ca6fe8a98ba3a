/*
 * Switches between the list of signed documents and one opened copy, depending on the openId that
 * the parent holds. Pressing a row passes its id up through onOpen and the back link passes null;
 * the parent's new openId then decides what is drawn. One call of useSignedDocuments feeds both
 * views, with the list's fields at the top level and the opened document under copy. The small
 * components below word the list's start, its empty state and its end for being online or offline.
 */
import { FlatList, StyleSheet, View } from 'react-native';
import { Button } from '@/components/Button';
import { Icon } from '@/components/Icon';
import { WorkerListEmpty } from '@/components/list/WorkerList';
import { Pressable } from '@/components/Pressable';
import { layout, type } from '@/components/pageStyles';
import { TextLink } from '@/components/TextLink';
import { FontScaleText } from '@/components/text';
import { useMobileCopy } from '@/i18n';
import { GN_ACCENTS, INK_SURFACES } from '@/theme/ink';
import { formatMoment } from '../documentRules';
import { documentLoadErrorMessage } from '../failureWording';
import { Column, Failure, Progress, useColumnStyle } from '../pieces';
import { SignedCopy } from './SignedCopy';
import { type SignedDocumentsState, useSignedDocuments } from './useSignedDocuments';

interface SignedDocumentsProps {
  openId: string | null;
  onOpen(signIntentId: string | null): void;
}

export function SignedDocuments({ openId, onOpen }: SignedDocumentsProps) {
  const { copy } = useMobileCopy();
  // Called before the branch on openId, since a hook may not be skipped. It also keeps the list's
  // state in this component while a copy is open, so the pages already added needn't be gathered
  // again on the way back.
  const signed = useSignedDocuments(openId);
  const { copy: opened } = signed;
  const { answer, error } = opened;
  if (!openId) return <SignedList signed={signed} onOpen={onOpen} />;
  // Spinner, failure and copy each have their own condition and don't exclude one another. The
  // receipt number as key mounts SignedCopy anew for another document, so a saved PDF's address or
  // a page position can't carry over from the one before.
  return (
    <Column>
      <TextLink iconBefore="chevron-back" label={copy('Înapoi la documentele semnate')} onPress={() => onOpen(null)} />
      {opened.state === 'loading' && <Progress />}
      {error !== undefined && <Failure text={documentLoadErrorMessage(error)} onRetry={opened.refresh} />}
      {answer && <SignedCopy key={answer.document.receiptId} {...answer} />}
    </Column>
  );
}

function SignedList({ signed, onOpen }: Pick<SignedDocumentsProps, 'onOpen'> & { signed: SignedDocumentsState }) {
  const { copy, locale } = useMobileCopy();
  const { page, state, isBusy, isOffline, offlineTitle } = signed;
  // offlineTitle is a single title for the whole list, which suffices because an offline page
  // holds at most one document; without it a row shows the general label. NoneSigned appears only
  // in the state 'empty', so an empty page in another state isn't presented as having no
  // documents.
  return (
    <FlatList
      contentContainerStyle={useColumnStyle()}
      data={page}
      keyExtractor={({ signIntentId }) => signIntentId}
      ListHeaderComponent={<Introduction isOffline={isOffline} />}
      renderItem={({ item: { signIntentId, signedAt } }) => (
        <Pressable
          accessibilityRole="button"
          disabled={isBusy}
          onPress={() => onOpen(signIntentId)}
          style={({ pressed }) => [layout.card, layout.row, pressed && layout.pressed]}
        >
          <View style={layout.grow}>
            <FontScaleText style={type.strong}>{offlineTitle ?? copy('Document semnat')}</FontScaleText>
            <FontScaleText style={type.small}>
              {signedAt === null ? copy('Data nu este disponibilă') : formatMoment(signedAt, locale)}
            </FontScaleText>
            <FontScaleText style={[type.small, styles.open]}>{copy('Deschide copia')}</FontScaleText>
          </View>
          <Icon name="chevron-forward" size={20} color={INK_SURFACES.textMuted} />
        </Pressable>
      )}
      ListEmptyComponent={state === 'empty' ? <NoneSigned isOffline={isOffline} /> : null}
      ListFooterComponent={<ListEnd signed={signed} />}
      ListFooterComponentStyle={styles.end}
    />
  );
}

function Introduction({ isOffline }: { isOffline: boolean }) {
  const { copy } = useMobileCopy();
  const text = isOffline
    ? 'Ultimul PDF semnat salvat pe acest telefon. Pentru istoricul complet, reconectează internetul.'
    : 'Confirmările tale, păstrate pe server. Alege una pentru a citi documentul.';
  return <FontScaleText style={type.muted}>{copy(text)}</FontScaleText>;
}

function NoneSigned({ isOffline }: { isOffline: boolean }) {
  const { copy } = useMobileCopy();
  return isOffline ? (
    <WorkerListEmpty
      icon="cloud-offline-outline"
      title={copy('Nu ai un PDF semnat salvat pe acest telefon.')}
      body={copy('Deschide un PDF din Semnate cu internet pentru a păstra o copie aici.')}
    />
  ) : (
    <WorkerListEmpty
      icon="document-text-outline"
      title={copy('Încă nu ai documente semnate')}
      body={copy('După confirmarea serverului, documentele tale vor apărea aici.')}
    />
  );
}

function ListEnd({ signed }: { signed: SignedDocumentsState }) {
  const { copy } = useMobileCopy();
  // The order of these checks matters. A list that is busy shows no button, and an error comes
  // before the ways to go on. Offline has to be asked before isDone, because an offline page is
  // marked done and would otherwise end without the button that refreshes it.
  const { isBusy, error, isOffline, isDone } = signed;
  if (isBusy) return <Progress />;
  if (error !== undefined) return <Failure text={documentLoadErrorMessage(error)} onRetry={signed.retry} />;
  if (isOffline) return <Button variant="secondary" label={copy('Actualizează')} onPress={signed.refresh} />;
  return isDone ? null : <Button variant="secondary" label={copy('Mai multe documente')} onPress={signed.loadMore} />;
}

const styles = StyleSheet.create({
  open: { marginTop: 4, color: GN_ACCENTS.steel },
  end: { gap: 16 },
});
