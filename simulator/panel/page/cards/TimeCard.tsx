import { useState } from 'react';
import { dayOf, exactTimeOf, timeOf } from '../format';
import { phone } from '../links';
import { Card, Select } from '../pieces';
import type { Act, BackendReading, PhoneReading } from '../readings';

const MINUTE = 60_000;
const HOUR = 60 * MINUTE;
const STEPS = { '1 minute': MINUTE, '10 minutes': 10 * MINUTE, '1 hour': HOUR, '8 hours': 8 * HOUR };
const BEFORE_SHIFT = 5 * MINUTE;

const CLOCK_ERRORS: Record<string, number> = {
  '−1 day': -24 * HOUR,
  '−1 h': -HOUR,
  right: 0,
  '+1 h': HOUR,
  '+1 day': 24 * HOUR,
};
const CLOCKS = Object.fromEntries(Object.keys(CLOCK_ERRORS).map((name) => [name, name]));

export function TimeCard(props: { reading: PhoneReading; backendReading: BackendReading; act: Act }) {
  const { reading, backendReading, act } = props;
  const { now, wallError } = reading;
  const { nextShift } = backendReading;
  const untilShift = nextShift ? nextShift - BEFORE_SHIFT - now : 0;
  const [isPassing, setIsPassing] = useState(false);
  /** Long stretches take a while: the phone does on the way all that it would do. */
  const pass = (ms: number) =>
    act(async () => {
      setIsPassing(true);
      await phone.time.advance(ms).finally(() => setIsPassing(false));
    });
  return (
    <Card title="Time" aside={`${dayOf(now)}, ${exactTimeOf(now)} ${isPassing ? 'and passing …' : 'in Romania'}`}>
      <div className="buttons">
        {Object.entries(STEPS).map(([name, ms]) => (
          <button type="button" key={name} disabled={isPassing} onClick={() => pass(ms)}>
            + {name}
          </button>
        ))}
        <button type="button" disabled={isPassing || untilShift <= 0} onClick={() => pass(untilShift)}>
          {nextShift ? `To the next shift, ${dayOf(nextShift)} ${timeOf(nextShift)}` : 'No shift this week'}
        </button>
      </div>
      <Select
        label="The phone’s clock is"
        value={Object.keys(CLOCK_ERRORS).find((name) => CLOCK_ERRORS[name] === wallError) ?? null}
        options={CLOCKS}
        onChoose={(name) => act(() => phone.time.setWallError(CLOCK_ERRORS[name]!))}
      />
    </Card>
  );
}
