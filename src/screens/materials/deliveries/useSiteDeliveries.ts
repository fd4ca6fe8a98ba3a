import { useEffect, useState } from 'react';
import { useRead } from '@/hooks/useRead';
import { useWorkerSession } from '@/hooks/useWorkerSession';
import { idOf } from '@/services/materials/deliveries/delivery';
import { loadSiteDeliveries } from '@/services/materials/deliveries/siteDeliveries';
import type { MaterialRequestRecord } from '@/services/materials/requestRecord';
import type { NoteList } from '../useMaterialsScreen';
import { DELIVERY_FORM_OPERATIONS, type DeliveryFormOperations, useDeliveryForm } from './useDeliveryForm';

export interface SiteDeliveriesOptions extends Partial<DeliveryFormOperations> {
  /** Each change reloads the list. */
  refreshKey: number;
  onState?: NoteList;
  /** Follows each confirmed transfer or order, and is to change the key. */
  onReceived?(): void;
  loadDeliveries?: typeof loadSiteDeliveries;
  /** A delivered request that was confirmed in its own form. */
  counted?: MaterialRequestRecord | null;
}

const RECEIVED = {
  transfer: 'Primirea e confirmată; materialul e în stocul șantierului.',
  order: 'Primirea e confirmată; materialul e în stocul șantierului. Biroul face NIR-ul.',
};

export function useSiteDeliveries(options: SiteDeliveriesOptions) {
  const { refreshKey, onState, onReceived, loadDeliveries = loadSiteDeliveries, counted, ...operations } = options;
  const { session } = useWorkerSession();
  const {
    answer: deliveries,
    state,
    refresh,
    amend,
  } = useRead(JSON.stringify(session), () => loadDeliveries(session), { again: refreshKey });
  const [success, setSuccess] = useState<string | null>(null);

  useEffect(() => onState?.('deliveries', state), [onState, state]);
  useEffect(() => {
    if (!counted) return;
    amend((list) => ({ ...list, requests: list.requests.filter(({ requestId }) => requestId !== counted._id) }));
  }, [counted, amend]);

  const form = useDeliveryForm({
    operations: { ...DELIVERY_FORM_OPERATIONS, ...operations },
    onReceived(delivery) {
      setSuccess(RECEIVED[delivery.kind]);
      // What is left of it comes with the next reading: as it stands here, it would be refused as received by another.
      const received = idOf(delivery);
      amend((list) => ({
        ...list,
        transfers: list.transfers.filter(({ transferId }) => transferId !== received),
        orders: list.orders.filter(({ orderId }) => orderId !== received),
      }));
      if (onReceived) onReceived();
      else void refresh();
    },
    reload: refresh,
  });
  return { deliveries, success, form };
}
