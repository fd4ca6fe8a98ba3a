import { type MutationContext, refusal } from '../../define';
import type { Document, Reader } from '../../store';

/** A material as somebody named it; the id is the catalogue's. */
export interface Goods {
  materialName: string;
  unit: string;
  materialId?: string;
}

declare module '../../schema' {
  interface Tables {
    /** A company's catalogue. */
    materials: { companyId: string; name: string; unit: string };
    /** What a site has of one material, in thousandths of its unit. */
    siteStock: { companyId: string; projectId: string; goodsKey: string; quantityMilli: number } & Goods;
    /** What workers say that they have used. */
    materialUse: OfWorker &
      Required<Goods> & {
        projectId: string;
        taskId?: string;
        quantityMilli: number;
        occurredAt: number;
        occurredOnDayKey: string;
        state: 'applied' | 'pending_reconciliation' | 'set_aside';
        resolutionReason?: string;
      };
  }
}

const MOST_MILLI = 1_000_000_000_000;

/** Whole thousandths of a quantity that came as a decimal number, or a refusal with this code. */
export function milliOf(quantity: number, code: string): number {
  const milli = Math.round(quantity * 1000);
  if (!(milli >= 0 && milli <= MOST_MILLI && milli / 1000 === quantity)) {
    throw refusal(code, 'A quantity has at most three decimals and is never negative');
  }
  return milli;
}

/** A typed name that stands in the catalogue means the catalogue's material. */
function keyOf(db: Reader, companyId: string, { materialId, materialName, unit }: Goods): string {
  const plain = (text: string) => text.trim().toLocaleLowerCase('ro');
  const candidates = db.all('materials', (one) => one.companyId === companyId && one.unit === unit);
  const known =
    candidates.find(({ _id }) => _id === materialId) ??
    candidates.find(({ name }) => plain(name) === plain(materialName));
  return known?._id ?? `${plain(materialName)}|${unit}`;
}

export function stockOf(db: Reader, place: { companyId: string; projectId: string }, goods: Goods) {
  const goodsKey = keyOf(db, place.companyId, goods);
  return db.first('siteStock', (one) => one.projectId === place.projectId && one.goodsKey === goodsKey);
}

function changeStock(
  { db }: MutationContext,
  place: { companyId: string; projectId: string },
  goods: Goods,
  by: number,
) {
  const { companyId, projectId } = place;
  const known = stockOf(db, place, goods);
  if (known) return db.patch('siteStock', known._id, { quantityMilli: known.quantityMilli + by });
  const { materialId, materialName, unit } = goods;
  const goodsKey = keyOf(db, companyId, goods);
  return db.insert('siteStock', {
    companyId,
    projectId,
    goodsKey,
    materialId,
    materialName,
    unit,
    quantityMilli: by,
  });
}

/** Takes what was declared out of the stock, oldest first, as far as it goes. */
export function settleUse(context: MutationContext, projectId: string): void {
  const { db } = context;
  for (const use of db.all(
    'materialUse',
    (one) => one.projectId === projectId && one.state === 'pending_reconciliation',
  )) {
    if ((stockOf(db, use, use)?.quantityMilli ?? 0) < use.quantityMilli) continue;
    changeStock(context, use, use, -use.quantityMilli);
    db.patch('materialUse', use._id, { state: 'applied' });
  }
}

export function addToStock(
  context: MutationContext,
  place: { companyId: string; projectId: string },
  arrived: readonly { goods: Goods; milli: number }[],
): void {
  for (const { goods, milli } of arrived) if (milli > 0) changeStock(context, place, goods, milli);
  settleUse(context, place.projectId);
}

/** How much is still to arrive before a waiting declaration can be taken out of the stock. */
export const shortfallOf = (db: Reader, use: Document<'materialUse'>) =>
  use.state === 'pending_reconciliation' ? use.quantityMilli - (stockOf(db, use, use)?.quantityMilli ?? 0) : undefined;
