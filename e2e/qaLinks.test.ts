import { readdir, readFile } from 'node:fs/promises';
import { join } from 'node:path';
import { until } from '@simulator/testing/until';
import { DEMONSTRATION, MINUTE, phoneInBrowser } from './phone';

const { ion, elena } = DEMONSTRATION.workers;
const { aviatiei } = DEMONSTRATION.sites;

const phone = phoneInBrowser();
const { part, button } = phone;
const text = (words: string | RegExp) => phone.page.getByText(words).first();

const question = () => text(/^Rulezi testul/);

/** Both roads: the application's own "qa" screen, and any other page of it. */
const PLACES = ['qa', 'pontaj'];
/**
 * The scenario goes in unescaped, so one such as
 * "attendance_support_surface&surface=consent_missing" brings a further parameter of its own
 * along.
 */
const linkTo = (place: string, scenario: string, runId: string) =>
  `kestrane://${place}?qa_scenario=${scenario}&qa_release=1&runId=${runId}&projectId=${aviatiei}&projectName=Bloc`;

const diagnostics = join(phone.folder, 'phone', 'documents', 'diagnostics');
/**
 * A folder that cannot be read counts as no runs, so this also answers with [] before the first
 * run has created it.
 */
const runs = () => readdir(join(diagnostics, 'qa-runs')).catch(() => []);
const manifestOf = async (runId: string) =>
  JSON.parse(await readFile(join(diagnostics, 'qa-runs', runId, 'manifest.json'), 'utf8'));

/** What a link must not touch. */
async function state() {
  const { entries, outbox } = await phone.ledger();
  const { entries: visits, ...core } = { entries, ...(await phone.control.attendanceCore.projection()) };
  return {
    visits: visits.map(({ entry_id, check_out_ts }) => [entry_id, check_out_ts]),
    sent: outbox.length,
    onServer: phone.office.listEntries({ workerId: ion }).length,
    blocking: core.blockingReasonCode,
    mode: core.mode,
    isTracking: core.trackingEnabled,
    shown: core.activeSession?.projectId,
    runs: await runs(),
  };
}

test('no link changes anything on the phone of a worker, with the application open or closed', async () => {
  await phone.beginShift(ion);
  const before = await state();
  // With no visit and tracking on, a link that checked in or stopped the tracking would show in
  // the comparison at the end.
  expect(before).toMatchObject({ visits: [], runs: [], isTracking: true });
  const scenarios = [
    'attendance_manual_checkin',
    'attendance_server_bootstrap',
    'attendance_support_surface&surface=consent_missing',
    'attendance_support_surface&surface=scope_assignment_empty',
    'attendance_forensic_export',
  ];
  for (const scenario of scenarios) {
    for (const place of PLACES) {
      await phone.openLink(linkTo(place, scenario, 'of-ion'));
      await part('tab-home').waitFor();
    }
  }
  await phone.openLink('kestrane://automation/run?preset=PREFIELD-ENTRY-BASE');
  await text('Ecran intern').waitFor();
  // Killing the application before each link makes the link itself start it, which is a different
  // way in from the loop above.
  for (const place of PLACES) {
    await phone.kill();
    await phone.openLink(linkTo(place, 'attendance_manual_checkin', 'of-ion'));
    await part('tab-home').waitFor();
  }
  // A minute goes by before the comparison, so that work a link had only put off would show too.
  await phone.pass(MINUTE);
  expect(await question().count()).toBe(0);
  expect(await state()).toEqual(before);
});

test('a manager is asked before a link runs anything, and no link writes attendance', async () => {
  await phone.handTo(elena);
  await phone.acceptNotices();
  const follow = async (scenario: string, runId: string, place = 'qa') => {
    await phone.openLink(linkTo(place, scenario, runId));
    await question().waitFor();
    expect(await runs()).not.toContain(runId);
  };
  // The manifest is read again until it says "pass"; a read before the file exists rejects and
  // counts as one more failed try.
  const agree = async (runId: string) => {
    await button('Rulează').click();
    await until(async () => expect(await manifestOf(runId)).toMatchObject({ status: 'pass' }));
    expect(await question().count()).toBe(0);
    expect(await readdir(join(diagnostics, 'qa-runs', runId))).toEqual(
      expect.arrayContaining(['bundle.json', 'event-log.jsonl', 'truth-snapshot.json']),
    );
  };

  for (const place of PLACES) {
    await follow('attendance_migration_guard', 'refused', place);
    await until(async () => {
      // A browser's Back button on a dialog, which hears it once it has faded in.
      await phone.page.keyboard.press('Escape');
      expect(await question().count()).toBe(0);
    });
    await part('tab-home').waitFor();
  }
  expect(await runs()).toEqual([]);

  // Nobody answers anything here: the proof is at the end, where "writing" is missing from the
  // runs and the office has no entries for the manager.
  for (const place of PLACES) await phone.openLink(linkTo(place, 'attendance_manual_checkin', 'writing'));
  await follow('attendance_migration_guard', 'first', 'pontaj');
  await agree('first');
  await phone.kill();
  await follow('attendance_forensic_export', 'second');
  await agree('second');
  await phone.pass(10 * MINUTE);
  expect([phone.office.listEntries({ workerId: elena }), await runs()]).toEqual([[], ['first', 'second']]);
});
