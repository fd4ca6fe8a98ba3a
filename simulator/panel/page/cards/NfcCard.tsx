/*
 * Simulates the NFC reader and the cards held against it. The cards come from the kiosk
 * credentials in the backend, with names looked up among the workers, while the reader's state
 * comes from the phone. Cards can be held only while the reader is waiting for one.
 */
import { backend, phone } from '../links';
import { Card, Choice } from '../pieces';
import type { CardProps } from '../readings';
import { useReading } from '../useReading';

const HARDWARE = { absent: 'No reader', off: 'Switched off', on: 'Switched on' };
/**
 * Offered beside the workers' cards to try a card that belongs to nobody listed.
 */
const UNKNOWN_CARD = '04deadbeef0080';

export function NfcCard({ backendReading, screen, act }: CardProps) {
  const reader = useReading(() => phone.nfc.state()).value;
  const credentials = useReading(() => backend.listKioskCredentials()).value ?? [];
  // Only the reader is required; without credentials the card still appears.
  if (!reader) return null;
  const nameOf = (workerId: string) => backendReading.workers.find(({ _id }) => _id === workerId)?.name;
  // Credentials without a card identifier are dropped by returning an empty array to flatMap. The
  // unknown card is added last, so there is at least one button. The identifier is also the React
  // key, so it should occur once.
  const cards = [
    ...credentials.flatMap(({ workerId, nfcCardUid: uid }) =>
      uid ? [{ uid, label: `${nameOf(workerId)}’s card` }] : [],
    ),
    { uid: UNKNOWN_CARD, label: 'An unknown card' },
  ];
  return (
    <Card title="NFC" aside={reader.isWaiting ? 'waiting for a card' : 'not reading'}>
      <Choice
        label="NFC"
        value={reader.hardware}
        options={HARDWARE}
        onChoose={(next) => act(() => phone.nfc.set(next))}
      />
      <h3>Hold to the phone</h3>
      <div className="buttons">
        {cards.map(({ uid, label }) => (
          <button type="button" key={uid} disabled={!reader.isWaiting} onClick={() => act(() => phone.nfc.hold(uid))}>
            {label}
          </button>
        ))}
      </div>
      <h3>For a manager who is signed in</h3>
      <button type="button" onClick={() => act(() => screen.openLink('kestrane://kiosk'))}>
        Open the kiosk
      </button>
    </Card>
  );
}
