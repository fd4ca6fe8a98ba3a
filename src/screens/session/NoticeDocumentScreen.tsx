/*
 * Shows a worker the attendance notice he has confirmed, with the confirmation line, his drawn
 * signature once it is fetched, and buttons to share the text or change his choice. The content
 * sits inside an error boundary and a session boundary, and turns what the notice hook returns
 * into one body: spinner, error card, confirmed notice or a note that nothing is confirmed yet.
 * The confirmed branch passes name and acknowledgement down as props. One session check is shared
 * there by the signature download, the share button and the way to the consent page.
 */
import { router } from 'expo-router';
import { type ReactNode, useEffect, useState } from 'react';
import { ActivityIndicator, StyleSheet, View } from 'react-native';
import { http } from '#platform/http';
import { share } from '#platform/share';
import { Button } from '@/components/Button';
import { ErrorBoundary } from '@/components/ErrorBoundary';
import { SavedSignature } from '@/components/FingerSignaturePad';
import { Heading } from '@/components/Heading';
import { Page } from '@/components/Page';
import { layout, type } from '@/components/pageStyles';
import { FontScaleText } from '@/components/text';
import { WorkerHistorySessionBoundary } from '@/components/WorkerHistorySessionBoundary';
import { useWorkerPrivateSessionCurrent } from '@/hooks/useWorkerSession';
import { useMobileCopy } from '@/i18n';
import { type WorkerNoticeAnswer, workerNoticePlainText } from '@/services/workerSession/workerNoticeClient';
import { GN_ACCENTS } from '@/theme/ink';
import { confirmationLine } from './noticeTexts';
import { useWorkerNotice } from './useWorkerNotice';
import { WorkerNoticeSections } from './WorkerNoticeSections';

export function NoticeDocumentScreen() {
  return (
    <ErrorBoundary>
      <WorkerHistorySessionBoundary
        title="Documentele mele"
        message="Intră în cont pentru a vedea documentele tale. Confirmările salvate pe telefon rămân păstrate."
      >
        <NoticeDocumentContent />
      </WorkerHistorySessionBoundary>
    </ErrorBoundary>
  );
}

/** The worker's own copy of the notice that he has confirmed. */
function NoticeDocumentContent() {
  const { copy } = useMobileCopy();
  const { answer, errorText, load } = useWorkerNotice('Documentul nu s-a putut deschide.');

  // The spinner is the starting value and stays while there is neither error text nor an answer.
  // The error is tested first, so if both are set the retry card wins over the document.
  let content: ReactNode = <ActivityIndicator color={GN_ACCENTS.lime} size="large" style={styles.busy} />;
  if (errorText) {
    content = (
      <View style={[layout.card, styles.card]}>
        <FontScaleText accessibilityLiveRegion="polite" style={type.body}>
          {copy(errorText)}
        </FontScaleText>
        <Button label={copy('Încearcă din nou')} onPress={load} />
      </View>
    );
  } else if (answer?.acknowledged) {
    // Testing `acknowledged` here also narrows the type, which the non-null prop below relies on.
    // An answer without it falls through to the next branch.
    content = <AcknowledgedNotice workerName={answer.workerName} acknowledged={answer.acknowledged} />;
  } else if (answer) {
    content = (
      <View style={layout.card}>
        <FontScaleText style={type.body}>{copy('Încă nu ai confirmat o informare despre pontaj.')}</FontScaleText>
      </View>
    );
  }
  return <Page title={copy('Documentele mele')}>{content}</Page>;
}

interface AcknowledgedNoticeProps {
  workerName: string;
  acknowledged: NonNullable<WorkerNoticeAnswer['acknowledged']>;
}

function AcknowledgedNotice({ workerName, acknowledged }: AcknowledgedNoticeProps) {
  const { copy } = useMobileCopy();
  const isCurrent = useWorkerPrivateSessionCurrent();
  const signature = useSignature(acknowledged.signatureUrl, isCurrent);
  const { notice } = acknowledged;
  // Built once and used both on the card and in the shared text, so the two cannot differ.
  const line = confirmationLine(workerName, acknowledged);

  const shareNotice = () => {
    // Asked at the moment of the press, because the session may have changed since this was
    // rendered.
    if (!isCurrent()) return;
    share.shareText({ title: notice.title, message: workerNoticePlainText(notice, line) }).catch(() => undefined);
  };
  return (
    <>
      <View style={[layout.card, styles.card]}>
        <Heading text={copy('Informarea despre pontaj')} />
        <FontScaleText style={type.body}>{line}</FontScaleText>
        {signature && <SavedSignature svg={signature} />}
        <Button
          icon="share-social-outline"
          label={copy('Trimite sau păstrează')}
          onPress={shareNotice}
          testID="notice-document-share"
        />
        <Button
          variant="secondary"
          label={copy('Schimbă alegerea')}
          onPress={() => isCurrent() && router.push('/tracking-consent')}
        />
      </View>
      <WorkerNoticeSections document={notice} />
      <FontScaleText style={type.small}>{`SHA-256: ${notice.textSha256}`}</FontScaleText>
    </>
  );
}

/** The drawing itself, once it has been fetched; the document is complete without it. */
function useSignature(url: string | null, isCurrent: () => boolean): string | null {
  const [signature, setSignature] = useState<string | null>(null);
  useEffect(() => {
    // Drops the earlier drawing before anything else, so a new url, a missing one or a failed
    // fetch does not leave an old signature beside another acknowledgement.
    setSignature(null);
    if (!url || !isCurrent()) return;
    const abort = new AbortController();
    http
      .request({ method: 'GET', url, signal: abort.signal })
      .then(({ ok, text }) => {
        // Abort and session are checked again because time has passed since the request began. A
        // refused or empty response leaves the signature null, and the card is then shown without
        // it.
        if (ok && text && !abort.signal.aborted && isCurrent()) setSignature(text);
      })
      .catch(() => undefined);
    // Runs on unmount and before the next fetch. `isCurrent` is a dependency, so a caller that
    // passed a new function on each render would restart the download each time.
    return () => abort.abort();
  }, [url, isCurrent]);
  return signature;
}

const styles = StyleSheet.create({
  busy: { marginTop: 48 },
  card: { gap: 14 },
});
