/*
 * Switches between the simulated handsets, replaces the current one and lists the backup files
 * stored on the phone. Handsets are numbered from 1, as text in the selection and as numbers in
 * the calls.
 */
import { dayOf, timeOf } from '../format';
import { phone } from '../links';
import { Card, Lines, Select } from '../pieces';
import type { CardProps } from '../readings';
import { useReading } from '../useReading';

export function HandsetCard({ act }: CardProps) {
  // Assumes a single phone until the reading arrives, so the selection always has an option that
  // matches its value.
  const { inUse, count } = useReading(() => phone.handsets.state()).value ?? { inUse: 1, count: 1 };
  const backups = useReading(() => phone.storage.backupFiles()).value ?? [];
  // A count of 3 gives '1', '2' and '3', because the index starts at 0.
  const numbers = Array.from({ length: count }, (_, index) => String(index + 1));
  return (
    <Card title="Lost phone" aside="After a change, open the application again">
      <Select<string>
        label="In use"
        value={String(inUse)}
        options={Object.fromEntries(numbers.map((number) => [number, `Phone ${number}`]))}
        onChoose={(number) => act(() => phone.handsets.takeUp(Number(number)))}
      />
      <div className="buttons">
        <button type="button" onClick={() => act(() => phone.handsets.replace())}>
          Replace the phone
        </button>
      </div>
      <Lines
        title="Backup files on this phone"
        none="None yet: every tenth synchronisation writes one, at most once a day."
        lines={backups.map(({ name, bytes }) => {
          // The time of creation is taken from the file's name: the first run of digits is read as
          // milliseconds since 1970. A name without digits gives 0 and is therefore dated to the
          // start of 1970.
          const createdAt = Number(/\d+/.exec(name)?.[0] ?? 0);
          const title = `${dayOf(createdAt)}, ${timeOf(createdAt)}`;
          // Sizes are rounded up, so a file of 1 byte shows as 1 kB and one of 2049 bytes as 3 kB.
          return { key: name, title, detail: name, state: `${Math.ceil(bytes / 1024)} kB`, isGood: true };
        })}
      />
    </Card>
  );
}
