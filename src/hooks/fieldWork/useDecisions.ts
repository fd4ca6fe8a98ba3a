import { useState } from 'react';
import type { DetailMessage } from '@/components/fieldWork/pieces';
import { NOT_CONFIRMED } from '@/services/fieldWork/onlineCall';
import { wasUnheard } from '@/services/foundation/callFailure';
import { type RefusalReason, refusalReason } from '@/services/foundation/refusalReason';
import { useOneAtATime } from '../useOneAtATime';

interface DecidedList {
  /** Whether the row still waits for a decision, as the list was read last. */
  isOpen(id: string): boolean;
  /** Follows each decision. */
  refresh(): unknown;
}

type Refusals = Partial<Record<RefusalReason, string>> & { otherwise: string };

/**
 * What a person decides of the rows of a list, one at a time, and what he reads of the last decision. Of one that nobody
 * has answered only the list tells whether it has arrived.
 */
export function useDecisions({ isOpen, refresh }: DecidedList) {
  const [busyId, setBusyId] = useState<string | null>(null);
  const [message, setMessage] = useState<(DetailMessage & { unheardId?: string }) | null>(null);
  const { run } = useOneAtATime();
  const { unheardId } = message ?? {};
  return {
    busyId,
    // There is nothing left to press.
    message: unheardId !== undefined && !isOpen(unheardId) ? null : message,
    setMessage,
    /** `send` answers what is said of it then. */
    decide: (id: string, refusals: Refusals, send: () => Promise<Omit<DetailMessage, 'kind'> | null>) =>
      run(async () => {
        setBusyId(id);
        setMessage(null);
        try {
          const told = await send();
          setMessage(told && { kind: 'success', ...told });
        } catch (error) {
          const reason = refusalReason(error);
          const text = (reason && refusals[reason]) ?? refusals.otherwise;
          setMessage({ kind: 'error', ...(wasUnheard(error) ? { text: NOT_CONFIRMED, unheardId: id } : { text }) });
        }
        // Not awaited: on a silent network the next press would be lost meanwhile.
        void refresh();
        setBusyId(null);
      }),
  };
}
