import { phone } from '../links';
import { Card, Select } from '../pieces';
import type { CardProps } from '../readings';
import { useReading } from '../useReading';

const MEGABYTE = 1024 ** 2;
const MEGABYTES = { 0: 'None', 10: '10 MB', 100: '100 MB', 1024: '1 GB', 16384: '16 GB', own: 'This computer’s' };

export function StorageCard({ act }: CardProps) {
  const { value: freeBytes } = useReading(() => phone.storage.freeBytes());
  return (
    <Card title="Storage">
      <Select<string>
        label="Free room"
        value={freeBytes === null ? 'own' : String(freeBytes / MEGABYTE)}
        options={MEGABYTES}
        onChoose={(free) => act(() => phone.storage.setFreeBytes(free === 'own' ? null : Number(free) * MEGABYTE))}
      />
      <div className="buttons">
        <button type="button" onClick={() => act(() => phone.storage.clearCache())}>
          Empty the cache
        </button>
      </div>
    </Card>
  );
}
