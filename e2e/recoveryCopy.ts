import type { BrowserPhone } from './phone';

/** The newest state of every record in the last verified point of the worker's first phone. */
export function copiedRows(
  { office, simulator }: BrowserPhone,
  workerId: string,
  table: string,
): Record<string, unknown>[] {
  const { projects = [] } = office.listRecoveryCopies({ workerId }).at(-1) ?? {};
  const records = projects
    .flatMap(({ packIds }) => packIds)
    .flatMap((id) => JSON.parse(simulator.backend.change((db) => db.get('recoveryPacks', id)!.text)).records)
    .filter(({ sourceTable }) => sourceTable === table);
  return [...new Map(records.map(({ recordId, record }) => [recordId, record])).values()];
}
