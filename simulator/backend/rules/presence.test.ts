import { asked, decide, hours, ordersOf, play, textOf, withoutEnd } from '../../testing/witnesses';
import presenceCases from './presence.cases.json';

/** How a real backend's author can read the table stands in PEERS.md. */
interface Case {
  case: string;
  /** In this order. What the office does, it does to the latest visit. */
  first?: string[];
  /** Each witness in its own order, and they among one another in every order. */
  told: string[];
  hours: string[];
  asked?: string[];
  adopted?: string[];
  kept?: string[];
}

test.each(presenceCases as Case[])('$case', ({ first = [], told, ...expected }) => {
  for (const order of ordersOf(told)) {
    const steps = [...first, ...order];
    const after = (decision: 'adopt_phone' | 'keep_official') => {
      play(steps);
      decide(decision);
      expect({ steps, decision, asked: asked() }).toEqual({ steps, decision, asked: [] });
      return hours();
    };
    play(steps);
    const found = { steps, hours: hours(), asked: asked() };
    expect(found).toEqual({ steps, hours: expected.hours, asked: expected.asked ?? [] });
    const decided = { steps, adopted: after('adopt_phone'), kept: after('keep_official') };
    const { adopted = expected.hours, kept = expected.hours } = expected;
    expect(decided).toEqual({ steps, adopted, kept });
  }
});

test('whoever forgot to leave had left when he came elsewhere, and still had when he is back the next day', () => {
  const told = ['kiosk came 07:00', 'gate came 12:30 elsewhere', 'gate left 16:00 elsewhere', 'kiosk came Tue 07:00'];
  for (const steps of ordersOf(told)) {
    play(steps);
    const [{ from, until }] = withoutEnd() as [{ from: number; until: number }];
    expect({ steps, from: textOf(from), until: textOf(until) }).toEqual({ steps, from: '07:00', until: '12:30' });
  }
});
