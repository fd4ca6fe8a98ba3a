export interface DisputeRow {
  _id: string;
  type?: string;
  status?: string;
  date?: number;
  createdAt?: number;
  message?: string;
  claimedHours?: number;
  recordedHours?: number;
  resolvedAt?: number;
  resolvedByName?: string;
  resolution?: string;
}

export type DisputeTone = 'pending' | 'approved' | 'rejected';

/** Whatever is not an answer counts as being handled. */
export function disputeStatusMeta(status: string | undefined): { label: string; tone: DisputeTone } {
  if (status === 'approved') return { label: 'Aprobată', tone: 'approved' };
  if (status === 'rejected') return { label: 'Respinsă', tone: 'rejected' };
  return { label: 'În analiză', tone: 'pending' };
}

export const isBeingHandled = ({ status }: DisputeRow) => disputeStatusMeta(status).tone === 'pending';
