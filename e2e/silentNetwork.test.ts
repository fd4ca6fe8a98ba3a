/*
 * Presses the buttons that change something at the office while the network swallows the request,
 * and checks that the worker is told where he stands and that nothing is sent twice. BUTTONS is
 * the table of these buttons; changesInCode reads the sources, so the first test fails once table
 * and code drift apart. One test per row then silences the network, presses and waits: what the
 * phone keeps must arrive by itself, anything else must wait for a second press. Signing in and
 * consent go over plain POST requests and have a test of their own.
 */
import { readdirSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { functions } from '@simulator/backend/functions';
import { createRequest } from '@simulator/backend/rules/materials/requests';
import { signInLink } from '@simulator/start';
import { until } from '@simulator/testing/until';
import { clock } from '#platform/clock';
import { DEMONSTRATION, phoneInBrowser } from './phone';

const { company: companyId, workers, sites, machines } = DEMONSTRATION;
const { ion, mihai, vasile } = workers;
const phone = phoneInBrowser();
const { press, field, openPath: open } = phone;

const shown = (text: string | RegExp) => phone.page.getByText(text).locator('visible=true').first();

/**
 * One row of the table. With isAtOffice the phone has to deliver by itself; without it the test
 * presses again, on the button named by again or else on the same one.
 */
interface Button {
  of: string;
  path: string;
  fillIn?(): Promise<unknown>;
  button: string | RegExp;
  /** Where he stands when nobody has answered. */
  says: string | RegExp;
  /** Where the next try has a button of its own. */
  again?: string | RegExp;
  /** Read out for what is under way a while longer. */
  arrives?: string;
  /** Of what the phone keeps from the press on, and sends by itself. */
  isAtOffice?(): boolean;
}

const EARLIER = 'Am venit mai devreme la turnare.';
const NOT_COUNTED = 'Primirea nu a fost confirmată. Încearcă din nou; nu se numără de două ori.';
const NOT_CONFIRMED = 'Nu avem încă confirmarea. Încearcă din nou; nu se numără de două ori.';

/**
 * Titles are compared by their beginning; without a match the result is undefined, which the
 * caller has to allow for.
 */
const taskOf = (name: string) => phone.office.listTasks({ workerId: ion }).find(({ title }) => title.startsWith(name));
const hasLeave = (status: string) => phone.office.listLeave({ workerId: ion }).some((one) => one.status === status);

/** By the function that it calls, as it stands in the code. */
const BUTTONS: Record<string, Button> = {
  'absences:createForWorkerSession': {
    of: ion,
    path: '/concedii',
    async fillIn() {
      await press(/^Prima zi/);
      await press(/^10 \S+ \d{4}$/);
      await press(/^Ultima zi/);
      await press(/^11 \S+ \d{4}$/);
    },
    button: 'Trimite cererea',
    says: 'O cerere pe telefon',
    isAtOffice: () => hasLeave('pending'),
  },
  'absences:withdrawForWorkerSession': {
    of: ion,
    path: '/concedii',
    fillIn: () => press('Retrage cererea'),
    button: 'Confirmă retragerea',
    says: 'Retragere în așteptare',
    isAtOffice: () => hasLeave('withdrawn'),
  },
  'disputes:createDisputeForSession': {
    of: ion,
    path: '/contestatii',
    async fillIn() {
      await press('Verifică o zi');
      await phone.part('calendar-screen').getByRole('button', { name: 'Înregistrat pe telefon' }).first().click();
      await press('Ceva nu e corect? Contestă ziua');
      await press(/^Ore suplimentare\./);
      await phone.page.getByLabel('Descrie problema').fill(EARLIER);
    },
    button: 'Trimite contestația',
    says: 'Salvată pe telefon',
    isAtOffice: () => phone.office.listDisputes({ workerId: ion }).some(({ message }) => message === EARLIER),
  },
  'tasks:startTaskForSession': {
    of: ion,
    path: `/projects?projectId=${sites.aviatiei}`,
    // This task is created in beforeAll, as is the one for the photo of a completed job further
    // down.
    fillIn: () => press(/^Tencuială/),
    button: 'Începe lucrarea',
    says: 'Pornire salvată pe telefon',
    isAtOffice: () => taskOf('Tencuială')?.status === 'in_progress',
  },
  'materialPhone:cancelMyRequestForSession': {
    of: ion,
    path: '/materiale',
    fillIn: () => press(/^Retrage cererea/),
    button: /^Sigur retrag cererea/,
    says: NOT_CONFIRMED,
  },
  'materialSiteDeliveries:generateGateReceiptPhotoUploadUrlForSession': {
    of: ion,
    path: '/materiale',
    fillIn: () => press(/^Am primit comanda de la/),
    button: 'Fotografiază avizul',
    says: 'Poza nu s-a trimis. Încearcă din nou sau confirmă fără ea.',
  },
  'materialSiteDeliveries:receivePurchaseOrderForSession': {
    of: ion,
    path: '/materiale',
    fillIn: () => press(/^Am primit comanda de la/),
    button: 'Confirm ce a venit',
    says: NOT_COUNTED,
  },
  'materialSiteDeliveries:receiveMaterialTransferForSession': {
    of: ion,
    path: '/materiale',
    fillIn: () => press('Am primit materialul'),
    button: 'Confirm ce am primit',
    says: NOT_COUNTED,
  },
  'materialRequests:confirmReceiptForSession': {
    of: ion,
    path: '/materiale',
    fillIn: () => press('Confirmă primirea'),
    button: 'Confirmă cantitățile primite',
    says: /^Nu am primit confirmarea exactă/,
  },
  'issues:beginIssuePhotoUploadForSession': {
    of: ion,
    path: '/teren',
    fillIn: () => press(/^Lipsă balustradă/),
    button: 'Fă o poză',
    says: NOT_CONFIRMED,
    again: NOT_CONFIRMED,
    arrives: 'Poză trimisă',
  },
  'issues:resolveIssueForSession': {
    of: ion,
    path: '/teren',
    async fillIn() {
      await press(/^Lipsă balustradă/);
      await field('Ce ai făcut ca să o rezolvi?').fill('Am montat-o la loc');
    },
    button: 'Am rezolvat',
    says: NOT_CONFIRMED,
  },
  'tasks:generateCompletionEvidenceUploadUrlForSession': {
    of: ion,
    path: '/teren',
    async fillIn() {
      await press(/^Zid la parter/);
      await press('Accept lucrarea');
      await press('Încep lucrul');
    },
    button: 'Fă o poză',
    says: NOT_CONFIRMED,
    again: NOT_CONFIRMED,
    arrives: 'Poză trimisă',
  },
  'consent:withdrawWorkerTrackingConsent': {
    of: ion,
    path: '/privacy',
    // Rows run in the order of the table, and this one ends Ion's consent, so his other rows stand
    // above it.
    fillIn: () => press('Retrage consimțământul'),
    button: 'Retrage acordul',
    says: 'Nu uiți să te pontezi',
    isAtOffice: () =>
      phone.simulator.backend.change((db) => db.first('consents', ({ workerId }) => workerId === ion))?.state ===
      'withdrawn',
  },
  'materialPhone:${decision}RequestForSession': {
    of: vasile,
    path: '/materiale',
    button: 'Aprobă',
    says: NOT_CONFIRMED,
  },
  'tasks:reviewTaskCompletionForSession': {
    of: vasile,
    path: '/verificare',
    fillIn: () => phone.button('Acceptă').first().click(),
    button: 'Acceptă lucrarea',
    says: NOT_CONFIRMED,
  },
  'worksiteQuantitiesSession:recordQuantityForSession': {
    of: vasile,
    path: '/cantitati',
    async fillIn() {
      await press(/^01\.02 /);
      await phone.page.getByLabel(/^Cantitatea în/).fill('3,21');
    },
    button: 'Salvează cantitatea',
    says: /^Salvată pe telefon/,
    // The office counts in thousandths: the 3,21 typed above arrives as 3210.
    isAtOffice: () =>
      phone.office
        .listSiteQuantities({ projectId: sites.aviatiei })
        .some(({ quantityDeltaMilli }) => quantityDeltaMilli === 3210),
  },
  'equipmentSiteMachineSession:${MUTATIONS[door]}': {
    of: vasile,
    path: `/utilaj-sef?equipmentId=${machines.excavator}`,
    async fillIn() {
      await press('Notez orele');
      await field('Ore').fill('7,5');
    },
    button: 'Trimite',
    says: /^Cerere în așteptarea confirmării/,
    again: 'Reîncearcă trimiterea',
  },
};

/**
 * Names from the code that match one of these are left out of the comparison with the table, each
 * for the reason above it.
 */
const NOT_PRESSED = [
  // It takes ticks and hours: the test of the field work lets the server be silent.
  /^tasks:completeTaskForSession$/,
  // It takes a drawn signature: the test of its page lets the server be silent.
  /^forms:signWorkerDocumentForSession$/,
  // Nobody waits to hear that something was noted as read.
  /:mark(Team)?ReadForSession$/,
  // Goes with what is kept, or follows on the first call for the same photo.
  /^(worksiteQuantitiesSession:generatePhoto|tasks:attachCompletion|issues:(finalize|attach)IssuePhoto)/,
  // Asks for the copy of another phone.
  /^attendanceRecoveryRestores:/,
  // Only for workers without a session, whom this backend cannot sign in.
  /^materialRequests:createQuickRequest$/,
];

/** The changes that some file asks for while a person waits. */
function changesInCode(): string[] {
  // Goes by the text of the source files and runs nothing, so a name put together at run time
  // appears as it is written, such as with ${decision} in the middle.
  const source = join(__dirname, '../src');
  const texts = readdirSync(source, { recursive: true, encoding: 'utf8' })
    .filter((file) => /\.tsx?$/.test(file) && !file.includes('.test.'))
    .map((file) => readFileSync(join(source, file), 'utf8'))
    .filter((text) => /\b(callNow|decideOnce|sendNow)\b/.test(text));
  // Takes what stands in quotes or backticks as letters, a colon and more without a space:
  // 'tasks:startTaskForSession' is found, 'Ore: 8' is not.
  const names = texts.flatMap((text) => [...text.matchAll(/['`]([a-zA-Z]+:[^'`\s]+)['`]/g)]);
  // A name unknown to the backend counts as a change, since its kind is undefined and not 'query'.
  // That keeps the names with a placeholder in the list.
  const isChange = (name: string) => functions[name]?.kind !== 'query' && !NOT_PRESSED.some((one) => one.test(name));
  return [...new Set(names.map(([, name]) => name!))].filter(isChange).sort();
}

test('the table has every button that changes something at the office while its worker waits', () => {
  // Works both ways: a new call without a row fails, and so does a row whose call has gone from
  // the code.
  expect(Object.keys(BUTTONS).sort()).toEqual(changesInCode());
});

describe('on a network that lets nothing through', () => {
  // Whose phone it is now, kept across the rows so that it changes hands only where the next row
  // is for somebody else.
  let signedIn = '';

  beforeAll(async () => {
    phone.control.permissions.set('camera', 'granted');
    const { simulator, office } = phone;
    simulator.backend.change((db) =>
      createRequest(
        { db, now: clock.now() },
        {
          ...{ companyId, projectId: sites.aviatiei, workerId: ion, urgency: 'normal', createdAt: clock.now() },
          items: [{ materialName: 'Sfoară', unit: 'buc', quantityMilli: 2000 }],
        },
      ),
    );
    // Must find an approved request of Ion's; once delivered, it is there to confirm in
    // 'materialRequests:confirmReceiptForSession'.
    const approved = office
      .readMaterials()
      .requests.find(({ workerId, status }) => workerId === ion && status === 'approved')!;
    office.decideMaterialRequest({ requestId: approved._id, status: 'delivered' });
    for (const title of ['Zid la parter', 'Tencuială'])
      office.createTask({ workerId: ion, projectId: sites.aviatiei, title });
    await phone.beginShift(ion);
    signedIn = ion;
  });

  // A row that fails midway leaves its fault in place, and the next one could not even load its
  // page.
  beforeEach(() => phone.office.liftFault());

  test.each(Object.entries(BUTTONS))(
    '%s',
    async (name, { of, path, fillIn, button, says, again = button, arrives, isAtOffice }) => {
      if (signedIn !== of) await phone.handTo(of);
      signedIn = of;
      await open(path);
      await fillIn?.();
      // Turns a placeholder into a pattern for a word:
      // 'materialPhone:${decision}RequestForSession' becomes ^materialPhone:\w+RequestForSession$,
      // which fits the name in the journal whatever the decision was.
      const inCode = new RegExp(`^${name.replace(/\$\{.*\}/, '\\w+')}$`);
      const asked = () =>
        phone.office.readJournal().filter((entry) => entry.kind === 'mutation' && inCode.test(entry.name));
      // What is kept may ask something else before.
      const [namespace] = name.split(':');
      const lastAsked = () => phone.office.readJournal().findLast((entry) => entry.name.startsWith(`${namespace}:`));

      // The page and its form must be ready before the fault, which drops requests of whatever
      // target.
      await phone.button(button).last().waitFor();
      phone.office.addFault({ target: '*', fault: { do: 'drop', lost: 'request' } });
      // Undefined if the namespace has not been asked yet; any number then differs from it, and
      // the wait below ends with the first request.
      const earlier = lastAsked()?.number;
      await press(button);
      await until(() => expect(lastAsked()?.number).not.toBe(earlier));
      await phone.pass(25_000);
      await shown(says).waitFor();

      phone.office.liftFault();
      // No second press here: with the network back, what was kept has to reach the office by
      // itself.
      if (isAtOffice) return phone.passUntil(() => expect(isAtOffice()).toBe(true));
      const before = asked().length;
      // Cutting the connection makes the phone connect anew, and an answered entry at the end of
      // the journal shows that it is through. Only then does it mean anything that the change was
      // not repeated.
      phone.office.disconnect();
      const isAskedAgain = () => phone.office.readJournal().at(-1)!.outcome === 'answered';
      await until(() => expect(isAskedAgain()).toBe(true));
      await phone.pass(5_000);
      // The change must not be sent again without the worker, or it could count twice. With one
      // request lost, the number stays 1 here and is 2 after the next press.
      expect(asked()).toHaveLength(before);

      await press(again);
      await until(() => expect(asked().at(-1)).toMatchObject({ outcome: 'answered' }));
      expect(asked()).toHaveLength(before + 1);
      if (arrives) await phone.page.getByLabel(arrives).waitFor();
    },
  );

  test('whoever signs in, and agrees to be located, reads so, too, and can press again', async () => {
    const asked = (path: string) => phone.office.readJournal().filter(({ name }) => name === `POST ${path}`).length;
    // Needs the screen ready for act, and leaves the network working again, so that the caller can
    // go straight on to the second try.
    const isSilentFor = async (path: string, act: () => Promise<unknown>, says: string) => {
      phone.office.addFault({ target: '*', fault: { do: 'drop', lost: 'request' } });
      const before = asked(path);
      await act();
      await until(() => expect(asked(path)).toBeGreaterThan(before));
      await phone.pass(25_000);
      await shown(says).waitFor();
      phone.office.liftFault();
    };
    const link = signInLink(phone.office.createSignInLink({ workerId: mihai }));
    const noServer = 'Nu s-a putut conecta la server. Verifică internetul și încearcă din nou.';
    await isSilentFor('/auth/worker/login', () => phone.openLink(link), noServer);
    // The link is not opened again; this button has to repeat the sign-in with the same token.
    await press('Încearcă din nou');
    await phone.part('magic-link-take-over-btn').click();
    await phone.part('consent-read-checkbox').click();
    const agree = () => phone.part('consent-accept-btn').click();
    const noNetwork = 'Ai nevoie de internet ca să pornești Orvanta. Încearcă din nou când ai semnal.';
    await isSilentFor('/consent/worker/accept', agree, noNetwork);
    // The message has to be closed before the button beneath can be pressed. The box is not ticked
    // again, so only the acceptance is repeated.
    await press('OK');
    await agree();
    await phone.part('home-ready-anchor').waitFor();
  });
});
