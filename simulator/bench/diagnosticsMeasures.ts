/*
 * Times `flush` on one shared journal after 10,000 recorded events and after 400, with the
 * recording kept in `prepare`, apart from the flush in `run`.
 */
import { RuntimeDiagnosticsService } from '@/services/diagnostics/runtimeDiagnosticsService';
import { compare, type Measure } from './compare';

export async function measureJournalFlush(): Promise<Measure[]> {
  const journal = new RuntimeDiagnosticsService();
  const flushAfter = (events: number) => ({
    prepare() {
      for (let number = 0; number < events; number += 1) {
        const details = { screenId: 'pontaj', number };
        journal.record({ source: 'bench', event: 'route_visibility_changed', routeId: '/pontaj', details });
      }
    },
    run: () => journal.flush('bench'),
  });
  // The long side records 25 times as many events, so a flush whose cost followed their number
  // would miss the goal of 1.5.
  const times = await compare(flushAfter(10_000), flushAfter(400), 50);
  const name = 'Writing the journal after 10,000 events';
  return [{ name, referenceName: 'after 400', ...times, unit: 'ms', goal: 1.5 }];
}
