import { useCallback, useEffect, useRef, useState } from 'react';
import { loadSiteDeliveries, type SiteDeliveries } from '@/services/materials/deliveries/siteDeliveries';
import { DELIVERY_FORM_OPERATIONS, type DeliveryFormOperations, useDeliveryForm } from './useDeliveryForm';

export interface SiteDeliveriesOptions extends Partial<DeliveryFormOperations> {
  sessionToken: string | null;
  /** Each change reloads the list. */
  refreshKey: number;
  /** Follows each confirmed transfer or order. */
  onReceived?(): void;
  loadDeliveries?: typeof loadSiteDeliveries;
}

const RECEIVED = {
  transfer: 'Primirea e confirmată; materialul e în stocul șantierului.',
  order: 'Primirea e confirmată; materialul e în stocul șantierului. Biroul face NIR-ul.',
};

export function useSiteDeliveries(options: SiteDeliveriesOptions) {
  const { sessionToken, refreshKey, onReceived, loadDeliveries = loadSiteDeliveries, ...operations } = options;
  /** Null while nothing is known, also after a failure. */
  const [deliveries, setDeliveries] = useState<SiteDeliveries | null>(null);
  const [success, setSuccess] = useState<string | null>(null);

  const reads = useRef(0);
  const load = useCallback(async () => {
    const read = ++reads.current;
    const answer = sessionToken ? await loadDeliveries(sessionToken).catch(() => null) : null;
    if (read === reads.current) setDeliveries(answer);
  }, [sessionToken, loadDeliveries]);
  // biome-ignore lint/correctness/useExhaustiveDependencies: each new key asks anew
  useEffect(() => void load(), [load, refreshKey]);

  const form = useDeliveryForm({
    sessionToken,
    operations: { ...DELIVERY_FORM_OPERATIONS, ...operations },
    onReceived(kind) {
      setSuccess(RECEIVED[kind]);
      onReceived?.();
      void load();
    },
    onOutdated: load,
  });
  return { deliveries, success, form };
}
