/*
 * Checks who may open the diagnostic screen, and that the file it exports explains the user's own
 * visit without giving away ids, tokens, places or the colleague who had the phone before. The
 * first test fills `ofIon` with what he leaves behind, and the second searches the export for it
 * after the phone has changed hands. The third one kills the application and looks for the trail
 * from before. All run on one phone and need this order.
 */
import { readdir, readFile } from 'node:fs/promises';
import { join } from 'node:path';
import { fileURLToPath } from 'node:url';
import { until } from '@simulator/testing/until';
import { storageOf } from '@/platform/node/storageOf';
import type { DiagnosticBundle } from '@/services/diagnostics/bundle/collect';
import { AWAY, DEMONSTRATION, MINUTE, phoneInBrowser } from './phone';

const { ion, elena } = DEMONSTRATION.workers;
const { aviatiei } = DEMONSTRATION.sites;
const SEND_ATTENDANCE = 'attendanceMobileIngest:ingestBatch';

const phone = phoneInBrowser();
const { part, button } = phone;
const text = (words: string | RegExp) => phone.page.getByText(words).first();
/**
 * Read from the phone's secure store on disk, so it gives the token of whoever is signed in at
 * that moment.
 */
const heldToken = () => storageOf(join(phone.folder, 'phone')).secureStore.getItem('session_token');

/** What Ion leaves on the phone, and nobody after him may be given. */
const ofIon: string[] = [ion];

/** Where Ion and Elena were, if the text tells it to a hundred metres. The seconds of a time look like degrees. */
function placesIn(shared: string) {
  // Takes numbers with three or more decimals. In "12:05:44.426" the 44.426 follows a digit and a
  // colon and is skipped, whereas after a space it would count as degrees.
  const numbers = (shared.match(/(?<!\d:|[\d.])\d+\.\d{3,}/g) ?? []).map(Number);
  // A thousandth of a degree of latitude is about 111 metres.
  const isTold = (degrees: number) => numbers.some((number) => Math.abs(number - degrees) < 0.001);
  const { location } = phone.office.listProjects().find(({ _id }) => _id === aviatiei)!;
  // A place counts as told only if both its latitude and its longitude are found; one number alone
  // may be a coincidence.
  return [AWAY, { latitude: location.lat, longitude: location.lng }].filter(
    ({ latitude, longitude }) => isTold(latitude) && isTold(longitude),
  );
}

/** Opens the screen by its link, exports, and answers the shared text. */
async function exportFromDebugScreen(): Promise<string> {
  await phone.openLink('kestrane://debug');
  const before = phone.control.share.shared().length;
  // Wet fingers tap twice.
  await button('Exportă diagnosticul').dblclick();
  await text('Export reușit').waitFor();
  const [path] = /file:\S+/.exec((await text('Bundle salvat:').textContent()) ?? '')!;
  await button('OK').click();
  const shares = phone.control.share.shared();
  // The double tap must lead to one share, not two.
  expect(shares).toHaveLength(before + 1);
  // The first share is compared with the file just saved, so the newest is expected at the front
  // of the list.
  const shared = phone.control.share.textOf(shares[0]!.number);
  expect(shared).toBe(await readFile(fileURLToPath(path), 'utf8'));
  return shared;
}

test('a worker is not shown the phone from within', async () => {
  await phone.beginShift(ion);
  phone.standOn(aviatiei);
  await phone.pass(10 * MINUTE);
  await phone.entry(ion, ({ operationalState }) => operationalState === 'active');

  await phone.openLink('kestrane://debug');
  await text('Acces restricționat').waitFor();
  expect(await text('Coordonate').count()).toBe(0);

  // His departure stays on the phone when he gives it away.
  phone.office.addFault({ target: SEND_ATTENDANCE, fault: { do: 'fail' } });
  phone.leave();
  await phone.passUntil(async () => expect((await phone.ledger()).entries[0]!.check_out_ts).toBeTruthy(), 5 * MINUTE);
  const { entries, outbox } = await phone.ledger();
  // Collected before the phone is handed on, while his token is still the one in the store.
  ofIon.push(
    (await heldToken())!,
    ...entries.flatMap(({ entry_id, check_in_ts, check_out_ts }) => [
      entry_id,
      String(check_in_ts),
      String(check_out_ts),
    ]),
    ...outbox.map(({ outbox_id }) => outbox_id),
  );
});

test('a manager sees her visit, and sends on what explains it and nothing of the colleague before her', async () => {
  // The dividing line: anything in the export with an earlier time comes from the colleague before
  // her.
  const handedAt = phone.control.time.now();
  await phone.handTo(elena);
  await phone.consent();
  await until(async () => {
    const next = button(/^(OK|Continuă|Am înțeles, începe)$/).last();
    // The number of introductory dialogs is left open. A missing button is ignored, and the rounds
    // end once the home screen is visible.
    await next.click({ timeout: 500 }).catch(() => undefined);
    expect(await part('home-ready-anchor').isVisible()).toBe(true);
  });
  phone.standOn(aviatiei);
  await part('tab-pontaj').click();
  await text('Ești la Bloc de locuințe Aviației').waitFor();
  await part('check-in-btn').click();
  await phone.waitForCheckIn('Check-in reușit!');
  await button('OK').click();

  const shared = await exportFromDebugScreen();
  await text('Bloc de locuințe Aviației').waitFor();
  const bundle: DiagnosticBundle = JSON.parse(shared);
  // Her id may appear only in its masked form, while the site of her visit is given in full.
  expect(bundle.activeSession).toMatchObject({ workerId: 'w***iu', projectId: aviatiei });
  expect(bundle.sync.status).toMatchObject({ foreignWorkerPreservedRowsCount: expect.any(Number) });
  expect(bundle.diagnosticData.qaTruthSnapshot?.localSession).toMatchObject({ projectId: aviatiei });

  // Her own id and token are searched for too, because the export must not contain them either.
  const given = [...ofIon, elena, (await heldToken())!].filter((secret) => shared.includes(secret));
  expect(given).toEqual([]);
  // What has no name on it is told apart by its time.
  const { automation, diagnosticData } = bundle;
  const times = [
    ...diagnosticData.runtimeBreadcrumbs.map(({ ts }) => ts),
    ...automation.recentOperationTimelines.map(({ startedAt }) => startedAt),
    ...(automation.startupTraceSummary?.recentEntries ?? []).map(({ ts }) => ts),
  ];
  // Without this, an export that holds no times at all would pass the next check.
  expect(times.length).toBeGreaterThan(3);
  expect(times.filter((time) => time < handedAt)).toEqual([]);
  expect(placesIn(shared)).toEqual([]);
});

test('after a kill the trail of screens and links is still there, without the token of a link', async () => {
  const token = 'Zk3tq0RJ1xw8';
  const events = join(phone.folder, 'phone', 'documents', 'diagnostics', 'runtime-events');
  // A file may disappear between the listing and the reading. It then counts as empty instead of
  // failing the round.
  const journal = async () =>
    Promise.all((await readdir(events)).map((name) => readFile(join(events, name), 'utf8').catch(() => '')));
  await phone.openLink(`kestrane://invite/${token}`);
  // The link must be in the files before the kill, or its absence later would prove nothing about
  // the restart.
  await until(async () => expect((await journal()).join()).toContain('kestrane://invite/'));
  const killedAt = phone.control.time.now();
  await phone.kill();
  await phone.open();
  await part('home-ready-anchor').waitFor();

  const shared = await exportFromDebugScreen();
  const { runtimeBreadcrumbs } = (JSON.parse(shared) as DiagnosticBundle).diagnosticData;
  // Entries up to the kill can only come from the process that has ended, so they must have been
  // read back from the phone.
  const earlier = runtimeBreadcrumbs.filter(({ ts }) => ts <= killedAt);
  expect(earlier.map(({ event }) => event)).toEqual(
    expect.arrayContaining(['route_visibility_changed', 'deep_link_transport']),
  );
  // The link itself remains recognisable, with a mark in the place of its token.
  expect(shared).toContain('kestrane://invite/[REDACTED]');
  expect([token, (await heldToken())!].filter((secret) => shared.includes(secret))).toEqual([]);
});
