import { refusal } from '../define';
import type { Document, Reader } from '../store';

interface EstimateLine {
  lineCode: string;
  description: string;
  chapterName: string;
  unit: string;
  /** The line counts by so many units. */
  unitMultiplier: number;
  /** In thousandths, as all quantities. */
  contractedMilli: number;
}

declare module '../schema' {
  interface Tables {
    estimates: { projectId: string; versionLabel: string; isInForce: boolean; lines: EstimateLine[] };
    /** What a site has done of its estimate. */
    siteQuantities: {
      companyId: string;
      workerId: string;
      projectId: string;
      lineCode: string;
      /** The Romanian day of the work. */
      dayKey: string;
      quantityDeltaMilli: number;
      note?: string;
      photoStorageIds: string[];
      operationKey: string;
      recordedAt: number;
    };
  }
}

/** Null for a site without one. */
export function estimateInForce(db: Reader, projectId: string): Document<'estimates'> | null {
  const [estimate, second] = db.all('estimates', (one) => one.projectId === projectId && one.isInForce);
  if (second) throw refusal('finance_deviz_two_in_force', 'Șantierul are două devize în vigoare. Biroul le verifică.');
  return estimate ?? null;
}

export function executedOf(db: Reader, projectId: string, lineCode: string): number {
  return db
    .all('siteQuantities', (one) => one.projectId === projectId && one.lineCode === lineCode)
    .reduce((sum, { quantityDeltaMilli }) => sum + quantityDeltaMilli, 0);
}
