/*
 * Sets the conditions for saving and viewing PDFs on the phone, and lists the files that were
 * saved. The switches cover the PDF module, the folder picker and the viewer. Opening a file from
 * the list shows it in the browser and does not go through the simulated viewer.
 */
import { phone } from '../links';
import { Card, Lines, Switch } from '../pieces';
import type { CardProps } from '../readings';
import { useReading } from '../useReading';

/**
 * Fetches the bytes only when a file is opened; the list itself carries just names, sizes and
 * whether the file was viewed.
 */
async function open(name: string): Promise<void> {
  const bytes = new Uint8Array(await phone.savedFiles.bytesOf(name));
  // The type tells the browser to treat the bytes as a PDF, which a blob without a type would not
  // do.
  window.open(URL.createObjectURL(new Blob([bytes], { type: 'application/pdf' })));
}

export function PdfCard({ act }: CardProps) {
  // Three readings are joined into one, so the card appears only when all have arrived and never
  // shows half of the switches. If one fails, the whole reading fails.
  const { value } = useReading(() =>
    Promise.all([phone.savedFiles.list(), phone.savedFiles.settings(), phone.documentPdf.isInstalled()]),
  );
  if (!value) return null;
  // The order must match that of the calls in Promise.all above.
  const [saved, { closesPicker, hasViewer }, hasModule] = value;
  return (
    <Card title="PDFs">
      <Switch
        label="The build has the PDF module"
        isOn={hasModule}
        onChange={(isOn) => act(() => phone.documentPdf.setInstalled(isOn))}
      />
      <Switch
        label="The worker closes the folder picker"
        isOn={closesPicker}
        onChange={(isOn) => act(() => phone.savedFiles.set({ closesPicker: isOn }))}
      />
      <Switch
        label="A PDF viewer is installed"
        isOn={hasViewer}
        onChange={(isOn) => act(() => phone.savedFiles.set({ hasViewer: isOn }))}
      />
      <Lines
        title="Saved in Downloads"
        none="Nothing was saved."
        lines={saved.toReversed().map(({ name, byteLength, wasViewed }) => ({
          key: name,
          title: name,
          state: wasViewed ? 'opened in the viewer' : 'saved',
          isGood: true,
          detail: `${byteLength.toLocaleString('en')} bytes`,
          buttons: (
            <button type="button" onClick={() => act(() => open(name))}>
              Open
            </button>
          ),
        }))}
      />
    </Card>
  );
}
