import { readdirSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { functions } from '@simulator/backend/functions';
import { createRequest } from '@simulator/backend/rules/materials/requests';
import { until } from '@simulator/testing/until';
import { clock } from '#platform/clock';
import { DEMONSTRATION, phoneInBrowser } from './phone';

const { company: companyId, workers, sites, machines } = DEMONSTRATION;
const { ion, vasile } = workers;
const phone = phoneInBrowser();
const { press, field, openPath: open } = phone;

const shown = (text: string | RegExp) => phone.page.getByText(text).locator('visible=true').first();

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
}

const NOT_COUNTED = 'Primirea nu a fost confirmată. Încearcă din nou; nu se numără de două ori.';
const PHOTO_NOT_SENT = 'Poza nu s-a trimis. Atinge-o ca să încerci din nou.';

/** By the function that it calls, as it stands in the code. */
const BUTTONS: Record<string, Button> = {
  'materialPhone:cancelMyRequestForSession': {
    of: ion,
    path: '/materiale',
    fillIn: () => press(/^Retrage cererea/),
    button: /^Sigur retrag cererea/,
    says: 'Cererea nu a fost retrasă. Încearcă din nou.',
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
    says: PHOTO_NOT_SENT,
    again: 'Poza nu s-a trimis. Încearcă din nou',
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
    says: 'Rezolvarea nu s-a trimis. Ai nevoie de semnal; încearcă din nou.',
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
    says: PHOTO_NOT_SENT,
    again: 'Poza nu s-a trimis. Încearcă din nou',
    arrives: 'Poză trimisă',
  },
  'materialPhone:${decision}RequestForSession': {
    of: vasile,
    path: '/materiale',
    button: 'Aprobă',
    says: 'Serverul nu a confirmat. Încearcă din nou.',
  },
  'tasks:reviewTaskCompletionForSession': {
    of: vasile,
    path: '/verificare',
    fillIn: () => phone.button('Acceptă').first().click(),
    button: 'Acceptă lucrarea',
    says: 'Decizia nu s-a trimis. Ai nevoie de semnal; încearcă din nou.',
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

const NOT_PRESSED = [
  // The phone keeps these from the press on, and sends them by itself.
  /^worksiteQuantitiesSession:/,
  /^tasks:(start|complete)TaskForSession$/,
  // It takes a drawn signature: the test of its page lets the server be silent.
  /^forms:signWorkerDocumentForSession$/,
  // Nobody waits to hear that something was noted as read.
  /:mark(Team)?ReadForSession$/,
  // Follows on the first call for the same photo.
  /^(tasks:attachCompletion|issues:(finalize|attach)IssuePhoto)/,
  // Only for workers without a session, whom this backend cannot sign in.
  /^materialRequests:createQuickRequest$/,
];

/** The changes that some file asks for while a person waits. */
function changesInCode(): string[] {
  const source = join(__dirname, '../src');
  const texts = readdirSync(source, { recursive: true, encoding: 'utf8' })
    .filter((file) => /\.tsx?$/.test(file) && !file.includes('.test.'))
    .map((file) => readFileSync(join(source, file), 'utf8'))
    .filter((text) => /\b(callNow|callOnce|decideOnce)\b/.test(text));
  const names = texts.flatMap((text) => [...text.matchAll(/['`]([a-zA-Z]+:[^'`\s]+)['`]/g)]);
  const isChange = (name: string) => functions[name]?.kind !== 'query' && !NOT_PRESSED.some((one) => one.test(name));
  return [...new Set(names.map(([, name]) => name!))].filter(isChange).sort();
}

test('the table has every button that changes something at the office while its worker waits', () => {
  expect(Object.keys(BUTTONS).sort()).toEqual(changesInCode());
});

describe('on a network that lets nothing through', () => {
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
    const approved = office
      .readMaterials()
      .requests.find(({ workerId, status }) => workerId === ion && status === 'approved')!;
    office.decideMaterialRequest({ requestId: approved._id, status: 'delivered' });
    office.createTask({ workerId: ion, projectId: sites.aviatiei, title: 'Zid la parter' });
    await phone.beginShift(ion);
    signedIn = ion;
  });

  beforeEach(() => phone.office.liftFault());

  test.each(Object.entries(BUTTONS))(
    '%s',
    async (name, { of, path, fillIn, button, says, again = button, arrives }) => {
      if (signedIn !== of) await phone.handTo(of);
      signedIn = of;
      await open(path);
      await fillIn?.();
      const inCode = new RegExp(`^${name.replace(/\$\{.*\}/, '\\w+')}$`);
      const asked = () =>
        phone.office.readJournal().filter((entry) => entry.kind === 'mutation' && inCode.test(entry.name));

      await phone.button(button).last().waitFor();
      phone.office.addFault({ target: '*', fault: { do: 'drop', lost: 'request' } });
      await press(button);
      await until(() => expect(asked().length).toBeGreaterThan(0));
      await phone.pass(25_000);
      await shown(says).waitFor();

      phone.office.liftFault();
      const before = asked().length;
      phone.office.disconnect();
      const isAskedAgain = () => phone.office.readJournal().at(-1)!.outcome === 'answered';
      await until(() => expect(isAskedAgain()).toBe(true));
      await phone.pass(5_000);
      expect(asked()).toHaveLength(before);

      await press(again);
      await until(() => expect(asked().at(-1)).toMatchObject({ outcome: 'answered' }));
      expect(asked()).toHaveLength(before + 1);
      if (arrives) await phone.page.getByLabel(arrives).waitFor();
    },
  );
});
