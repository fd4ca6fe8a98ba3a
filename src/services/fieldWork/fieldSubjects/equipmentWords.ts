/*
 * Words for the category, custody, verdict and defect of equipment, each made by binding a caption
 * table to one shared lookup.
 */
import { type Captions, captionOf } from './captions';

/**
 * Anything but a non-empty string gives null. A word missing from the table is still shown, with
 * spaces for underscores: "pompa_beton" reads "pompa beton".
 */
const wordsOf = (captions: Captions) => (word: unknown) =>
  typeof word === 'string' && word !== '' ? captionOf(word, captions) : null;

export const equipmentCategoryWords = wordsOf({
  excavator: 'Excavator',
  macara: 'Macara',
  buldozer: 'Buldozer',
  automacara: 'Automacara',
  betoniera: 'Betonieră',
  generator: 'Generator',
  compresor: 'Compresor',
  schela: 'Schelă',
  nacela: 'Nacelă',
  camion: 'Camion',
  utilaj_mic: 'Utilaj mic',
  unealta_electrica: 'Sculă electrică',
  altele: 'Altele',
});

export const equipmentCustodyWords = wordsOf({ held: 'Predat', unassigned: 'Nepredat', lost: 'Pierdut' });

export const equipmentVerdictWords = wordsOf({ functional: 'Funcțional', defective: 'Defect' });

export const equipmentDefectWords = wordsOf({
  reported: 'Raportat',
  assessed: 'Evaluat',
  blocked: 'Oprit din lucru',
  repairing: 'În reparație',
  cleared: 'Rezolvat',
  scrapped: 'Casat',
});
