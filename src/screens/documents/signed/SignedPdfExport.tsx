/*
 * Saves a signed copy as a PDF and, once it is saved, turns the same button into one that opens
 * it. The hook holds the saved address and the last error, and the component derives its icon,
 * label and notices from them. The address lives only in this component's state, so after
 * unmounting the button offers saving again.
 */
import { useState } from 'react';
import { Button } from '@/components/Button';
import { IconLine, MessageBanner } from '@/components/fieldWork/pieces';
import { useOneAtATime } from '@/hooks/useOneAtATime';
import { useWorkerPrivateSessionCurrent } from '@/hooks/useWorkerSession';
import { useMobileCopy } from '@/i18n';
import {
  openSavedSignedPdf,
  saveWorkerSignedDocumentPdf,
  type WorkerSignedDocumentCopy,
} from '@/services/mobileAgent/bridge';
import { documentPdfErrorMessage } from '../failureWording';

const NO_VIEWER = 'PDF-ul este salvat. Deschide-l din folderul ales cu o aplicație pentru PDF.';

function useSignedPdfExport(document: WorkerSignedDocumentCopy) {
  const { language } = useMobileCopy();
  const isCurrent = useWorkerPrivateSessionCurrent();
  const [savedUri, setSavedUri] = useState<string | null>(null);
  const [error, setError] = useState<string | null>(null);
  const { isBusy, run } = useOneAtATime();

  async function saveOrOpen(): Promise<void> {
    // The session is asked again after each wait, so a result or failure that arrives after it has
    // ended changes nothing on the screen.
    if (!isCurrent()) return;
    setError(null);
    try {
      // The await is needed: a bare return of the promise would let its rejection pass by the
      // catch below.
      if (savedUri) return await openSavedSignedPdf(savedUri);
      const result = await saveWorkerSignedDocumentPdf({ ...document, locale: language, isCurrent });
      // Any status but 'saved' leaves the button as it was, without an error.
      if (result.status === 'saved' && isCurrent()) setSavedUri(result.uri);
    } catch (failure) {
      // With savedUri set, the attempt was to open the file, so the message says that it is saved
      // and where to look.
      if (isCurrent()) setError(savedUri ? NO_VIEWER : documentPdfErrorMessage(failure));
    }
  }
  return { isSaved: savedUri !== null, error, isBusy, run: () => run(saveOrOpen) };
}

/** Saves the signed copy where the worker chooses, and from then on opens it. */
export function SignedPdfExport({ document }: { document: WorkerSignedDocumentCopy }) {
  const { copy } = useMobileCopy();
  const { isSaved, error, isBusy, run } = useSignedPdfExport(document);
  const idleLabel = isSaved ? copy('Deschide PDF-ul') : copy('Salvează copia PDF');
  return (
    <>
      <Button
        icon={isSaved ? 'document-outline' : 'download-outline'}
        isBusy={isBusy}
        label={isBusy ? copy('Pregătim copia…') : idleLabel}
        onPress={run}
      />
      {isSaved && (
        <IconLine
          accessibilityLiveRegion="polite"
          icon="checkmark-circle-outline"
          text={copy('PDF salvat în folderul ales.')}
        />
      )}
      {!!error && <MessageBanner message={{ kind: 'error', text: error }} />}
    </>
  );
}
