/*
 * Exchanges messages between a worker's phone and the simulated office: text, voice and photos,
 * drafts, and a team's conversation. The tests run on one phone that is signed in once, and each
 * continues from the screen and the threads left by the one before. What the screen claims is
 * compared with what the office has received and with the files in the phone's cache, where
 * readable copies of photos and recordings may lie only for a while. Kills and lost connections
 * are placed where a message or file is halfway.
 */
import { readdirSync } from 'node:fs';
import { join } from 'node:path';
import { until } from '@simulator/testing/until';
import { DEMONSTRATION, MINUTE, phoneInBrowser } from './phone';

const { ion: workerId, andrei, mihai } = DEMONSTRATION.workers;
const { team: teamId } = DEMONSTRATION;
const phone = phoneInBrowser();
const { button } = phone;

/**
 * Hidden matches are left out, so a screen that remains in the page behind another adds nothing to
 * a count.
 */
const text = (words: string | RegExp) => phone.page.getByText(words, { exact: true }).filter({ visible: true });
const input = () => phone.page.getByLabel('Răspuns pentru coordonator').filter({ visible: true });
/**
 * Looks straight into the cache folder and its subfolders for images and recordings under their
 * usual endings. An empty list means that no such copy is left.
 */
const plainCopies = () =>
  readdirSync(join(phone.folder, 'phone', 'cache'), { recursive: true, encoding: 'utf8' }).filter((name) =>
    /\.(jpe?g|wav|m4a)$/.test(name),
  );
/**
 * Messages from the phone that the office has really taken in: those with an id given by the
 * client and no longer queued.
 */
const arrived = () =>
  phone.office
    .listThreads({ workerId })
    .flatMap(({ messages }) => messages)
    .filter(
      ({ direction, clientMessageId, status }) => direction === 'inbound' && clientMessageId && status !== 'queued',
    );

/**
 * The screen is refreshed in every round, as the state of a message may change at the office. The
 * number must be met exactly, so a message sent twice fails as well. `\s` also fits a non-breaking
 * space.
 */
async function refreshUntil(label: string, count: number): Promise<void> {
  await until(async () => {
    await button('Actualizează conversația').click();
    expect(await text(new RegExp(` ·\\s${label}$`)).count()).toBe(count);
  });
}

async function openInbox(): Promise<void> {
  await phone.page.getByTestId('home-ready-anchor').waitFor();
  await button('Toate mesajele').click();
}

beforeAll(async () => {
  phone.allowEverything('camera', 'microphone');
  await phone.signIn(workerId);
  await phone.consent();
  await phone.page.getByTestId('home-ready-anchor').waitFor();
  // Without a push token the office could not reach the phone, and the first test starts from a
  // notice.
  await until(() => expect(phone.simulator.backend.change((db) => db.all('pushTokens'))).toHaveLength(1));
});

test('a worker answers the office with text, voice and a photo, and opens its photo again offline', async () => {
  phone.office.answerWorker({ workerId, kind: 'voice', body: 'Ascultă asta' });
  phone.office.answerWorker({ workerId, kind: 'photo', body: 'Planul etajului' });
  const notice = () =>
    phone.control.notifications.state().shown.find(({ content }) => content.body === 'Planul etajului');
  await until(() => expect(notice()).toBeDefined());
  await phone.control.notifications.tap(notice()!.identifier);

  await button('Deschide fotografia').click();
  await phone.page.getByRole('img', { name: 'Fotografie din conversație' }).waitFor({ state: 'attached' });
  await button('Închide fotografia').click();
  await button('Ascultă nota vocală').click();
  // The recording must first appear in the cache for playing and then go away again. Checking only
  // the second could pass before the playing has begun.
  await until(() => expect(plainCopies()).toEqual([expect.stringMatching(/m4a$/)]));
  await until(() => expect(plainCopies()).toEqual([]));

  await input().fill('  Am înțeles  ');
  await button('Trimite răspunsul').click();
  await button('Înregistrează notă vocală').click();
  await text(/^Se înregistrează/).waitFor();
  // Simulated seconds, which the length of the recording must reach when it is measured below.
  await phone.pass(4000);
  await button('Oprește și trimite nota vocală').click();
  await button('Trimite o fotografie').click();
  await refreshUntil('Trimis', 3);
  // Also shows that the spaces around the typed text are cut off before it is sent.
  expect(arrived().map(({ body }) => body)).toEqual(['Am înțeles', 'Mesaj vocal', 'Fotografie']);
  const [, voiceUrl, photoUrl] = arrived().map(({ url }) => url);
  // Runs in the browser, which loads both files from the office and reports the length of the
  // recording and the width of the photo. A file that cannot be decoded never resolves.
  const [seconds, width] = (await phone.page.evaluate(`Promise.all([
    new Promise((done) => Object.assign(new Audio('${voiceUrl}'), { onloadedmetadata() { done(this.duration); } })),
    new Promise((done) => Object.assign(new Image(), { src: '${photoUrl}', onload() { done(this.width); } })),
  ])`)) as number[];
  expect([seconds! >= 4, width]).toEqual([true, 640]);
  phone.office.markThreadSeen({ threadId: arrived()[0]!.threadId });
  await refreshUntil('Citit de birou', 4);

  phone.control.network.disconnect();
  await text('Fără internet. Mesajele salvate rămân pe telefon.').waitFor();
  await button('Deschide fotografia').first().click();
  await button('Închide fotografia').waitFor();
  // The photo is left open, so its readable copy is still there when the process is killed. The
  // next start has to remove it.
  expect(plainCopies()).toHaveLength(1);
  await phone.kill();
  phone.control.network.connect();
  await phone.open();
  await until(() => expect(plainCopies()).toEqual([]));
});

test('a draft outlives a kill with its link, and is sent about that site', async () => {
  await openInbox();
  await button('Conversația cu biroul').click();
  await input().fill('Lipsește cimentul');
  await button('Leagă mesajul de o lucrare sau cerere').click();
  await button('Deschide conversația: Bloc de locuințe Aviației').click();
  await button('Elimină legătura din mesaj').waitFor();
  // The kill must not come before the draft is stored, and this line on the screen says when it
  // is.
  await text('Ciornă salvată pe telefon · netrimisă').waitFor();
  await phone.kill();

  await phone.open();
  await openInbox();
  await button('Mesaj nou').click();
  // The link to the site has to come back together with the text, though a new message was asked
  // for.
  await button('Elimină legătura din mesaj').waitFor();
  expect(await input().inputValue()).toBe('Lipsește cimentul');
  await button('Trimite răspunsul').click();
  await button('Deschide detaliile: Bloc de locuințe Aviației').waitFor();
  // Two threads are expected: the earlier one, whose content does not matter here, and a new one
  // about the site.
  await until(() =>
    expect(phone.office.listThreads({ workerId })).toMatchObject([
      {},
      { subjectType: 'site', messages: [{ body: 'Lipsește cimentul' }] },
    ]),
  );
  // Goes back from the thread, because the next test looks for the list of conversations.
  await button('Înapoi').click();
});

test('a message to the team that is written offline arrives once, unless the team has changed', async () => {
  // Reads the team's messages at the office, not on the screen.
  const ofIon = () => phone.office.listTeams()[0]!.messages.filter(({ authorId }) => authorId === workerId);
  const writeOffline = async (body: string) => {
    phone.control.network.disconnect();
    // Waits until the application has noticed the loss of the connection; otherwise the message
    // could still go out directly.
    await text(/^Fără internet\. Mesajele compuse/).waitFor();
    await phone.page.getByLabel('Mesaj pentru echipă').fill(body);
    await button('Trimite mesajul echipei').click();
    await text(/^(Salvat pe telefon|Se trimite|Se retrimite automat)$/).waitFor();
  };
  const reconnect = async () => {
    phone.control.network.connect();
    await text(/^Fără internet\. Mesajele compuse/).waitFor({ state: 'hidden' });
    // A minute passes so that a waiting message gets its turn to be sent again.
    await phone.pass(MINUTE);
  };
  await button('Conversații cu echipele').click();
  await button('Echipa de structură, 2 mesaje necitite').click();
  phone.office.writeToTeam({ teamId, workerId: andrei, body: 'A venit betonul' });
  await text('A venit betonul').waitFor();

  await writeOffline('Cobor acum');
  await reconnect();
  await text('Ion Popescu').waitFor();
  await writeOffline('Doar pentru noi');
  // The team changes while the message is waiting on the phone. It was written for the former
  // members and must not reach the new circle.
  phone.office.setTeamMember({ teamId, workerId: mihai, isMember: true });
  await reconnect();
  await text('Echipa s-a schimbat. Compune un mesaj nou după verificarea grupului.').waitFor();
  // The office has the first message once and the second not at all, and the screen does not show
  // the first one twice.
  expect([ofIon().map(({ body }) => body), await text('Cobor acum').count()]).toEqual([['Cobor acum'], 1]);
});
