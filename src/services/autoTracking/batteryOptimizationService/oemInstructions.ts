/*
 * Turns the manufacturer name that a phone reports into Romanian step-by-step instructions for
 * exempting the application from battery saving. Each maker's record holds a title, an optional
 * settings target and a function that builds the steps, so the application's name is filled in
 * only when instructions are asked for. A map keyed by lower-case names picks the record, with
 * some brands sharing one, and a name it lacks gets a general text. The settings targets that are
 * packages have their activities in `MAKERS_PAGES`.
 */
import { getInstalledAppName } from '@/utils/notifications';

/** How a worker keeps the maker's phone from putting the application to sleep. */
export interface OemInstructions {
  /**
   * The brand as shown, not the key it was found by: "hmd global" gives "Nokia". For an unknown
   * maker it is the string exactly as passed in, or "Android" when that is empty.
   */
  oem: string;
  title: string;
  steps: string[];
  /** The package of the maker's own settings page, or Android's page. */
  settingsAction?: string;
}

/**
 * One maker's text without the brand label, which the lookup adds. This lets Xiaomi, Redmi and
 * POCO point to the same record.
 */
interface Maker {
  title: string;
  settingsAction?: string;
  steps(app: string): string[];
}

/**
 * An intent action, unlike the other `settingsAction` values, which are package names. Only the
 * packages have an entry in `MAKERS_PAGES`, so a lookup there tells the two kinds apart.
 */
export const IGNORE_BATTERY_OPTIMIZATION_SETTINGS = 'android.settings.IGNORE_BATTERY_OPTIMIZATION_SETTINGS';

/** The page for energy in each package that `settingsAction` names. */
export const MAKERS_PAGES: Readonly<Record<string, string>> = {
  'com.vivo.abe': 'com.vivo.applicationbehaviorengine.ui.ExcessivePowerManagerActivity',
  'com.asus.mobilemanager': 'com.asus.mobilemanager.powersaver.PowerSaverSettings',
};

const samsung: Maker = {
  title: 'Dezactivează optimizarea bateriei Samsung',
  steps: (app) => [
    'Deschide Setări → Îngrijire dispozitiv (Device Care)',
    'Apasă pe Baterie',
    'Apasă pe Limită utilizare în fundal (Background usage limits)',
    `Verifică ca "${app}" NU este în lista "Aplicații în repaus"`,
    `Adaugă "${app}" la "Aplicații care nu intră niciodată în repaus"`,
  ],
};

const xiaomi: Maker = {
  title: 'Dezactivează restricțiile de baterie Xiaomi/MIUI',
  steps: (app) => [
    'Deschide Setări → Aplicații → Gestionare aplicații',
    `Caută și selectează "${app}"`,
    'Apasă pe "Economisire baterie" → selectează "Fără restricții"',
    'Activează "Pornire automată" (Auto-start)',
    'Opțional: Setări → Baterie → Ultra economisire → dezactivat',
  ],
};

const huawei: Maker = {
  title: 'Dezactivează gestionarea automată Huawei',
  steps: (app) => [
    'Deschide Setări → Baterie → Lansare aplicații',
    `Caută "${app}" în listă`,
    'Dezactivează comutatorul "Gestionare automată"',
    'Activează manual: Lansare automată, Activitate secundară, Rulare în fundal',
  ],
};

/**
 * A function because the title carries the brand while the steps stay the same: `oppo('Realme')`
 * ends its title in "Realme".
 */
const oppo = (oem: string): Maker => ({
  title: `Dezactivează optimizarea bateriei ${oem}`,
  steps: (app) => [
    'Deschide Setări → Baterie → Gestionare baterie',
    `Selectează "${app}" → "Nu optimiza"`,
    'Deschide Setări → Aplicații → Gestionare pornire',
    `Activează "Permite activitate în fundal" pentru "${app}"`,
  ],
});

/**
 * The `settingsAction` has to stay equal to its key in `MAKERS_PAGES`, or the page can no longer
 * be found from it.
 */
const vivo: Maker = {
  title: 'Dezactivează optimizarea bateriei Vivo',
  settingsAction: 'com.vivo.abe',
  steps: (app) => [
    'Deschide Setari → Baterie → Gestionare energie fundal',
    `Gaseste "${app}" si selecteaza "Permite activitate in fundal"`,
    `In Setari → Baterie → Aplicatii cu consum ridicat → adauga "${app}"`,
  ],
};

const nokia: Maker = {
  title: 'Dezactivează optimizarea bateriei Nokia',
  settingsAction: IGNORE_BATTERY_OPTIMIZATION_SETTINGS,
  steps: (app) => [
    'Deschide Setari → Baterie → Optimizare baterie',
    `Selecteaza "Toate aplicatiile" → gaseste "${app}" → "Nu optimiza"`,
    'Daca ai DuraSpeed: Setari → Baterie → DuraSpeed → dezactiveaza',
  ],
};

const sony: Maker = {
  title: 'Dezactivează optimizarea bateriei Sony',
  settingsAction: IGNORE_BATTERY_OPTIMIZATION_SETTINGS,
  steps: (app) => [
    'Deschide Setari → Baterie → Functie adaptiva baterie',
    `Dezactiveaza "Functie adaptiva baterie" sau adauga "${app}" ca exceptie`,
    `Setari → Aplicatii → "${app}" → Baterie → Fara restrictii`,
  ],
};

const asus: Maker = {
  title: 'Dezactivează optimizarea bateriei Asus',
  settingsAction: 'com.asus.mobilemanager',
  steps: (app) => [
    'Deschide Setari → Baterie → Gestionare energie',
    `Gaseste "${app}" → debifati "Gestionare automata"`,
    `In Mobile Manager → Autostart Manager → Permite "${app}"`,
  ],
};

const anyOther: Maker = {
  title: 'Dezactivează optimizarea bateriei',
  steps: (app) => [
    'Deschide Setări → Baterie → Optimizare baterie',
    'Selectează "Toate aplicațiile" din dropdown',
    `Caută "${app}"`,
    'Selectează "Nu optimiza"',
  ],
};

/** By the name that the phone gives for its maker, in lower case. */
const MAKERS = new Map<string, { oem: string; maker: Maker }>([
  ['samsung', { oem: 'Samsung', maker: samsung }],
  ['xiaomi', { oem: 'Xiaomi', maker: xiaomi }],
  ['redmi', { oem: 'Redmi', maker: xiaomi }],
  ['poco', { oem: 'POCO', maker: xiaomi }],
  ['huawei', { oem: 'Huawei', maker: huawei }],
  ['honor', { oem: 'Honor', maker: huawei }],
  ['oppo', { oem: 'OPPO', maker: oppo('OPPO') }],
  ['realme', { oem: 'Realme', maker: oppo('Realme') }],
  ['oneplus', { oem: 'OnePlus', maker: oppo('OnePlus') }],
  ['vivo', { oem: 'Vivo', maker: vivo }],
  ['nokia', { oem: 'Nokia', maker: nokia }],
  ['hmd global', { oem: 'Nokia', maker: nokia }],
  ['sony', { oem: 'Sony', maker: sony }],
  ['asus', { oem: 'Asus', maker: asus }],
]);

/**
 * The match is exact after trimming and lower-casing: " HMD Global " finds Nokia, while a longer
 * form such as "Xiaomi Inc" falls to the general text and keeps "Xiaomi Inc" as its `oem`.
 */
export function getOemInstructions(manufacturer: string): OemInstructions {
  const found = MAKERS.get(manufacturer.toLowerCase().trim());
  // `||` and not `??`, because an empty manufacturer must also become "Android".
  const { oem, maker } = found ?? { oem: manufacturer || 'Android', maker: anyOther };
  const { title, settingsAction, steps } = maker;
  // Spreading an undefined value adds nothing, so makers without a settings target yield an object
  // that lacks the key altogether.
  return { oem, title, steps: steps(getInstalledAppName()), ...(settingsAction && { settingsAction }) };
}
