/*
 * Pins how industry ids and role codes turn into words, with wrong case, empty values and
 * inherited names such as 'constructor' among the inputs, and checks in every industry that
 * derived words equal their source.
 */
import { ADMINISTRATIV, ALL_NICHES, CONSTRUCTII, getNicheTerms, getRoleLabel, PENSIUNI } from '.';

test.each([
  ['pensiuni', PENSIUNI],
  ['Pensiuni', CONSTRUCTII],
  ['toString', CONSTRUCTII],
  ['', CONSTRUCTII],
  [undefined, CONSTRUCTII],
])('a company of the industry %p', (id, terms) => {
  expect(getNicheTerms(id)).toBe(terms);
});

// An empty custom label falls through to the role. 'maistru' is no worker role, so its label comes
// from the system roles.
test.each([
  [PENSIUNI, 'sef_santier', 'Șefa', 'Șefa'],
  [PENSIUNI, 'sef_santier', '', 'Administrator'],
  [ADMINISTRATIV, 'maistru', null, 'Team Lead'],
  [CONSTRUCTII, 'electrician', null, 'Electrician'],
  [CONSTRUCTII, 'operator_de_macara', null, 'operator de macara'],
  [CONSTRUCTII, 'constructor', null, 'constructor'],
  [PENSIUNI, null, null, 'Personal'],
])('%#: the role %p', (terms, role, customLabel, label) => {
  expect(getRoleLabel(terms, role, customLabel)).toBe(label);
});

test('words that follow from others do so in every industry', () => {
  for (const id of ALL_NICHES) {
    const terms = getNicheTerms(id);
    expect(terms.niche.id).toBe(id);
    expect(terms.nav.projects).toEqual({ label: terms.project.plural, description: terms.project.siteActive });
    expect(terms.systemRoleLabels.muncitor).toBe(terms.worker.singular);
    // Another industry that gains safety lists must be admitted here.
    expect(Boolean(terms.ssm)).toBe(id === 'constructii');
  }
});
