import { FlatList, Pressable, StyleSheet, View } from 'react-native';
import { Button } from '@/components/Button';
import { Icon } from '@/components/Icon';
import { WorkerListEmpty } from '@/components/list/WorkerList';
import { layout, type } from '@/components/pageStyles';
import { TextLink } from '@/components/TextLink';
import { FontScaleText } from '@/components/text';
import { useBackKeyWhile } from '@/hooks/useBackKeyWhile';
import { useMobileCopy } from '@/i18n';
import { GN_ACCENTS, INK_SURFACES } from '@/theme/ink';
import { formatMoment } from '../documentRules';
import { documentLoadErrorMessage } from '../failureWording';
import { Column, Failure, Progress, useColumnStyle } from '../pieces';
import { SignedCopy } from './SignedCopy';
import { type SignedDocumentsState, useSignedDocuments } from './useSignedDocuments';

export function SignedDocuments() {
  const { copy } = useMobileCopy();
  const signed = useSignedDocuments();
  const { openId, copy: opened } = signed;
  useBackKeyWhile(openId !== null, () => signed.open(null));
  const { answer, error } = opened;
  if (!openId) return <SignedList signed={signed} />;
  return (
    <Column>
      <TextLink
        iconBefore="chevron-back"
        label={copy('Înapoi la documentele semnate')}
        onPress={() => signed.open(null)}
      />
      {opened.state === 'loading' && <Progress />}
      {error !== undefined && <Failure text={documentLoadErrorMessage(error)} onRetry={opened.refresh} />}
      {answer && <SignedCopy key={answer.document.receiptId} {...answer} />}
    </Column>
  );
}

function SignedList({ signed }: { signed: SignedDocumentsState }) {
  const { copy, locale } = useMobileCopy();
  const { page, state, isBusy, isOffline, offlineTitle } = signed;
  return (
    <FlatList
      contentContainerStyle={useColumnStyle()}
      data={page}
      keyExtractor={({ signIntentId }) => signIntentId}
      ListHeaderComponent={page.length > 0 ? <Introduction isOffline={isOffline} /> : null}
      renderItem={({ item: { signIntentId, signedAt } }) => (
        <Pressable
          accessibilityRole="button"
          disabled={isBusy}
          onPress={() => signed.open(signIntentId)}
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
