/*
 * Seeds the materials and then a small history at the Aviației site: goods in stock, two requests
 * from workers and two deliveries. The catalogue rows go in first, since the later steps refer to
 * their ids. Stock, requests and deliveries pass through the materials rules with one shared
 * context, and their goods are all described by amountOf.
 */
import { sendDelivery } from '../rules/materials/deliveries';
import { approve, createRequest } from '../rules/materials/requests';
import { addToStock } from '../rules/materials/stock';
import type { Writer } from '../store';
import { DEMONSTRATION } from './ids';

const DAY = 86_400_000;
const { company: companyId, sites, workers } = DEMONSTRATION;

/** By their ids. */
const MATERIALS = {
  material_cement: { name: 'Ciment 42,5 R', unit: 'sac' },
  material_adhesive: { name: 'Adeziv gresie', unit: 'sac' },
  material_lime: { name: 'Var hidratat', unit: 'sac' },
  material_plaster: { name: 'Glet de finisaj', unit: 'găleată' },
  material_sand: { name: 'Nisip spălat', unit: 'mc' },
  material_brick: { name: 'Cărămidă 290 × 240', unit: 'palet' },
  material_rebar: { name: 'Oțel beton Ø12', unit: 'kg' },
  material_mesh: { name: 'Plasă sudată Ø6', unit: 'buc' },
  material_plywood: { name: 'Placaj de cofraj 18 mm', unit: 'mp' },
  material_nails: { name: 'Cuie 80 mm', unit: 'cutie' },
  material_membrane: { name: 'Membrană bituminoasă', unit: 'rolă' },
  material_primer: { name: 'Amorsă', unit: 'bidon' },
};

type MaterialId = keyof typeof MATERIALS;

/**
 * Quantities are kept in thousandths of the unit, so 7.5 mc of sand becomes 7500. The name and
 * unit are copied into the amount beside the id.
 */
function amountOf(materialId: MaterialId, quantity: number) {
  const { name: materialName, unit } = MATERIALS[materialId];
  return { materialId, materialName, unit, quantityMilli: quantity * 1000 };
}

export function seedMaterials(db: Writer, now: number): void {
  const context = { db, now };
  for (const [id, material] of Object.entries(MATERIALS)) db.insert('materials', { companyId, ...material }, id);

  const stock = [amountOf('material_cement', 12), amountOf('material_nails', 6), amountOf('material_rebar', 480)];
  const atAviatiei = { companyId, projectId: sites.aviatiei };
  addToStock(
    context,
    atAviatiei,
    stock.map((goods) => ({ goods, milli: goods.quantityMilli })),
  );

  // Places a request of a single item, dated one day back, and returns the result of createRequest
  // so that it can be approved.
  const ask = (workerId: string, materialId: MaterialId, quantity: number, urgency: 'normal' | 'urgent') =>
    createRequest(context, {
      ...atAviatiei,
      workerId,
      urgency,
      createdAt: now - DAY,
      items: [amountOf(materialId, quantity)],
    });
  // Just the first request is approved, which leaves Mihai's urgent one as createRequest made it.
  // Ion asks for 20 sacks where 12 were put in stock.
  approve(context, ask(workers.ion, 'material_cement', 20, 'normal'));
  ask(workers.mihai, 'material_brick', 2, 'urgent');

  sendDelivery(context, {
    ...atAviatiei,
    kind: 'transfer',
    fromName: 'Depozit Chitila',
    lines: [amountOf('material_plywood', 24), amountOf('material_nails', 4)],
  });
  // Unlike the transfer above, the order carries an expected arrival, one day from now.
  sendDelivery(context, {
    ...atAviatiei,
    kind: 'order',
    fromName: 'Materiale Nord SRL',
    expectedAt: now + DAY,
    lines: [amountOf('material_sand', 7.5), amountOf('material_mesh', 40)],
  });
}
