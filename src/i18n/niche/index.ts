/*
 * Collects the industries under their ids and picks words from them: `getNicheTerms` chooses the
 * vocabulary, which a caller then hands to `getRoleLabel`. Both accept a missing or unknown value
 * and fall back to a usable word.
 */
import { ADMINISTRATIV } from './administrativ';
import { CONSTRUCTII } from './constructii';
import { CURATATORIE } from './curatatorie';
import type { NicheId, NicheTerms } from './defineNiche';
import { PENSIUNI } from './pensiuni';
import { RESTAURANTE } from './restaurante';

export type { NicheId, NicheTerms };
export { ADMINISTRATIV, CONSTRUCTII, CURATATORIE, PENSIUNI, RESTAURANTE };

export const NICHE_MAP: Readonly<Record<NicheId, NicheTerms>> = {
  constructii: CONSTRUCTII,
  administrativ: ADMINISTRATIV,
  restaurante: RESTAURANTE,
  pensiuni: PENSIUNI,
  curatatorie: CURATATORIE,
};

export const ALL_NICHES = Object.keys(NICHE_MAP) as readonly NicheId[];

/** The vocabulary of an industry; that of construction for any other id. */
export function getNicheTerms(id?: string | null): NicheTerms {
  // `hasOwn` keeps an id such as 'toString' from finding an inherited member.
  return id && Object.hasOwn(NICHE_MAP, id) ? NICHE_MAP[id as NicheId] : CONSTRUCTII;
}

/**
 * A custom label wins over the role, but an empty one counts as none.
 */
export function getRoleLabel(terms: NicheTerms, role?: string | null, customLabel?: string | null): string {
  if (customLabel) return customLabel;
  if (!role) return terms.worker.singular;
  const systemRoles: Readonly<Record<string, string>> = terms.systemRoleLabels;
  // Worker roles go first, since 'sef_santier' stands in both groups. A code known to neither is
  // shown with spaces: 'operator_de_macara' gives "operator de macara".
  return (
    terms.workerRoles.find(({ value }) => value === role)?.label ||
    (Object.hasOwn(systemRoles, role) && systemRoles[role]) ||
    role.replaceAll('_', ' ')
  );
}
