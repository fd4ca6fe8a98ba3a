import { useCallback, useEffect, useState } from 'react';
import { useNewestTurn } from '@/hooks/useNewestTurn';
import { useWorkerSession } from '@/hooks/useWorkerSession';
import { loadSiteDeliveries, type SiteDeliveries } from '@/services/materials/deliveries/siteDeliveries';
import { DELIVERY_FORM_OPERATIONS, type DeliveryFormOperations, useDeliveryForm } from './useDeliveryForm';

export interface SiteDeliveriesOptions extends Partial<DeliveryFormOperations> {
  /** Each change reloads the list. */
  refreshKey: number;
  /** Follows each confirmed transfer or order, and is to change the key. */
  onReceived?(): void;
  loadDeliveries?: typeof loadSiteDeliveries;
}

const RECEIVED = {
  transfer: 'Primirea e confirmată; materialul e în stocul șantierului.',
  order: 'Primirea e confirmată; materialul e în stocul șantierului. Biroul face NIR-ul.',
};

export function useSiteDeliveries(options: SiteDeliveriesOptions) {
  const { refreshKey, onReceived, loadDeliveries = loadSiteDeliveries, ...operations } = options;
  const { session } = useWorkerSession();
  /** Null while nothing is known. */
  const [deliveries, setDeliveries] = useState<SiteDeliveries | null>(null);
  const [success, setSuccess] = useState<string | null>(null);

  const beginRead = useNewestTurn();
  const load = useCallback(async () => {
    const isNewest = beginRead();
    const answer = await loadDeliveries(session).catch(() => null);
    // What was read stays until somebody answers.
    if (answer && isNewest()) setDeliveries(answer);
    return answer;
  }, [session, loadDeliveries, beginRead]);
  // biome-ignore lint/correctness/useExhaustiveDependencies: each new key asks anew
  useEffect(() => void load(), [load, refreshKey]);

  const form = useDeliveryForm({
    operations: { ...DELIVERY_FORM_OPERATIONS, ...operations },
    onReceived(kind) {
      setSuccess(RECEIVED[kind]);
      if (onReceived) onReceived();
      else void load();
    },
    reload: load,
  });
  return { deliveries, success, form };
}
