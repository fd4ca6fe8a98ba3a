/*
 * Inserts the firm's list of materials, each with a name and the unit it is counted in, under the
 * ids that key the constant.
 */
import type { Writer } from '../store';
import { DEMONSTRATION } from './ids';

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

export function seedMaterialCatalog(db: Writer): void {
  // The key becomes the row id, so renaming one changes the id under which the material is found.
  // The company is added here, which keeps the constant free of it.
  for (const [id, material] of Object.entries(MATERIALS)) {
    db.insert('materials', { companyId: DEMONSTRATION.company, ...material }, id);
  }
}
