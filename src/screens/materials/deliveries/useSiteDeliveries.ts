import { useEffect, useState } from 'react';
import { useRead } from '@/hooks/useRead';
import { useWorkerSession } from '@/hooks/useWorkerSession';
import { loadSiteDeliveries } from '@/services/materials/deliveries/siteDeliveries';
import type { NoteList } from '../useMaterialsScreen';
import { DELIVERY_FORM_OPERATIONS, type DeliveryFormOperations, useDeliveryForm } from './useDeliveryForm';

export interface SiteDeliveriesOptions extends Partial<DeliveryFormOperations> {
  /** Each change reloads the list. */
  refreshKey: number;
  onState?: NoteList;
  /** Follows each confirmed transfer or order, and is to change the key. */
  onReceived?(): void;
  loadDeliveries?: typeof loadSiteDeliveries;
}

const RECEIVED = {
  transfer: 'Primirea e confirmată; materialul e în stocul șantierului.',
  order: 'Primirea e confirmată; materialul e în stocul șantierului. Biroul face NIR-ul.',
};

export function useSiteDeliveries(options: SiteDeliveriesOptions) {
  const { refreshKey, onState, onReceived, loadDeliveries = loadSiteDeliveries, ...operations } = options;
  const { session } = useWorkerSession();
  const {
    answer: deliveries,
    state,
    refresh,
  } = useRead(JSON.stringify(session), () => loadDeliveries(session), { again: refreshKey });
  const [success, setSuccess] = useState<string | null>(null);

  useEffect(() => onState?.('deliveries', state), [onState, state]);

  const form = useDeliveryForm({
    operations: { ...DELIVERY_FORM_OPERATIONS, ...operations },
    onReceived(kind) {
      setSuccess(RECEIVED[kind]);
      if (onReceived) onReceived();
      else void refresh();
    },
    reload: refresh,
  });
  return { deliveries, success, form };
}
