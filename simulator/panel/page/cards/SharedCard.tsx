import { phone } from '../links';
import { Card, Lines, Switch } from '../pieces';
import type { CardProps } from '../readings';
import { useReading } from '../useReading';

async function save(number: number, fileName: string): Promise<void> {
  const link = document.createElement('a');
  link.href = URL.createObjectURL(new Blob([new Uint8Array(await phone.share.bytesOf(number))]));
  link.download = fileName;
  link.click();
  URL.revokeObjectURL(link.href);
}

/** What Orvanta handed to other applications. */
export function SharedCard({ act }: CardProps) {
  const { value } = useReading(() =>
    Promise.all([phone.share.shared(), phone.share.isFailing(), phone.records.openedLinks()]),
  );
  if (!value) return null;
  const [shared, isFailing, links] = value;
  return (
    <Card title="Shared and opened">
      <Switch
        label="The share sheet cannot open"
        isOn={isFailing}
        onChange={(isOn) => act(() => phone.share.setFailing(isOn))}
      />
      <Lines
        title="Shared"
        none="Nothing was shared."
        lines={shared.map(({ number, title, fileName, byteLength }) => ({
          key: String(number),
          title,
          state: fileName ? 'file' : 'text',
          isGood: true,
          detail: `${byteLength.toLocaleString('en')} bytes`,
          buttons: (
            <button type="button" onClick={() => act(() => save(number, fileName ?? `shared-${number}.txt`))}>
              Save
            </button>
          ),
        }))}
      />
      <Lines
        title="Opened in other applications"
        none="No link was opened."
        lines={links
          .map((url, index) => ({
            key: String(index),
            title: url.split(':')[0]!,
            state: 'opened',
            isGood: true,
            detail: url,
          }))
          .reverse()}
      />
    </Card>
  );
}
