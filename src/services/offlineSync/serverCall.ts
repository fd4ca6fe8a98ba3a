/*
 * Calls a named server function as the given captured session, without its undefined arguments and
 * under the limit of `withTimeout`.
 */
import { callAs } from '@/services/foundation/callAs';
import type { CapturedSession } from '@/store/signedIn';
import { dropUndefined, type PlainRecord } from '@/utils/plainData';
import { withTimeout } from './timing';

export function callServer(session: CapturedSession, name: string, args: PlainRecord): Promise<unknown> {
  return withTimeout(callAs(session, name, dropUndefined(args)));
}
