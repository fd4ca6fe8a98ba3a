import { toPlainError } from '@/platform/simulated/protocol';

interface Order {
  operation: string;
  args: unknown[];
  stopAt: string | null;
}

export const JAVASCRIPT_ENDED = 'the JavaScript has ended';

let stopAt: string | null = null;

/**
 * Tells the test how far the scenario has come. At the mark where the test wants the process to die
 * this never returns, so nothing after it runs.
 */
export async function mark(name: string, data?: unknown): Promise<void> {
  process.send?.({ mark: name, data });
  if (name === stopAt) await new Promise(() => undefined);
}

/**
 * The phone ends the application's JavaScript alone. The process lives on with all that it has open, locks included, and
 * `live` starts the next JavaScript beside it.
 */
export function endJavaScript(): void {
  process.send?.({ mark: JAVASCRIPT_ENDED });
  process.kill(process.pid, 'SIGSTOP');
}

/** Runs what the test ordered of a scenario's functions; the process ends with the test. */
export function playScenario(scenario: Record<string, unknown>): void {
  process.once('disconnect', () => process.exit());
  process.once('message', async (order: Order) => {
    stopAt = order.stopAt;
    try {
      const run = scenario[order.operation] as (...args: unknown[]) => unknown;
      process.send?.({ answer: await run(...order.args) });
    } catch (error) {
      process.send?.({ error: toPlainError(error) });
    }
  });
}
