/*
 * Draws what waits to be received on the worker's sites and opens the receipt form for it. One
 * hook supplies the list, the success text and the form: pressing a transfer or order card reaches
 * form.open, and the sheet beside the list draws whatever that form holds. Delivered requests go
 * another way, out through onConfirmRequest, and leave the list once the caller hands them back as
 * the counted option.
 */
import { View } from 'react-native';
import { fieldLayout } from '@/components/fieldWork/pieces';
import { materialSheetStyles as styles } from '@/components/materials/materialSheetStyles';
import { SectionLabel } from '@/components/SectionLabel';
import { CopyText, FontScaleText } from '@/components/text';
import { useMobileCopy } from '@/i18n';
import type { Delivery } from '@/services/materials/deliveries/delivery';
import { type SiteDeliveries, siteRequestAsWorkerRequest } from '@/services/materials/deliveries/siteDeliveries';
import type { MaterialRequestRecord } from '@/services/materials/requestRecord';
import { DeliveredRequestCard, OrderCard, TransferCard } from './DeliveryCards';
import { DeliverySheet } from './DeliverySheet';
import { type SiteDeliveriesOptions, useSiteDeliveries } from './useSiteDeliveries';

interface SiteDeliveriesSectionProps extends SiteDeliveriesOptions {
  /** Also the requests that the worker made: false where another list already offers them. */
  includeMine?: boolean;
  onConfirmRequest(request: MaterialRequestRecord): void;
}

/** What waits to be received on the worker's sites. An open form outlives the list: the worker is counting just then. */
export function SiteDeliveriesSection({ includeMine, onConfirmRequest, ...options }: SiteDeliveriesSectionProps) {
  const { form, ...state } = useSiteDeliveries(options);
  return (
    <>
      <DeliveryList {...{ ...state, includeMine, onConfirmRequest }} onReceive={form.open} />
      <DeliverySheet form={form} />
    </>
  );
}

interface DeliveryListProps extends Pick<SiteDeliveriesSectionProps, 'includeMine' | 'onConfirmRequest'> {
  /**
   * Undefined as long as no reading has answered; the list then draws the success text at most.
   */
  deliveries: SiteDeliveries | undefined;
  success: string | null;
  onReceive(delivery: Delivery): void;
}

function DeliveryList({ deliveries, success, includeMine = false, onConfirmRequest, onReceive }: DeliveryListProps) {
  const { copy } = useMobileCopy();
  // Built ahead of the early returns: confirming the last delivery empties the list at the very
  // moment its success text has to be seen.
  const told = success && (
    <FontScaleText accessibilityLiveRegion="polite" style={styles.done}>
      {copy(success)}
    </FontScaleText>
  );
  if (!deliveries) return told;
  const { transfers, orders, partial } = deliveries;
  // Filtered before the emptiness check, so that a site with nothing but the worker's own requests
  // counts as empty unless includeMine is set.
  const requests = deliveries.requests.filter(({ mine }) => includeMine || !mine);
  if (transfers.length + orders.length + requests.length === 0) return told;
  // A transfer that the worker sent himself keeps its card but is not his to receive, so the
  // heading leaves it out. With two transfers, one of them his own, plus one order and one
  // request, four cards stand under a heading that says 3.
  const count = transfers.filter(({ sentByMe }) => !sentByMe).length + requests.length + orders.length;
  return (
    <View style={fieldLayout.group}>
      <SectionLabel title={copy('De primit pe șantier · {{count}}', { count })} />
      {told}
      {transfers.map((transfer) => (
        <TransferCard
          key={transfer.transferId}
          transfer={transfer}
          onReceive={() => onReceive({ kind: 'transfer', record: transfer })}
        />
      ))}
      {orders.map((order) => (
        <OrderCard key={order.orderId} order={order} onReceive={() => onReceive({ kind: 'order', record: order })} />
      ))}
      {requests.map((request) => (
        <DeliveredRequestCard
          key={request.requestId}
          request={request}
          onConfirm={() => onConfirmRequest(siteRequestAsWorkerRequest(request))}
        />
      ))}
      {partial && <CopyText style={styles.hint}>Lista poate fi incompletă; întreabă și la birou.</CopyText>}
    </View>
  );
}
