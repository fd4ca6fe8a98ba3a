/*
 * Manages the PINs and cards with which workers identify themselves at a kiosk, and shows the
 * entries of all workers. The list of credentials covers everyone, and its buttons act on the
 * row's holder, whereas the two forms below it act on the worker selected in the panel. Setting
 * and removing use the same backend calls, differing only in whether a value is passed.
 */
import { stretch } from '../format';
import { backend } from '../links';
import { Card, Lines } from '../pieces';
import type { CardProps } from '../readings';
import { useReading } from '../useReading';

export function KioskCard({ workerId, backendReading, act }: CardProps) {
  // Read without a worker, unlike on most cards: a kiosk is shared, so the lists show everyone's
  // credentials and entries.
  const credentials = useReading(() => backend.listKioskCredentials()).value ?? [];
  const entries = useReading(() => backend.listEntries()).value ?? [];
  // Falls back to the id, so a row whose worker is not in the reading still has a title.
  const nameOf = (id: string) => backendReading.workers.find(({ _id }) => _id === id)?.name ?? id;
  // Serves both forms, which is why each names its input 'value'. Spaces around the typed text are
  // dropped before sending.
  const typed = (form: FormData) => String(form.get('value')).trim();
  // Rows with neither PIN nor card are filtered out, so a holder disappears from the list once
  // both are removed. A remove button leaves out `pin` or `uid` and is disabled when there is
  // nothing to remove. In the list of credentials, a row counts as good only with a PIN; a card
  // alone is not enough.
  return (
    <Card title="Kiosk" aside={nameOf(workerId)}>
      <Lines
        title="PINs and cards"
        none="Nobody has one."
        lines={credentials
          .filter(({ pin, nfcCardUid }) => pin || nfcCardUid)
          .map(({ _id, workerId: holder, pin, nfcCardUid }) => ({
            key: _id,
            title: nameOf(holder),
            detail: nfcCardUid ? `card ${nfcCardUid}` : 'no card',
            state: pin ? `PIN ${pin}` : 'no PIN',
            isGood: Boolean(pin),
            buttons: (
              <>
                <button
                  type="button"
                  disabled={!pin}
                  onClick={() => act(() => backend.setKioskPin({ workerId: holder }))}
                >
                  Remove the PIN
                </button>
                <button
                  type="button"
                  disabled={!nfcCardUid}
                  onClick={() => act(() => backend.setKioskCard({ workerId: holder }))}
                >
                  Remove the card
                </button>
              </>
            ),
          }))}
      />
      <h3>For {nameOf(workerId)}</h3>
      <form className="entry" action={(form) => act(() => backend.setKioskPin({ workerId, pin: typed(form) }))}>
        <input name="value" aria-label="PIN" placeholder="4 to 6 digits" required />
        <button type="submit">Set the PIN</button>
      </form>
      <form className="entry" action={(form) => act(() => backend.setKioskCard({ workerId, uid: typed(form) }))}>
        <input name="value" aria-label="Card" placeholder="04a1b2c3" required />
        <button type="submit">Set the card</button>
      </form>
      <Lines
        title="All workers’ entries"
        none="There are none."
        lines={entries.map(({ _id, workerId: owner, projectName, checkIn, checkOut, source, operationalState }) => ({
          key: _id,
          title: nameOf(owner),
          detail: `${projectName}, ${stretch(checkIn, checkOut)}, by ${source}`,
          state: operationalState,
          isGood: operationalState === 'closed',
        }))}
      />
    </Card>
  );
}
