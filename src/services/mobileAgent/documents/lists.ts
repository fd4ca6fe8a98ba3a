/*
 * Asks the backend for a worker's sign intents, for a page of signed documents or for one signed
 * document. The exported functions go through ask, which runs a query under the current session,
 * and then pass the raw answer to a reader that turns it into the result.
 */
import type { BackendArguments } from '@/services/foundation/convex';
import { demand } from '@/utils/importValues';
import { dropUndefined } from '@/utils/plainData';
import { requireRelease1Session } from '../session';
import { callOf, type MobileAgentWire, productionWire } from '../wire/wire';
import { guardOf, readSignedCopy, readSignedPage, readSignIntent } from './answers';

const PAGE_SIZE = 20;

interface Asking {
  wire?: MobileAgentWire;
}

/** A phone that names none is told of no PDF. */
type Speaking = Asking & { contentProtocolVersion?: 1 };

async function ask(name: string, args: BackendArguments, wire = productionWire): Promise<unknown> {
  const session = await requireRelease1Session();
  // A contentProtocolVersion that the caller left undefined is dropped here instead of being sent.
  const answer = await callOf(session, wire.query)(`forms:${name}`, dropUndefined(args));
  // Stands after the wait because the session taken above may have changed while the query was
  // under way.
  guardOf(session)();
  return answer;
}

export async function listMobileAgentRelease1WorkerDocumentSignIntents({ wire, ...args }: Speaking = {}) {
  const answer = await ask('listWorkerSignIntentsForSession', args, wire);
  demand(Array.isArray(answer), 'document_sign_intents_invalid');
  return answer.map(readSignIntent);
}

export async function listWorkerSignedDocuments({ cursor = null, wire }: Asking & { cursor?: string | null } = {}) {
  const paginationOpts = { cursor, numItems: PAGE_SIZE };
  return readSignedPage(await ask('listWorkerSignedDocumentsForSession', { paginationOpts }, wire));
}

export async function getWorkerSignedDocument({ wire, ...args }: Speaking & { signIntentId: string }) {
  return readSignedCopy(await ask('getWorkerSignedDocumentForSession', args, wire), args.signIntentId);
}
