import { copy } from '@/i18n/copy';
import type { ToneName } from '@/theme/ink';
import { formatWorkerDate } from '@/utils/workerDate';

export type MaterialRequestStatus =
  'pending' | 'approved' | 'preparing' | 'ready' | 'delivered' | 'completed' | 'rejected' | 'cancelled';

export interface MaterialRequestItem {
  itemId: string;
  materialName: string;
  quantity: number;
  unit?: string;
  /** What was asked for stands for it where it is missing. */
  quantityDelivered?: number;
  /** All that was confirmed so far. */
  quantityReceived?: number;
}

/** A request as the backend answers it. */
export interface MaterialRequestRecord {
  _id: string;
  requestNumber?: string;
  status: MaterialRequestStatus;
  urgency: 'normal' | 'urgent' | 'critical' | null;
  createdAt: number;
  deliveredAt?: number;
  items: MaterialRequestItem[];
  /** False when the server did not list every item. */
  itemsComplete: boolean;
  /** Names the delivered content as it was read: a confirmation sends it back. */
  snapshotSemanticFingerprint: string;
}

interface StatusLook {
  label: string;
  tone: ToneName;
  caption: string;
  captionTone: ToneName;
  /** From 1 to `REQUEST_STEPS`. */
  step?: number;
}

export const REQUEST_STEPS = 5;

const LOOKS: Record<MaterialRequestStatus, StatusLook> = {
  pending: {
    label: 'Trimisă',
    tone: 'amber',
    caption: 'Trimisă · așteaptă aprobare',
    captionTone: 'neutral',
    step: 1,
  },
  approved: {
    label: 'Aprobată',
    tone: 'blue',
    caption: 'Aprobată · urmează pregătirea',
    captionTone: 'neutral',
    step: 2,
  },
  preparing: {
    label: 'Se pregătește',
    tone: 'blue',
    caption: 'Se pregătește · gata curând',
    captionTone: 'blue',
    step: 3,
  },
  ready: {
    label: 'Gata de ridicare',
    tone: 'green',
    caption: 'Gata de ridicare · ridici de la magazie',
    captionTone: 'green',
    step: 4,
  },
  delivered: { label: 'Livrată', tone: 'green', caption: 'Livrată', captionTone: 'green', step: 5 },
  completed: { label: 'Primită', tone: 'green', caption: 'Ai confirmat primirea', captionTone: 'green', step: 5 },
  rejected: { label: 'Respinsă', tone: 'red', caption: 'Respinsă de responsabil', captionTone: 'neutral' },
  cancelled: { label: 'Anulată', tone: 'neutral', caption: 'Anulată', captionTone: 'neutral' },
};

/** A newer server may know statuses that this version does not. */
const UNKNOWN: StatusLook = {
  label: 'În procesare',
  tone: 'amber',
  caption: 'Trimisă pe {{date}}',
  captionTone: 'neutral',
};

/** Whoever shows its texts looks them up. */
export const requestStatusLook = (status: string): StatusLook =>
  Object.hasOwn(LOOKS, status) ? LOOKS[status as MaterialRequestStatus] : UNKNOWN;

type Captioned = Pick<MaterialRequestRecord, 'status' | 'createdAt' | 'deliveredAt'>;

export function captionFor({ status, createdAt, deliveredAt }: Captioned, locale: string): string {
  const date = (moment: number) => formatWorkerDate(moment, undefined, locale);
  if (status === 'delivered' && deliveredAt) return copy('Livrată pe {{date}}', { date: date(deliveredAt) });
  return copy(requestStatusLook(status).caption, { date: date(createdAt) });
}
