import { parseLink } from '@/utils/parseLink';
import { trimmedOrNull } from '@/utils/plainData';
import { timedId } from '../ids';

export interface QaRunInput {
  runId: string;
  /** The link itself says which run it belongs to. */
  isNamed: boolean;
  blockId: string | null;
  rowId: string | null;
  scenarioId: string | null;
  /** As it came. It may carry a sign-in token, so it is never stored like this. */
  rawUrl: string;
}

/** What a link asks of a QA run; null for every other link. A link that names no run gets a new one at each reading. */
export function parseQaRunInputFromUrl(rawUrl: string): QaRunInput | null {
  const { path, hostname, query } = parseLink(rawUrl);
  const read = (name: string) => trimmedOrNull([query[name]].flat()[0]);
  const scenarioId = read('qa_scenario') ?? read('scenarioId');
  const place = trimmedOrNull(path) ?? trimmedOrNull(hostname);
  if (!scenarioId && place !== 'qa') return null;
  const runId = read('runId');
  return {
    runId: runId ?? timedId('qa'),
    isNamed: runId !== null,
    blockId: read('blockId'),
    rowId: read('rowId'),
    scenarioId,
    rawUrl,
  };
}
