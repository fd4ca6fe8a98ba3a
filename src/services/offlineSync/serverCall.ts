import { convex } from '@/services/foundation/convex';
import { dropUndefined, type PlainRecord } from '@/utils/plainData';
import { withTimeout } from './timing';

export function callServer(name: string, args: PlainRecord): Promise<unknown> {
  return withTimeout(convex.mutation(name, dropUndefined(args)));
}
