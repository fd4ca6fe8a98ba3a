import { clock } from '#platform/clock';
import type { OfflineSyncService } from '../offlineSyncService';
import { createEngine, HOUR, ION, outboxRows, recordVisit, type Visit, withSyncEngine } from '../testing';

export const INGEST = 'attendanceMobileIngest:ingestBatch';

export const isOpen = ({ state }: { state: string }) => state !== 'done' && state !== 'dead_letter';

export function replace<Name extends keyof OfflineSyncService>(
  engine: OfflineSyncService,
  name: Name,
  operation: OfflineSyncService[Name],
): void {
  Object.assign(engine, { [name]: operation });
}

/** Visits on the phone's real ledger, and a real deployment to send them to. */
export function withDrain() {
  // Its visits may lie in any of the last weeks.
  const { backend, time, signIn } = withSyncEngine({ samplesClearedMs: Number.POSITIVE_INFINITY });

  /** What the server holds of the visits that were recorded here. */
  function visitsOnServer(recorded: Visit[]): Visit[] {
    const times = new Set(recorded.map(({ checkIn }) => checkIn));
    return backend()
      .controls.listEntries()
      .filter(({ checkIn }) => times.has(checkIn))
      .map(({ workerId, checkIn, checkOut }) => ({ workerId, checkIn, checkOut: checkOut ?? null }))
      .reverse();
  }

  let days = 0;
  /** Closed visits of an hour each, two hours apart, at times that no other test uses. */
  async function recordDay(count: number, workerId: string = ION, source?: string): Promise<Visit[]> {
    days += 1;
    const start = clock.now() - days * 24 * HOUR;
    const visits: Visit[] = [];
    for (let n = 0; n < count; n += 1) {
      const checkIn = start + 2 * n * HOUR + days;
      visits.push(await recordVisit({ workerId, checkIn, checkOut: checkIn + HOUR }, { source }));
    }
    return visits;
  }

  /** Passes one after the other, each when the next retry is due, until nothing is left to send. */
  async function drainUntilQuiet(engine = createEngine()): Promise<number> {
    let pushed = 0;
    for (let pass = 0; pass < 12 && (await outboxRows()).some(isOpen); pass += 1) {
      pushed += (await engine.pushOfflineV2Outbox()).pushed;
      time.passed += 31 * 60_000;
    }
    return pushed;
  }

  return { backend, time, signIn, visitsOnServer, recordDay, drainUntilQuiet };
}
