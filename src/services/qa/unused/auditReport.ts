/*
 * Turns a finished privacy audit into a plain Romanian text, and lends its date formatting to the
 * scenario reports. It reads the audit without fetching or changing anything.
 */
import type { PrivacyAudit } from './privacyAuditService';

const LONGEST_WHOLE_ID = 12;

/**
 * The language is fixed, but the time zone is that of the device, so the same moment can print as
 * different days.
 */
export const toRomanianDate = (moment: number) => new Date(moment).toLocaleDateString('ro-RO');
export const toRomanianDateTime = (moment: number) => new Date(moment).toLocaleString('ro-RO');

/**
 * Twelve characters still pass whole; the 13 of 'worker_123456' become 'work...3456'.
 */
const shorten = (id: string) => (id.length > LONGEST_WHOLE_ID ? `${id.slice(0, 4)}...${id.slice(-4)}` : id);

/** For a person who asks what is held of a worker. Always in Romanian, as it may go into a file. */
export function generateReadableReport(audit: PrivacyAudit): string {
  const { summary, dataInventory, workSites, privacySettings } = audit;
  const { oldestData, newestData } = summary;
  // Both ends are needed: a null or 0 at either one gives 'Fără date' for the whole period.
  const period = oldestData && newestData ? [oldestData, newestData].map(toRomanianDate).join(' - ') : 'Fără date';
  const sites = workSites.map(({ name, radius }) => `- ${name} (rază: ${radius}m)`);
  // Empty strings become blank lines in the joined text, so the order of this array is the layout.
  return [
    'RAPORT AUDIT CONFIDENȚIALITATE - Orvanta',
    '='.repeat(47),
    `Data generării: ${toRomanianDateTime(audit.generatedAt)}`,
    `ID Muncitor: ${shorten(audit.workerId)}`,
    '',
    `CONFORMITATE GDPR: ${summary.privacyCompliant ? 'DA ✓' : 'NU ✗'}`,
    '',
    'SUMAR DATE:',
    `- Total puncte de date: ${summary.totalDataPoints}`,
    `- În zona de lucru: ${summary.dataPointsInsideBoundary}`,
    `- În afara zonei: ${summary.dataPointsOutsideBoundary}`,
    `- Perioada: ${period}`,
    '',
    'INVENTAR DATE:',
    `- Sesiuni de lucru: ${dataInventory.workSessions}`,
    `- Puncte GPS: ${dataInventory.locationHistory}`,
    `- Mostre activitate: ${dataInventory.activitySamples}`,
    '',
    'ZONE DE LUCRU CONFIGURATE:',
    ...(sites.length > 0 ? sites : ['Nicio zonă configurată']),
    '',
    'SETĂRI CONFIDENȚIALITATE:',
    `- Rază geofence: ${privacySettings.geofenceRadius}m`,
    `- Urmărire activată: ${privacySettings.trackingEnabled ? 'Da' : 'Nu'}`,
    `- Retenție date: ${privacySettings.dataRetentionDays} zile`,
  ]
    .join('\n')
    .trim();
}
