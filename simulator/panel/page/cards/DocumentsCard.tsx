/*
 * Sends documents to a worker for signing and follows them until they are signed, withdrawn or
 * expired. The backend can supply a form or a PDF itself, or the user can pick a PDF, which is
 * encoded in the browser before upload. While a document is pending its text can be changed or it
 * can be withdrawn; once signed, it shows the signature with its time and location state.
 */
import { dayOf, timeOf } from '../format';
import { backend } from '../links';
import { Card, Lines } from '../pieces';
import type { CardProps } from '../readings';
import { useReading } from '../useReading';

/**
 * Wraps the event-based `FileReader` in a promise. The result is a data URL such as
 * 'data:application/pdf;base64,AAEC', and the part after the comma, 'AAEC', is the content. Base64
 * contains no comma, so splitting there cannot cut the content short. A file that cannot be read
 * rejects with the reader's error.
 */
function base64Of(file: File): Promise<string> {
  return new Promise((done, fail) => {
    const reader = new FileReader();
    reader.onload = () => done(String(reader.result).split(',')[1] ?? '');
    reader.onerror = () => fail(reader.error);
    reader.readAsDataURL(file);
  });
}

/** As an image, so that nothing in what a phone sent can run. */
const Signature = ({ svg }: { svg: string }) => (
  <img
    alt="Signature"
    src={`data:image/svg+xml,${encodeURIComponent(svg)}`}
    style={{ display: 'block', width: 200, height: 65, background: 'white', borderRadius: 6 }}
  />
);

export function DocumentsCard({ workerId, act }: CardProps) {
  const { value: documents } = useReading(() => backend.listDocumentsToSign({ workerId }));
  if (!documents) return null;
  // Takes the work as a function, so nothing is sent until the click hands it to `act`.
  const button = (label: string, run: () => Promise<unknown>) => (
    <button type="button" onClick={() => act(run)}>
      {label}
    </button>
  );

  // Reverses a copy, leaving the reading's own array as it was.
  const lines = documents.toReversed().map((one) => {
    const { _id: signIntentId, formNumber, preview, pdf, status, hasExpired, expiresAt, signature } = one;
    const kind = pdf ? `PDF of ${pdf.pageCount} pages` : 'Form';
    // Computed while rendering, so the time in the text is that of the last render and not of the
    // click.
    const notes = `Text modificat de birou la ${new Date().toLocaleTimeString('ro-RO')}.`;
    // Expiry is a flag apart from `status` and takes precedence in the displayed state. The
    // buttons look at `status` alone.
    return {
      key: signIntentId,
      title: `${formNumber} ${preview.name}`,
      state: hasExpired ? 'expired' : status,
      isGood: status === 'signed',
      detail: signature ? (
        <>
          {kind}, signed {dayOf(signature.signedAt)} {timeOf(signature.signedAt)}, position{' '}
          {signature.evidence.locationState}
          <Signature svg={signature.signatureData} />
        </>
      ) : (
        `${kind}, until ${dayOf(expiresAt)}`
      ),
      buttons: status === 'pending' && (
        <>
          {button('Change its text', () => backend.changeDocumentToSign({ signIntentId, notes }))}
          {button('Withdraw', () => backend.withdrawDocumentToSign({ signIntentId }))}
        </>
      ),
    };
  });

  return (
    <Card title="Documents to sign">
      <div className="buttons">
        {button('Send a form', () => backend.sendDocumentToSign({ workerId, kind: 'form' }))}
        {button('Send a PDF', () => backend.sendDocumentToSign({ workerId, kind: 'pdf' }))}
      </div>
      <label className="row">
        <span>A PDF of your own</span>
        <input
          type="file"
          accept="application/pdf"
          onChange={({ target }) => {
            // The file must be taken before the input is cleared, since clearing also empties its
            // file list. Clearing is needed because the browser fires no change event when the
            // same file is picked twice in a row.
            const file = target.files?.[0];
            target.value = '';
            if (!file) return;
            // The encoding runs inside the function given to `act`, so a failed read rejects the
            // same promise as a failed upload.
            act(async () => backend.uploadPdfToSign({ workerId, fileName: file.name, base64: await base64Of(file) }));
          }}
        />
      </label>
      <Lines title="Sent" lines={lines} none="No document was sent." />
    </Card>
  );
}
