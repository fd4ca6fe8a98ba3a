/*
 * Follows one diagnostics incident of a worker from his phone to the office. Flipping the
 * background location permission raises it, resolves it and raises it again, and its incidentId
 * has to stay the same throughout. What the office holds is read through phone.office, while what
 * still waits is read from the phone's own key-value store. The steps run on one phone and build
 * on each other, so their order matters.
 */
import { dirname, join } from 'node:path';
import { createKeyValueStore } from '@/platform/keyValue/keyValue.node';
import { storageOf } from '@/platform/node/storageOf';
import type { DiagnosticsIncident } from '@/services/diagnostics/incidents/incident';
import { DEMONSTRATION, MINUTE, phoneInBrowser } from './phone';

const { ion, andrei } = DEMONSTRATION.workers;
const { aviatiei } = DEMONSTRATION.sites;

const phone = phoneInBrowser();

const received = (workerId: string) =>
  phone.office
    .listEvidenceRecords({ workerId, kind: 'incident' })
    .map(({ incident }) => incident as DiagnosticsIncident);
/**
 * toMatchObject compares the length of an array too, so this waits for exactly one incident, not
 * for one among several.
 */
const hears = (expected: Partial<DiagnosticsIncident>) =>
  phone.passUntil(() => expect(received(ion)).toMatchObject([expected]));
const allow = (status: 'granted' | 'denied') => phone.control.permissions.set('locationBackground', status);

const keyValue = createKeyValueStore(() => join(phone.folder, 'phone', 'keyValue'));

async function waitingOnThePhone(): Promise<DiagnosticsIncident[]> {
  const { incidentsByKey } = JSON.parse((await keyValue.getItem('@diagnostics_incident_queue_v1'))!);
  return Object.values<DiagnosticsIncident>(incidentsByKey).filter(({ unsynced }) => unsynced);
}

test('a phone that can write no file records attendance; the office learns when one cannot, also of what it found offline', async () => {
  const { fileSystem } = storageOf(join(phone.folder, 'phone'));
  const earlier = `${fileSystem.documentsDirectory()}diagnostics/runtime-events/runtime_1.jsonl`;
  await fileSystem.makeDirectory(dirname(earlier));
  await fileSystem.writeText(earlier, '{"event":"earlier"}\n');
  const fault = { store: 'files', effect: 'fail' } as const;
  // Reads fail only under diagnostics/, whereas the write fault names no path and so is not
  // limited to that folder.
  phone.control.storage.setFaults([
    { ...fault, operation: 'read', matching: 'diagnostics/' },
    { ...fault, operation: 'write' },
  ]);
  await phone.beginShift(ion);
  phone.standOn(aviatiei);
  await phone.pass(20 * MINUTE);
  await phone.entry(ion, ({ operationalState }) => operationalState === 'active');
  expect([received(ion), await fileSystem.readText(earlier)]).toEqual([[], '{"event":"earlier"}\n']);
  phone.control.storage.setFaults([]);

  allow('denied');
  await hears({ reasonCode: 'permission_background_missing', status: 'open' });
  const [{ incidentId }] = received(ion) as [DiagnosticsIncident];
  allow('granted');
  await hears({ incidentId, status: 'resolved' });
  // Taken once the incident is resolved, as the baseline that the offline occurrence has to exceed
  // later.
  const [{ occurrences }] = received(ion) as [DiagnosticsIncident];

  phone.control.network.disconnect();
  allow('denied');
  await phone.passUntil(async () => expect(await waitingOnThePhone()).toMatchObject([{ incidentId, status: 'open' }]));
  await phone.kill();
  allow('granted');
  phone.control.network.connect();
  await phone.handTo(andrei);
  // Something of Andrei's own has to arrive first, otherwise the empty list below could merely
  // mean that nothing was sent yet.
  await phone.passUntil(() => expect(phone.office.readEvidence({ workerId: andrei }).received.runtimeHealth).toBe(1));
  expect(received(andrei)).toEqual([]);

  await phone.handTo(ion);
  // A higher count shows that the offline finding arrived, and the single id after it that no
  // second incident was made.
  await phone.passUntil(() => expect(received(ion)[0]!.occurrences).toBeGreaterThan(occurrences));
  expect(received(ion).map((incident) => incident.incidentId)).toEqual([incidentId]);

  const panel = await phone.browser.newPage({ viewport: { width: 1500, height: 1400 } });
  await panel.goto(phone.simulator.panelAddress);
  await panel.getByRole('button', { name: 'The office' }).click();
  const card = panel.getByRole('region', { name: "The phone's health" });
  await card.getByText('tracking engine blocked: permission background missing').waitFor();
});
