/*
 * Turns a worker's material requests and declarations into uniform rows for one task, requests
 * first. Both kinds are filtered by task id, then given a title here and a state and tone by the
 * wording functions of `myMaterials`.
 */
import { copy } from '@/i18n/copy';
import type { OfficeMoment } from '@/utils/time';
import { amountWords } from './amountWords';
import {
  declarationWords,
  type MyDeclarationRow,
  type MyRequestRow,
  requestWhereWords,
  type WhereTone,
} from './myMaterials';

export interface LucrareMaterialRow {
  key: string;
  title: string;
  /** Where it stands, in a sentence. */
  state: string;
  tone: WhereTone;
}

/**
 * Goes by Romanian letters whatever the phone's language is.
 */
const inSentence = (materialName: string) => materialName.toLocaleLowerCase('ro-RO');

function requestTitle({ lines, moreLines = 0 }: MyRequestRow): string {
  const asked = lines.map(
    ({ quantity, unit, materialName }) => `${amountWords(quantity, unit)} ${inSentence(materialName)}`,
  );
  const more = moreLines > 0 ? ` ${copy('și încă {{count}}', { count: moreLines })}` : '';
  return asked.join(', ') + more;
}

/** What the worker asked for and used for one task. Null from a server that does not tell which task it was for. */
export function lucrareMaterialRows(
  taskId: string,
  requests: readonly MyRequestRow[],
  declarations: readonly MyDeclarationRow[],
  now: OfficeMoment,
): LucrareMaterialRow[] | null {
  // A `taskId` of null still shows that the server tells tasks apart; undefined in all rows gives
  // null. Two empty lists give null too, not an empty list.
  if (![...requests, ...declarations].some((row) => row.taskId !== undefined)) return null;
  const ofTask = (row: { taskId: string | null }) => row.taskId === taskId;
  return [
    ...requests.filter(ofTask).map((row) => {
      const { text, tone } = requestWhereWords(row, now);
      // The prefixes "r:" and "d:" keep keys apart should a request and a declaration have the
      // same id.
      return { key: `r:${row.requestId}`, title: requestTitle(row), state: text, tone };
    }),
    ...declarations.filter(ofTask).map((row) => {
      const { text, tone } = declarationWords(row);
      // The quantity is in thousandths: 2500 becomes 2.5.
      const amount = amountWords(row.quantityMilli / 1000, row.unit);
      const title = copy('Am folosit {{amount}} {{material}}', { amount, material: inSentence(row.materialName) });
      return { key: `d:${row.declarationId}`, title, state: text, tone };
    }),
  ];
}
