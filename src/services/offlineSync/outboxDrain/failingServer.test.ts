/*
 * Checks that one operation which the server cannot digest does not hold up the visits around it,
 * and that a general outage costs no row. The tests record whole visits, set a fault on the
 * receipt ingest, drain, lift the fault and drain again. A fault that mentions the check-in time
 * of one visit hits only requests containing that time.
 */
import '../testing/backendAddress';
import type { FaultRule } from '@simulator/backend/faults';
import { createEngine, ION, outboxRows } from '../testing';
import { INGEST, isOpen, withDrain } from './testing';

const { backend, time, signIn, visitsOnServer, recordDay, drainUntilQuiet } = withDrain();

beforeEach(() => {
  time.callLimitMs = 20_000;
});

describe.each(['mobile', 'attendance_core_native_commit'])('of attendance from the source %s', (source) => {
  test('an operation that the server always throws on keeps back no other visit, and is told', async () => {
    await signIn(ION);
    const [before, spoilt, after] = await recordDay(3, ION, source);
    backend().controls.addFault({ target: INGEST, fault: { do: 'fail' }, mentioning: `${spoilt!.checkIn}` });
    // Three visits make six rows. The first pass gets two through and tells two errors; the rest
    // is left to the passes that follow.
    expect(await createEngine().pushOfflineV2Outbox()).toMatchObject({
      pushed: 2,
      errors: Array(2).fill(expect.stringContaining('OfflineV2 retry')),
    });
    await drainUntilQuiet();
    expect(visitsOnServer([before!, spoilt!, after!])).toEqual([before, after]);

    backend().controls.liftFault();
    await drainUntilQuiet();
    expect(visitsOnServer([before!, spoilt!, after!])).toEqual([before, spoilt, after]);
  });

  test('an operation to which the server never answers keeps back no other visit for ever', async () => {
    await signIn(ION);
    const [before, spoilt, after] = await recordDay(3, ION, source);
    const fault = { do: 'drop', lost: 'request' } as const;
    backend().controls.addFault({ target: INGEST, fault, mentioning: `${spoilt!.checkIn}` });
    const engine = createEngine();
    await drainUntilQuiet(engine);
    // A second round with the same engine shows that the silent operation stays unsent without
    // taking its neighbours along.
    await drainUntilQuiet(engine);
    expect(visitsOnServer([before!, spoilt!, after!])).toEqual([before, after]);

    backend().controls.liftFault();
    await drainUntilQuiet(engine);
    expect(visitsOnServer([before!, spoilt!, after!])).toEqual([before, spoilt, after]);
  });

  test.each<FaultRule['fault']>([{ do: 'fail' }, { do: 'drop', lost: 'request' }])(
    'an outage (%j) is told, and nothing is given up in it',
    async (fault) => {
      await signIn(ION);
      const visits = await recordDay(2, ION, source);
      // The shorter limit is meant for calls that get no answer. It is put back before the fault
      // is lifted, so that real answers have time to arrive.
      if (fault.do === 'drop') time.callLimitMs = 20;
      backend().controls.addFault({ target: INGEST, fault });
      expect((await createEngine().pushOfflineV2Outbox()).errors).not.toEqual([]);
      await drainUntilQuiet();
      // Two visits are four rows, and all four must still be open: none done, none given up.
      expect((await outboxRows()).filter(isOpen)).toHaveLength(4);

      time.callLimitMs = 20_000;
      backend().controls.liftFault();
      await drainUntilQuiet();
      expect(visitsOnServer(visits)).toEqual(visits);
    },
  );
});
