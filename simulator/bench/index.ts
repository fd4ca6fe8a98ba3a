// The session store reads the backend's address when it is loaded.
import '@/services/offlineSync/testing/backendAddress';
import { measureSensingTick } from './activityMeasures';
import { measureIdleWake, measureSealing } from './agentRoadMeasures';
import { measureFieldActionClaim } from './agentStoreMeasures';
import { startApplication } from './application';
import type { Measure } from './compare';
import { measureKeystroke } from './conversationMeasures';
import { measureJournalFlush } from './diagnosticsMeasures';
import { measureEvidence } from './evidenceMeasures';
import { measureFirm } from './firmMeasures';
import { measureHome } from './homeMeasures';
import { measureHours } from './hourMeasures';
import { measureCalendarMonth, measureSampleGrouping } from './hoursMeasures';
import { measureKiosk } from './kioskMeasures';
import { measureHistoryPage, measureReadyOutbox, measureVisit } from './ledgerMeasures';
import { measureReadyQuantities } from './quantityMeasures';
import { measureRecovery } from './recoveryMeasures';
import { measureRestore } from './restoreMeasures';
import { measureIdleSafetyPass } from './safetyMeasures';
import { measureStart } from './startMeasures';
import { measureDrain, measureIdlePass } from './syncMeasures';
import { measureYear } from './yearMeasures';

/**
 * A reference of zero gives infinity for anything measured, which is above every finite goal.
 */
const ratioOf = ({ measured, reference }: Measure) => measured / reference;

/**
 * Runs the measures strictly one after another, since two at once would slow each other. Those in
 * the list share one application; it is closed before the remaining ones, among which are those
 * that start simulators and browsers of their own.
 */
export async function measureAll(): Promise<Measure[]> {
  const application = await startApplication();
  const measures: Measure[] = [];
  for (const measure of [
    // It lasts half a second: after a large ledger the process would clear up for as long, and slow the long list only.
    measureSampleGrouping,
    measureVisit,
    measureReadyOutbox,
    measureHistoryPage,
    measureCalendarMonth,
    measureIdlePass,
    measureDrain,
    measureFieldActionClaim,
    measureIdleWake,
    measureSealing,
    measureEvidence,
    measureIdleSafetyPass,
    measureJournalFlush,
    measureReadyQuantities,
    measureRecovery,
    measureRestore,
    measureKiosk,
    measureSensingTick,
    measureYear,
  ]) {
    // A measure that throws ends the whole run, and the results gathered so far are not returned.
    measures.push(...(await measure()));
  }
  await application.close();
  return [
    ...measures,
    ...(await measureKeystroke()),
    ...(await measureFirm()),
    ...(await measureHome()),
    ...(await measureHours()),
    ...(await measureStart()),
  ];
}

/**
 * The ratio is rounded for reading only. One of 1.504 against a goal of 1.5 is printed as 1.50,
 * yet `findMissedGoals` counts it as missed, as it compares the exact value.
 */
export function toTable(measures: readonly Measure[]): string {
  // Figures with a unit are cut to three digits, 12.3456 ms to 12.3 ms. Those without one are
  // counts and are printed whole.
  const figure = (value: number, unit: string) => (unit ? `${value.toPrecision(3)} ${unit}` : String(value));
  const rows = measures.map((measure) => [
    measure.name,
    figure(measure.measured, measure.unit),
    `${measure.referenceName}: ${figure(measure.reference, measure.unit)}`,
    ratioOf(measure).toFixed(2),
    `≤ ${measure.goal}`,
  ]);
  const header = ['Measured', '', 'Against', 'Ratio', 'Goal'];
  // The second row is the one Markdown needs under a header; its colons align the figures to the
  // right.
  return [header, ['---', '--:', '---', '--:', '--:'], ...rows].map((cells) => `| ${cells.join(' | ')} |`).join('\n');
}

/** What costs nothing at all did not run. */
export function findMissedGoals(measures: readonly Measure[]): string[] {
  // Reaching the goal exactly is enough: 3 ms against 2 ms is 1.5 and passes a goal of 1.5, while
  // 3.2 ms is 1.6 and misses it. The test for zero comes first, because a ratio of 0 would pass.
  const isMissed = (measure: Measure) => measure.measured === 0 || ratioOf(measure) > measure.goal;
  return measures.filter(isMissed).map(({ name }) => name);
}
