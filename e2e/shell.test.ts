/*
 * Starts the application cold, by links and on builds that must not run, and checks what a person
 * saw on the way as well as where it ended. Two records serve as evidence: the texts that an init
 * script collects on the page, read by seen, and the stages of the last start, read by stages. The
 * phone is shared and the tests build on their order: the first needs nobody signed in, the
 * describe block signs Ion in, and the last two change the device for a start of their own.
 */
import { until as eventually } from '@simulator/testing/until';
import { DEMONSTRATION, phoneInBrowser } from './phone';

const phone = phoneInBrowser();
const { ion } = DEMONSTRATION.workers;

/** Every text that the screen has shown since the page began to load. */
const seen = () => phone.page.evaluate(() => (globalThis as { seenTexts?: string[] }).seenTexts ?? []);

const stages = () => phone.lastStart().map(({ stage }) => stage);

const until = (isSo: () => boolean | Promise<boolean>) => eventually(async () => expect(await isSo()).toBe(true));

async function agentStorageAtStart() {
  const outcome = () => phone.lastStart().find(({ stage }) => stage.startsWith('mobile_agent_encrypted_storage'));
  await until(() => outcome() !== undefined);
  return outcome()?.details;
}

beforeAll(async () => {
  // Runs before the page's own scripts at each load, so the list begins empty every time and
  // misses nothing of the first rendering.
  await phone.page.addInitScript(() => {
    const texts: string[] = [];
    (globalThis as { seenTexts?: string[] }).seenTexts = texts;
    // Watches the whole document because the root element does not exist yet when this runs.
    new MutationObserver(() => {
      // biome-ignore lint/performance/useDomNodeTextContent: what was hidden, nobody saw
      const text = document.getElementById('root')?.innerText.trim();
      // Only a repetition directly after itself is dropped: A, A, B, A is kept as A, B, A, so a
      // screen that comes back shows up twice.
      if (text && text !== texts.at(-1)) texts.push(text);
    }).observe(document, { childList: true, subtree: true, characterData: true });
  });
});

const EARLY_STAGES = [
  'index_module_loaded',
  'stage0_bootstrap_start',
  'startup_native_url_guard',
  'stage0_stage1a_require_start',
  'stage1a_logger_ready',
  'stage0_trace_flush_done',
  'stage1b_module_loaded',
  'sentry_init_start',
  'sentry_init_done',
  'stage1b_global_url_snapshot_after_sentry',
  'router_entry_import_start',
  'router_entry_import_done',
  'root_layout_module_loaded',
  'root_layout_render',
  'native_attendance_core_available_at_cold_start',
];

/**
 * Matches only the beginning, after any number of repeated names, so a text may go on after these
 * words and still count as opening.
 */
const OPENING = /^(Casa Temeinică\s+|CT\s+)*Se (deschide aplicația|verifică sesiunea)/;

test('a cold start without a worker goes straight to the sign-in, and its trail names every stage', async () => {
  await phone.open();
  await phone.page.getByText('Ești muncitor?').waitFor();
  // This stage comes last in the list below; reading the trail earlier could miss stages still to
  // come.
  await until(() => stages().includes('entry_route_handoff_completed'));

  const others = (await seen()).filter((text) => !OPENING.test(text));
  expect(others.every((text) => text.includes('Ești muncitor?'))).toBe(true);

  const inOrder = [
    ...EARLY_STAGES,
    'root_layout_nav_mounted',
    'root_layout_nav_state_change',
    'root_layout_ready_to_render_stack',
    'entry_route_handoff_completed',
  ];
  const found = stages();
  // Has to come before the comparison of order: a missing stage has index -1 and would merely be
  // sorted to the front.
  expect(inOrder.filter((stage) => !found.includes(stage))).toEqual([]);
  // Sorts the expected names by where each first appears in the trail. If C came before B there,
  // A, B, C would become A, C, B and differ; further stages in between do no harm.
  expect([...inOrder].sort((a, b) => found.indexOf(a) - found.indexOf(b))).toEqual(inOrder);
  expect(await agentStorageAtStart()).toMatchObject({ dbSchemaVersion: 6, pendingCommands: 0 });
});

describe('a signed-in worker', () => {
  beforeAll(async () => {
    const worker = { companyId: DEMONSTRATION.company, workerId: ion };
    // Whoever keeps the location to himself needs no permission, and is on the tabs at once.
    phone.simulator.backend.change((db) => {
      const noticeId = db.all('notices').at(-1)!._id;
      const recordedAt = phone.control.time.now();
      const signed = { signatureSvg: '<svg/>', signatureKey: 'key', phoneAccessConsent: false, recordedAt };
      db.insert('noticeAcknowledgments', { ...worker, ...signed, noticeId, choice: 'personal_phone' });
      db.insert('consents', { ...worker, state: 'declined', recordedAt });
    });
    // Or the question about battery saving would come after twelve seconds, over whatever screen is open then.
    phone.control.permissions.setBatteryOptimized(false);
    await phone.signIn(ion);
    await phone.page.getByTestId('tab-home').waitFor();
  });

  test('finds the home tab at the next start, and nothing else on the way there', async () => {
    // No sign-in follows, so the session must have outlasted the end of the application.
    await phone.kill();
    await phone.open();
    await phone.page.getByTestId('tab-home').waitFor();
    await until(() => stages().includes('tabs_layout_mounted'));
    expect((await seen()).filter((text) => !OPENING.test(text) && !text.includes('Acasă'))).toEqual([]);
    expect(await agentStorageAtStart()).toMatchObject({ dbSchemaVersion: 6 });
  });

  /** What a link leads to; whoever is signed in already can do nothing with a used or false token. */
  const LINKS = {
    'kestrane://ore': 'ZILELE TALE',
    'kestrane:///concedii?luna=5': 'Concedii',
    'kestrane://privacy': 'Confidențialitate',
    'kestrane://login': 'Continuă ca Ion Popescu',
    'kestrane://login?token=': 'Continuă ca Ion Popescu',
    'kestrane://login?token=hush-1': 'Linkul nu a funcționat',
    'kestrane://invite/hush-2': 'Linkul nu a funcționat',
    'kestrane:///invite/hush-3': 'Linkul nu a funcționat',
    'kestrane://invite/%E0%A': 'Linkul nu a funcționat',
    'kestrane://invite': 'Pagina nu există',
    'kestrane://invite/hush-4/more': 'Pagina nu există',
    'kestrane://nowhere?token=hush-5': 'Pagina nu există',
  };

  async function followLink(link: string, text: string): Promise<void> {
    await phone.openLink(link);
    // Screens beneath may still hold the same text hidden, and without the filter the wait could
    // hang on a match that nobody can see.
    const found = phone.page.getByText(text).filter({ visible: true }).first();
    await found.waitFor();
    // Longer than the application gives the router to get there by itself.
    await new Promise((settled) => setTimeout(settled, 400));
    await found.waitFor();
  }

  const logs = (printed: string[]) =>
    JSON.stringify([printed, phone.lastStart(), phone.control.records.crashReports()]);

  test('comes by every link to a screen, and the token to no log', async () => {
    const printed: string[] = [];
    phone.page.on('console', (message) => printed.push(message.text()));
    for (const [link, text] of Object.entries(LINKS)) {
      await followLink(link, text);
      await phone.page.evaluate(() => history.back());
      // A browser goes back when it finds the time, and would take the next link's screen with it.
      await phone.page.waitForURL(({ pathname }) => pathname === '/');
      await phone.page.getByTestId('home-ready-anchor').waitFor();
    }
    // The made-up tokens begin with this word, so one search finds whichever has leaked.
    expect(logs(printed)).not.toContain('hush');
  });

  test.each<[string, () => Promise<unknown>]>([
    ['a link', () => phone.openLink('kestrane://privacy')],
    [
      'a button',
      async () => {
        await phone.openLink('kestrane://permissions-setup');
        await phone.page.getByText('Cum sunt folosite datele tale').click();
      },
    ],
  ])('whom %s leads to a tab from above comes back to the tabs that are there', async (_way, leadToTab) => {
    // Counts how often the tabs were mounted in this start. The number must be the same at the
    // end: a second mounting would mean that the way through the link had put new tabs over the
    // old ones.
    const mounts = () => stages().filter((stage) => stage === 'tabs_layout_mounted').length;
    const before = mounts();
    await followLink('kestrane://ore', LINKS['kestrane://ore']);
    await leadToTab();
    await phone.page.waitForURL('**/privacy');
    await phone.page.getByText(LINKS['kestrane://privacy']).filter({ visible: true }).first().waitFor();
    expect(await phone.page.getByTestId('tab-home').count()).toBe(1);
    await phone.page.getByTestId('tab-home').click();
    await phone.page.waitForURL(({ pathname }) => pathname === '/');
    expect(mounts()).toBe(before);
  });

  test('whose session is withdrawn leaves nothing behind the sign-in, and still learns what is wrong with a link', async () => {
    await followLink('kestrane://ore', LINKS['kestrane://ore']);
    phone.office.revokeSession({ workerId: ion });
    await phone.page.getByText('Ești muncitor?').waitFor();
    // Asks for the count and not for visibility, since tabs left mounted but covered would still
    // be behind the sign-in.
    expect(await phone.page.getByTestId('tab-home').count()).toBe(0);

    await phone.signIn(ion);
    await phone.page.getByTestId('tab-home').waitFor();
    // The second withdrawal comes just before the link, without waiting for the sign-in screen, so
    // the link meets a session that has only now ended.
    phone.office.revokeSession({ workerId: ion });
    await followLink('kestrane://invite/hush-2', LINKS['kestrane://invite/hush-2']);
    // Leaves Ion signed in, which the starts by link in the next test need.
    await phone.signIn(ion);
    await phone.page.getByTestId('tab-home').waitFor();
  });

  test.each([
    'kestrane://ore',
    'kestrane://login?token=hush-1',
    'kestrane://invite/hush-2',
    'kestrane://invite/hush-4/more',
  ] as const)('comes to the same screen when %s starts the application', async (link) => {
    const printed: string[] = [];
    phone.page.on('console', (message) => printed.push(message.text()));
    await phone.kill();
    await followLink(link, LINKS[link]);
    expect((await seen()).filter((text) => text.includes('Ești muncitor?'))).toEqual([]);
    expect(logs(printed)).not.toContain('hush');
  });
});

test('a build that is too old only offers the newer one', async () => {
  phone.control.device.set({ configurationExtras: [{ minimumSupportedAndroidVersionCode: '7' }] });
  await phone.open();
  await phone.page.getByText('instalează cel puțin versiunea 7').waitFor();
  await phone.page.getByRole('button', { name: 'Instalează actualizarea' }).click();
  await until(() => phone.control.records.openedLinks().length > 0);
  expect(phone.control.records.openedLinks().at(-1)).toMatch(/\/download$/);
  phone.control.device.set({ configurationExtras: [{}] });
});

test('without the native attendance core nothing starts', async () => {
  const { environment } = phone.control.device.state();
  // The spread keeps the other variables. Sentry sends nothing without a DSN, and the last
  // assertion expects one crash report; the reserved domain cannot resolve.
  phone.control.device.set({
    environment: { ...environment, EXPO_PUBLIC_SENTRY_DSN: 'https://key@reports.invalid/1' },
  });
  phone.control.attendanceCore.setInstalled(false);
  await phone.open();
  await phone.page.getByText('Versiune APK incompatibilă').waitFor();
  // That something does not happen can only be seen after a while, so later stages get a second in
  // which to turn up.
  await new Promise((settled) => setTimeout(settled, 1_000));
  expect((await seen()).filter((text) => !text.includes('Versiune APK incompatibilă'))).toEqual([]);
  expect(
    stages().filter((stage) => /^(root_layout_nav|entry_route|deep_link|tabs_layout_mounted)/.test(stage)),
  ).toEqual([]);
  expect(stages()).toContain('native_attendance_core_unavailable_at_cold_start');
  expect(phone.control.records.crashReports()).toHaveLength(1);
});
