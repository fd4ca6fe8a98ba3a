/*
 * Drives one simulated phone in a browser to check that half-written forms outlive a killed
 * process, stay hidden from a colleague who borrows the phone, and return to their writer. The
 * table FORMS feeds three passes: fill in and kill, look as the borrower, look again as the
 * writer. The passes share the phone and the signed-in worker kept in `holder`, so they depend on
 * running in the order written. Two further tests reuse the entries of the table, one for pages
 * closed from outside and one for reports that the office has refused.
 */
import { join } from 'node:path';
import { createRequest } from '@simulator/backend/rules/materials/requests';
import { until } from '@simulator/testing/until';
import { clock } from '#platform/clock';
import { createKeyValueStore } from '@/platform/keyValue/keyValue.node';
import { toRomaniaDateKey } from '@/utils/romaniaDay';
import { DEMONSTRATION, phoneInBrowser } from './phone';

const { company: companyId, workers, sites, machines } = DEMONSTRATION;
const { ion, vasile, mihai } = workers;
const phone = phoneInBrowser();
const { press, field, openPath, part } = phone;

/**
 * `of` is the id of the worker who writes the form. The keys of `entered` serve twice: as labels
 * to find the fields by, and as keys when the values read back are compared.
 */
interface Form {
  of: string;
  path: string;
  /** The way to its fields, when the page is there. */
  open?(): Promise<unknown>;
  /** By the name of each field. */
  entered: Record<string, string>;
  /** Everybody has this one: whoever borrows the phone opens it, too. */
  isEverybodys?: true;
}

/** A tap that meets the session's renewal opens nothing, and a form that was begun may stand open already. */
async function unfold(button: string | RegExp, name: string): Promise<void> {
  // The field is looked at before the button is tapped, since a second tap on an open form could
  // fold it again. A tap that fails within its second throws, and `until` begins another round.
  await until(async () => {
    const isOpen = () => field(name).last().isVisible();
    if (!(await isOpen())) await phone.button(button).last().click({ timeout: 1000 });
    expect(await isOpen()).toBe(true);
  });
}

/**
 * Spread into a form, this supplies both the path and the way in. The pattern is anchored only at
 * its start, so the button may say more after the title.
 */
const task = (name: string) => ({ path: '/teren', open: () => press(new RegExp(`^${name}`)) });

/**
 * The order of the rows matters for speed: they are grouped by worker, and handTo signs in only
 * when the worker changes. A full pass goes through ten forms of ion, four of vasile and one of
 * mihai, which takes two changes of hands.
 */
const FORMS: Record<string, Form> = {
  dispute: {
    of: ion,
    path: '/calendar',
    async open() {
      await part('calendar-screen').getByRole('button', { name: 'Înregistrat pe telefon' }).first().click();
      await press('Ceva nu e corect? Contestă ziua');
      await unfold(/^Ore suplimentare\./, 'Descrie problema');
    },
    entered: { 'La ce oră ai ajuns? — ore': '6', 'Descrie problema': 'Am rămas la turnare' },
    isEverybodys: true,
  },
  'leave request': {
    of: ion,
    path: '/concedii',
    open: () => unfold('Adaugă detalii (opțional)', 'Detalii'),
    entered: { Detalii: 'Botezul fetei' },
    isEverybodys: true,
  },
  'journal entry': {
    of: ion,
    path: '/daily-log',
    async open() {
      await unfold('Înregistrare nouă', 'Ce ai lucrat');
      // On the page, and in the form.
      const chosen = phone.page.locator('[aria-selected="true"]').filter({ hasText: 'Bloc de locuințe Aviației' });
      // Filling in waits until the site is selected in both places, so that a late selection does
      // not meet a form that is already being written.
      await until(async () => expect(await chosen.count()).toBe(2));
    },
    entered: { Temperatura: '21', 'Ce ai lucrat': 'Cofraj la scară', Probleme: 'Lipsă cuie' },
    isEverybodys: true,
  },
  problem: {
    of: ion,
    path: '/teren-problema',
    entered: { 'Titlu scurt': 'Gol în placă', 'Ce s-a întâmplat?': 'Fără capac', 'Unde anume? (opțional)': 'Axul C' },
    isEverybodys: true,
  },
  'material request': {
    of: ion,
    path: '/materiale',
    open: () => unfold('Cerere nouă de materiale', 'Ce material?'),
    entered: { 'Ce material?': 'Distanțiere de 25', Cantitate: '212,75' },
    isEverybodys: true,
  },
  'receipt of a request': {
    of: ion,
    path: '/materiale',
    open: () => unfold('Confirmă primirea', 'Cantitate primită Sfoară'),
    entered: { 'Cantitate primită Sfoară': '31,125' },
  },
  'delivery at the gate': {
    of: ion,
    path: '/materiale',
    open: () => unfold(/^Am primit comanda de la/, 'Numărul avizului'),
    entered: { 'Cantitate primită Nisip spălat': '6,25', 'Numărul avizului': 'AV 1207', 'Notă la primire': 'Umed' },
  },
  'task report': {
    of: ion,
    ...task('Zid la parter'),
    entered: { 'Ore la lucrarea asta': '7:30', 'Observație sau blocaj': 'Până la buiandrug' },
  },
  'solved problem': {
    of: ion,
    ...task('Lipsă balustradă'),
    entered: { 'Ce ai făcut ca să o rezolvi?': 'Am montat-o la loc' },
  },
  'machine’s paper': {
    of: ion,
    path: `/teren-detaliu?subjectType=equipment&subjectId=${machines.excavator}`,
    // Folded out until its last field is visible; the hours, litres and checks are then filled on
    // the same page.
    open: () => unfold('Mai multe', 'Ce nu funcționează?'),
    entered: {
      ...{ Ore: '5,5', Litri: '38', 'Observație opțională': 'Săpat fundația' },
      ...{ 'Ce ai verificat?': 'Furtunuri și șenile', 'Ce nu funcționează?': 'Cupa joacă' },
    },
  },
  'chief’s command to a machine': {
    of: vasile,
    path: `/utilaj-sef?equipmentId=${machines.excavator}`,
    open: () => unfold('Notez orele', 'Ore'),
    entered: { Ore: '3,25', 'Observație opțională': 'Pământ la groapă' },
  },
  'reason for rework': {
    of: vasile,
    path: '/verificare',
    open: () => phone.button('Cere refacere').first().click(),
    entered: { 'Ce trebuie refăcut?': 'Colțul din nord' },
  },
  'refused material': {
    of: vasile,
    path: '/materiale',
    open: () => phone.button('Respinge').first().click(),
    entered: { 'Motivul respingerii': 'Avem în magazie' },
  },
  'quantity of the estimate': {
    of: vasile,
    path: '/cantitati',
    open: () => unfold(/^01\.02 /, 'Cantitatea în mc'),
    entered: { 'Cantitatea în mc': '3,625' },
  },
  'comment on the firm’s notice': { of: mihai, path: '/', entered: { 'Observații (dacă ai)': 'Cine vede unde sunt?' } },
};

/**
 * Survives phone.kill(), because it lives in the test and not on the phone. After a kill handTo
 * therefore goes on without a new sign-in, which is what lets the tests see the same session
 * again.
 */
let holder = '';
/**
 * Opens the phone's own key-value folder from the test process, so that handTo can read what the
 * application has stored there.
 */
const keyValue = createKeyValueStore(() => join(phone.folder, 'phone', 'keyValue'));

async function handTo(worker: string): Promise<void> {
  // Only he has still to answer the firm's notice, on which he comments.
  const usesWorkerNotice = worker === mihai;
  // Set before the early return and before the sign-in, so the setting fits the worker on each
  // call. Going from mihai to vasile switches the notice off before vasile's first screen is
  // drawn.
  phone.simulator.backend.change((db) => db.patch('companies', companyId, { usesWorkerNotice }));
  if (holder === worker) return;
  holder = worker;
  await phone.signIn(worker);
  // A sign-in may land on the home tabs, the consent or the firm's notice. Several of them can be
  // in the page at once, and waiting on more than one match is an error in Playwright, hence
  // `first`.
  await part('tab-home').or(part('consent-read-checkbox')).or(part('firm-notice-screen')).first().waitFor();
  if (await part('consent-read-checkbox').isVisible()) await phone.consent();
  // Until the texts of the one before him are sealed, his own are, too.
  await until(async () => expect(await keyValue.getItem('@open_texts_worker_v1')).toBe(worker));
}

/**
 * By default the form is opened by its own worker. The second pass hands in vasile instead, to
 * open the same path on the same phone as a borrower.
 */
async function show(form: Form, worker = form.of): Promise<void> {
  await handTo(worker);
  await openPath(form.path);
  await form.open?.();
}

/**
 * Where several fields carry the same label, the last one in the page is meant. `shown` and
 * `unfold` choose in the same way, so all three speak of the same field.
 */
async function fillIn({ entered }: Form): Promise<void> {
  for (const [name, text] of Object.entries(entered)) await field(name).last().fill(text);
}

/**
 * Answers an object with the keys of `entered`, so it can be compared with it directly. A field
 * that is missing after five seconds makes it throw, which a surrounding `until` takes as a reason
 * to try again.
 */
const shown = async ({ entered }: Form) =>
  Object.fromEntries(
    await Promise.all(
      Object.keys(entered).map(async (name) => [name, await field(name).last().inputValue({ timeout: 5000 })]),
    ),
  );

// Prepares what the forms need in order to exist: a delivered request for the receipt, and a task
// already begun for the report.
beforeAll(async () => {
  const { simulator, office } = phone;
  const asked = {
    companyId,
    projectId: sites.aviatiei,
    workerId: ion,
    urgency: 'normal',
    createdAt: clock.now(),
  } as const;
  // The quantity is held in thousandths: 40_000 stands for 40 pieces. The receipt of 31,125 typed
  // later is thus a part of it.
  const items = [{ materialName: 'Sfoară', unit: 'buc', quantityMilli: 40_000 }];
  simulator.backend.change((db) => {
    // The worker's earlier requests go first, so that the search by worker id below can find just
    // the one created here.
    for (const { _id } of db.all('materialRequests', ({ workerId }) => workerId === ion))
      db.remove('materialRequests', _id);
    createRequest({ db, now: clock.now() }, { ...asked, items });
  });
  const request = office.readMaterials().requests.find(({ workerId }) => workerId === ion)!;
  // Approval comes before delivery, one decision at a time, in the order of this list.
  for (const status of ['approved', 'delivered'] as const)
    office.decideMaterialRequest({ requestId: request._id, status });
  office.createTask({ workerId: ion, projectId: sites.aviatiei, title: 'Zid la parter' });
  await phone.beginShift(ion);
  // Noted by hand, because the shift was begun without handTo. The first form then finds its
  // worker already in place.
  holder = ion;
  await openPath('/teren');
  await press(/^Zid la parter/);
  await press('Accept lucrarea');
  await press('Încep lucrul');
  // This button belongs to a task in progress. Waiting for it makes sure that the start has taken
  // effect before the first test opens the report.
  await phone.button('Trimit spre verificare').waitFor();
});

test.each(Object.entries(FORMS))('half of a %s is on the phone when its process ends', async (_name, form) => {
  await show(form);
  await fillIn(form);
  const texts = Object.values(form.entered);
  // The process is killed right after this, so the texts must have reached the phone's storage
  // first. The list holds those still missing, and a failure names them.
  await until(() => expect(texts.filter((text) => !phone.keptTexts().includes(text))).toEqual([]));
  await phone.kill();
});

// Every form marked this way belongs to ion, so vasile is a stranger to each of them.
test.each(Object.entries(FORMS).filter(([, { isEverybodys }]) => isEverybodys))(
  'who borrows the phone finds an empty %s',
  async (_name, form) => {
    await show(form, vasile);
    for (const text of Object.values(await shown(form))) expect(text).toBe('');
  },
);

// Relies on the first pass having typed the texts: nothing is filled in here. By now the phone has
// been through the hands of mihai and vasile.
test.each(Object.entries(FORMS))('nothing of a %s is missing when its worker comes back', async (_name, form) => {
  await show(form);
  await until(async () => expect(await shown(form)).toEqual(form.entered));
});

test('a page that a notice or an ended session has closed comes back, with what was written there', async () => {
  const { control, office, page } = phone;
  const form = FORMS.problem!;
  // Only reads the fields and opens no path, so it succeeds only if the application itself has
  // brought the form back.
  const isBack = () => until(async () => expect(await shown(form)).toEqual(form.entered));
  await handTo(ion);
  await phone.open();
  await part('home-ready-anchor').waitFor();
  await phone.openLink('kestrane://teren-problema');
  await fillIn(form);

  // The notice is found by its title. The two calls use different titles, so the second cannot
  // pick up the notice of the first.
  const tapNotice = async (title: string) => {
    const data = { type: 'check_in_confirm', day: toRomaniaDateKey(control.time.now()) };
    await control.notifications.push({ title, body: 'Ai venit la lucru', data });
    const notice = () => control.notifications.state().shown.find(({ content }) => content.title === title);
    await until(() => expect(notice()).toBeDefined());
    control.notifications.tap(notice()!.identifier);
    await page.waitForURL('**/pontaj');
  };
  await tapNotice('Pontaj');
  await control.application.pressBack();
  await isBack();

  // Who has gone on to another tab is not led back there.
  await tapNotice('Pontaj de azi');
  await part('tab-profile').click();
  await page.waitForURL('**/profile');
  // Back from the profile has to lead to the attendance page, and not on to the form that the
  // notice had covered.
  await control.application.pressBack();
  await page.waitForURL('**/pontaj');
  await phone.openLink('kestrane://teren-problema');

  office.revokeSession({ workerId: ion });
  // The session was ended at the office; sending the application to the background and back gives
  // it the occasion to find out.
  for (const state of ['background', 'active'] as const) control.application.setState(state);
  await part('login-screen').waitFor();
  // handTo would return at once here, since `holder` still names ion, although his session is
  // gone.
  await phone.signIn(ion);
  await isBack();
});

test('what the office has refused opens again in its form, and arrives once it is corrected', async () => {
  const { office, simulator } = phone;
  // Picks the states of the reports this test sends. Other field actions of the worker yield an
  // empty list and drop out, so the numbers below can be exact.
  const verdicts = () =>
    office
      .readAgent({ workerId: ion })
      .fieldActions.flatMap(({ action: { actionType, payload }, status }) =>
        /^(daily|issue|equipment)_/.test(actionType) || payload.eventType === 'completion_submitted' ? [status] : [],
      );
  // For each form: the button that saves it, the field corrected later, and the words that confirm
  // the saving.
  const SAVES = {
    'journal entry': ['Salvează în jurnal', 'Ce ai lucrat', 'Salvat local'],
    problem: ['Salvează problema', 'Ce s-a întâmplat?', 'Salvată pe telefon'],
    'machine’s paper': ['Salvează defectul', 'Ce nu funcționează?', 'Defectul este salvat pe telefon.'],
    'task report': ['Trimit spre verificare', 'Observație sau blocaj', 'Raport salvat pe telefon'],
  } as const;
  // Offline, the four reports wait on the phone. This leaves time to take the sites away before
  // any of them reaches the office.
  phone.control.network.disconnect();
  for (const [name, [save, , saved]] of Object.entries(SAVES)) {
    await show(FORMS[name]!, ion);
    await fillIn(FORMS[name]!);
    await press(save);
    // The list behind the task says it, too.
    await phone.page.getByText(saved, { exact: true }).filter({ visible: true }).first().waitFor();
  }
  // The office takes him off his sites for an hour.
  const own = simulator.backend.change((db) => db.all('assignments', ({ workerId }) => workerId === ion));
  const assign = (workerId: string) =>
    simulator.backend.change((db) => {
      for (const { _id } of own) db.patch('assignments', _id, { workerId });
    });
  assign('nobody');
  phone.control.network.connect();
  await until(() => expect(verdicts()).toEqual(Array(4).fill('rejected')));
  // Until the phone has noted it, each would be sent again by the next start.
  const correct = phone.button('Corectează și trimite din nou');
  await correct.waitFor();
  // Fits both the singular and the plural, such as "1 nu s-a trimis" and "4 nu s-au trimis", with
  // a single digit in front.
  const refused = phone.button(/^\d nu s-au? trimis$/);
  const openRefused = async () => {
    await openPath('/teren');
    // What arrives above it may move it from under the finger.
    await until(async () => {
      // Tapped only while folded, so that a repeated round does not close a list the previous one
      // has opened.
      if ((await refused.getAttribute('aria-expanded')) === 'false') await refused.click();
      expect(await refused.getAttribute('aria-expanded')).toBe('true');
    });
  };
  await openRefused();
  await until(async () => expect(await phone.page.getByText('Nu s-a trimis', { exact: true }).count()).toBe(4));
  // The sites are given back before anything is corrected; otherwise the corrected reports would
  // meet the same refusal.
  assign(ion);

  // Below all that its page tells of a task or machine the form lies out of sight, and may be looked for twice.
  const isInSight = (input: Element) =>
    input.matches(':focus') && input.getBoundingClientRect().bottom < document.documentElement.clientHeight;
  // The check runs inside the page: the field must have the focus and end above the lower edge of
  // the window.
  const leadsTo = (name: string) => until(async () => expect(await field(name).evaluate(isInSight)).toBe(true));
  // The field that gets the focus may differ from the one corrected below: the task report leads
  // to its hours, while the correction goes into its remark.
  const firstFields: Partial<Record<string, string>> = {
    'machine’s paper': 'Ce nu funcționează?',
    'task report': 'Ore la lucrarea asta',
  };
  // On a window this low the forms start out of sight, so the check proves that the page has
  // scrolled.
  await phone.page.setViewportSize({ width: 360, height: 640 });
  for (const [name, first] of Object.entries(firstFields)) {
    await show(FORMS[name]!, ion);
    for (const _ of ['once', 'again']) {
      await correct.click();
      await leadsTo(first!);
    }
  }

  // Goes from the report saved last to the one saved first, and takes the first button each time.
  // The test thus counts on the list showing the latest refusal on top.
  for (const [form, [save, name]] of Object.entries(SAVES).reverse()) {
    await openRefused();
    await correct.first().click();
    if (firstFields[form]) await leadsTo(firstFields[form]);
    const written = field(name).last();
    // The refused text must be back before more is added to it. "Fără capac" then becomes "Fără
    // capac, la scara B".
    await until(async () => expect(await written.inputValue({ timeout: 5000 })).not.toBe(''));
    await written.fill(`${await written.inputValue()}, la scara B`);
    // Verdicts pile up, so only those after this count are looked at. In the first round it is 4,
    // and the one new verdict must be the acceptance.
    const before = verdicts().length;
    await press(save);
    await until(() => expect(verdicts().slice(before)).toEqual(['accepted']));
  }
  await openPath('/teren');
  await phone.button('Raportează problemă').waitFor();
  // With all four corrected, the line that counts the refused reports has to disappear altogether.
  await until(async () => expect(await refused.count()).toBe(0));
});
