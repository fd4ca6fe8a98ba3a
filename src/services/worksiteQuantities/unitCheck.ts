import { callNow } from '@/services/foundation/callNow';
import { requireSessionOf } from './chiefCalls';
import { classifyQuantityFailure, type DevizLine, isUnheard, periodKeyOf } from './quantityRules';
import { type QuantityEntry, type QuantityScope, worksiteQuantitiesStore as store } from './worksiteQuantitiesStore';

const MOST_ROWS = 200;

/** Null where the server refuses to tell: it will say of the quantity itself what is wrong. */
async function readLines(scope: QuantityScope, projectId: string): Promise<DevizLine[] | null> {
  try {
    const answer = await callNow<{ lines?: DevizLine[] }>(
      requireSessionOf(scope),
      'worksiteQuantitiesSession:listFieldLinesForSession',
      { projectId },
      'query',
    );
    return answer.lines ?? null;
  } catch (error) {
    const { code } = classifyQuantityFailure(error);
    if (isUnheard(code)) throw error;
    return null;
  }
}

/** The answer to an earlier sending may have been lost. The server knows that quantity by its key, whatever the unit. */
async function mayBeRecorded(scope: QuantityScope, row: QuantityEntry): Promise<boolean> {
  const { projectId, lineCode, dayKey, quantityDeltaMilli } = row;
  const question = { projectId, periodKey: periodKeyOf(dayKey) };
  type Month = { page: (Pick<QuantityEntry, 'lineCode' | 'dayKey' | 'quantityDeltaMilli'> & { _id: string })[] };
  const { page } = await callNow<Month>(
    requireSessionOf(scope),
    'worksiteQuantitiesSession:listQuantitiesForSession',
    question,
    'query',
  );
  const known = (await store.listForProject(scope, projectId, MOST_ROWS)).map(({ serverEntryId }) => serverEntryId);
  return page.some(
    (entry) =>
      entry.lineCode === lineCode &&
      entry.dayKey === dayKey &&
      entry.quantityDeltaMilli === quantityDeltaMilli &&
      !known.includes(entry._id),
  );
}

/**
 * For one pass over the queue. The office may have changed since by what a line is measured, and the same figure would
 * be another quantity: its chief has to look at it again.
 */
export function createUnitCheck(scope: QuantityScope) {
  const linesOfSites = new Map<string, ReturnType<typeof readLines>>();
  return async (row: QuantityEntry): Promise<void> => {
    const reading = linesOfSites.get(row.projectId) ?? readLines(scope, row.projectId);
    linesOfSites.set(row.projectId, reading);
    const line = (await reading)?.find(({ lineCode }) => lineCode === row.lineCode);
    const isSame = !line || (line.unit === row.unitLabel && line.unitMultiplier === row.unitMultiplier);
    if (isSame || (await mayBeRecorded(scope, row))) return;
    const message = 'Biroul a schimbat unitatea articolului. Verifică cantitatea și salveaz-o din nou.';
    throw Object.assign(new Error(message), { data: { code: 'worksite_quantity_unit_changed', message } });
  };
}
