/*
 * Seeds the Aviației site with a bill of quantities, the amounts done against it yesterday and a
 * daily log. Chapters come from a fixed list followed by one generated per floor, and are
 * flattened into numbered lines. The recorded quantities refer to those lines by code alone, so
 * the order of chapters and works is part of the data.
 */
import { addDaysToKey, getRomaniaDayStart, toRomaniaDateKey } from '@/utils/romaniaDay';
import type { Writer } from '../store';
import { DEMONSTRATION } from './ids';

const { company: companyId, sites, workers } = DEMONSTRATION;

/**
 * With a unitMultiplier, one counted unit stands for that many of the named unit; when left out it
 * is 1.
 */
type Work = readonly [description: string, unit: string, contracted: number, unitMultiplier?: number];

const CHAPTERS: Readonly<Record<string, readonly Work[]>> = {
  'Terasamente și fundații': [
    ['Săpătură mecanică în teren mijlociu', 'mc', 1850, 100],
    ['Săpătură manuală la fundații', 'mc', 64],
    ['Umplutură compactată cu balast', 'mc', 420],
    ['Beton de egalizare C8/10', 'mc', 38],
    ['Armătură la radier', 'kg', 24_500],
    ['Beton în radier C25/30', 'mc', 310],
    ['Hidroizolație la fundații', 'mp', 560],
  ],
  'Construcții metalice': [['Confecții metalice la balustrade', 'kg', 1900]],
};

const FLOORS = ['parter', 'etaj 1', 'etaj 2', 'etaj 3', 'etaj 4', 'etaj 5'];
const WORK_OF_A_FLOOR: readonly Work[] = [
  ['Cofraj la stâlpi și grinzi', 'mp', 380],
  ['Armătură la stâlpi și grinzi', 'kg', 6200],
  ['Beton în planșeu C25/30', 'mc', 72],
  ['Zidărie de cărămidă de 25 cm', 'mc', 54],
  ['Tencuială interioară', 'mp', 940],
  ['Șapă de ciment', 'mp', 410],
];

export function seedSiteRecords(db: Writer, now: number): void {
  const chapters = [
    ...Object.entries(CHAPTERS),
    ...FLOORS.map((floor) => {
      // The floor is added to the description, since the same six works repeat on all floors.
      const works = WORK_OF_A_FLOOR.map(([name, ...rest]): Work => [`${name}, ${floor}`, ...rest]);
      return [`Structură și finisaje, ${floor}`, works] as const;
    }),
  ];
  // Codes are the one-based places of chapter and work, padded to two digits. Excavation is
  // chapter 0, place 0, so 01.01, and its 1850 mc counted by 100 gives 1850 * 1000 / 100 = 18,500
  // thousandths, or 18.5 units.
  const lines = chapters.flatMap(([chapterName, works], chapter) =>
    works.map(([description, unit, contracted, unitMultiplier = 1], place) => ({
      lineCode: `${String(chapter + 1).padStart(2, '0')}.${String(place + 1).padStart(2, '0')}`,
      ...{ description, chapterName, unit, unitMultiplier },
      contractedMilli: (contracted * 1000) / unitMultiplier,
    })),
  );
  db.insert('estimates', { projectId: sites.aviatiei, versionLabel: 'Deviz v3', isInForce: true, lines });

  const yesterday = addDaysToKey(toRomaniaDateKey(now), -1);
  // Keys must match the generated codes, and adding a work or chapter higher up would point them
  // at other lines. 03.03 is the ground floor's slab concrete, since two fixed chapters come
  // before the floors: 24,000 of its 72,000 thousandths are done.
  const done = { '01.01': 12_500, '01.06': 140_000, '03.03': 24_000 };
  for (const [lineCode, quantityDeltaMilli] of Object.entries(done)) {
    db.insert('siteQuantities', {
      ...{ companyId, workerId: workers.vasile, projectId: sites.aviatiei, lineCode, quantityDeltaMilli },
      ...{ dayKey: yesterday, photoStorageIds: [], operationKey: `office:${lineCode}`, recordedAt: now },
    });
  }
  db.insert('dailyLogs', {
    ...{ companyId, workerId: workers.ion, projectId: sites.aviatiei, operationId: 'field_daily_log:demonstration' },
    ...{ date: getRomaniaDayStart(yesterday), createdAt: now - 16 * 3_600_000 },
    ...{ weather: 'partly_cloudy', temperature: 14 },
    workDescription: 'Am cofrat trei stâlpi la etajul 2 și am curățat panourile pentru mâine.',
    issues: 'Lipsesc distanțieri pentru armătură.',
  });
}
