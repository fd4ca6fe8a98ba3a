/*
 * Plays a worker and the person who reviews his work on one phone in a browser, and compares what
 * the screens say with what the simulated office holds. An action goes in through the buttons and
 * fields, and its result is read back through `phone.office`, mostly inside `until`, because
 * sending takes a while. The tests share that phone and that office and depend on their order: a
 * test that does not hand the phone over goes on with whoever held it last. Two of them cut the
 * network or end the application and expect the stored actions to arrive once and in order.
 */
import { until } from '@simulator/testing/until';
import { DEMONSTRATION, phoneInBrowser } from './phone';

const { ion, vasile } = DEMONSTRATION.workers;
const { aviatiei: projectId } = DEMONSTRATION.sites;
const phone = phoneInBrowser({ hasTouch: true });
const { button, press, field, openPath: open } = phone;

/**
 * Hidden copies of a text do not count, only a visible one. `exact` has an effect for strings
 * only; a regular expression decides by itself how much it matches.
 */
const sees = (text: string | RegExp) =>
  phone.page.getByText(text, { exact: true }).locator('visible=true').first().waitFor();
/** On the smallest screen that a worker has, without scrolling. */
async function isInView(text: string): Promise<boolean> {
  // The box is measured from the top of the viewport and is null for an element that is not shown.
  // With a height of 640, a text that is 20 high and starts at 630 ends at 650 and so is not in
  // view.
  const box = await phone.page.getByText(text, { exact: true }).locator('visible=true').first().boundingBox();
  return box !== null && box.y >= 0 && box.y + box.height <= phone.page.viewportSize()!.height;
}
/**
 * Looks the task up anew on each call, so a polling caller sees the office change. It searches the
 * tasks of `ion` only; for another worker's task it gives undefined, in spite of the `!`.
 */
const atOffice = (taskId: string) => phone.office.listTasks({ workerId: ion }).find(({ _id }) => _id === taskId)!;

beforeAll(async () => {
  // Granted before the first photo is taken, since both reports below need the camera.
  phone.control.permissions.set('camera', 'granted');
  await phone.beginShift(ion);
});

test('a task is done, sent back, redone and accepted, and the office has each step once', async () => {
  const steps = ['Rosturile sunt pline!', 'Molozul e strâns'];
  const taskId = phone.office.createTask({
    workerId: ion,
    projectId,
    title: 'Zid la parter',
    steps,
    requiresPhoto: true,
  });
  await open('/teren');
  await press(/^Zid la parter/);
  await press('Accept lucrarea');
  await press('Încep lucrul');
  await button('Trimit spre verificare').waitFor();
  await phone.page.getByRole('checkbox', { name: /Rosturile/ }).click();
  // This saves the first tick alone and accounts for the first `steps_submitted` in the history at
  // the end.
  await press('Salvează pașii');
  await sees('Pași primiți de firmă');
  const ticksAtOffice = () => atOffice(taskId).checklist?.items.map(({ checked }) => checked);
  // He does not save this one: it goes with his report.
  await phone.page.getByRole('checkbox', { name: /Molozul/ }).click();
  // 75 is no number of minutes, so the report has to stay on the screen with a hint instead of
  // being sent.
  await field('Ore la lucrarea asta').fill('7:75');
  await press('Trimit spre verificare');
  await sees('Scrie orele ca 7:30 sau 7,5.');
  // 7:30 must reach the office as 7 × 60 + 30 = 450 minutes.
  await field('Ore la lucrarea asta').fill('7:30');
  await press('Fă o poză');
  await phone.page.getByLabel('Poză trimisă').waitFor();
  await field('Observație sau blocaj').fill('Gata până sus');
  // Made small before sending, so that the confirmation is measured on the small screen. The size
  // is not set back, and the later tests in this file run with it.
  await phone.page.setViewportSize({ width: 360, height: 640 });
  await press('Trimit spre verificare');
  await until(() => expect(atOffice(taskId).report).toMatchObject({ workMinutes: 450, note: 'Gata până sus' }));
  // The second tick was never saved by its own button, so true in second place shows that the
  // report took it along.
  expect(ticksAtOffice()).toEqual([true, true]);
  await sees('Trimis la verificare');
  await until(async () => expect(await isInView('Trimis la verificare')).toBe(true));

  // Leaves the phone with `vasile`; whoever goes on as the worker must hand it back first. The
  // note is for sending work back only, as accepting has no such field here.
  const review = async (choice: string, decision: string, note?: string) => {
    await phone.handTo(vasile);
    await open('/teren');
    // The number is part of the label, so both reviews need exactly two items waiting: this task
    // and one that the test did not make.
    await press('De verificat · 2');
    await sees('„Gata până sus”');
    const photo = phone.page.getByLabel('Fotografia 1').locator('img');
    // An image has a natural width of 0 until it has loaded, and keeps it if loading fails. An
    // element that is merely present would not prove that the photo arrived.
    await until(async () =>
      expect(await photo.evaluate((image: HTMLImageElement) => image.naturalWidth)).toBeGreaterThan(0),
    );
    await button(choice).first().click();
    if (note) await field('Ce trebuie refăcut?').fill(note);
    await press(decision);
    await sees(/^Lucrarea e /);
  };
  await review('Cere refacere', 'Trimite înapoi', 'Colțul nu e drept');

  await phone.handTo(ion);
  // The second round goes through the project's page instead of `/teren`, so both ways of
  // reporting are used on one task.
  await open(`/projects?projectId=${projectId}`);
  await press(/^Zid la parter/);
  await sees('Colțul nu e drept');
  await press('Începe lucrarea');
  await press('OK');
  // The name of the row now includes the new state, so this press waits until the start has taken
  // effect.
  await press(/^Zid la parter, în lucru/);
  // The box still has its tick from the first round, so this click takes it away. That is why the
  // office must end with true, false.
  await phone.page.getByRole('checkbox', { name: /Molozul/ }).click();
  await press('Pregătește raportul');
  await field('Observații (opțional)').fill('Gata până sus');
  await press('Fă o poză');
  await phone.page.getByLabel('Poză trimisă').waitFor();
  await press('Trimite spre verificare');
  await sees('Raport salvat pe telefon');
  await until(() => expect(atOffice(taskId).completionState).toBe('submitted'));
  expect(ticksAtOffice()).toEqual([true, false]);
  await review('Acceptă', 'Acceptă lucrarea');

  // Arrays are compared in full length and order here, so an event that was recorded twice would
  // fail. The 450 minutes come from the first report, as no hours were typed in the second round.
  expect(atOffice(taskId)).toMatchObject({
    status: 'completed',
    report: { workMinutes: 450 },
    history: [
      'accepted',
      'started',
      'steps_submitted',
      'steps_submitted',
      'completion_submitted',
      'rework_requested',
      'started',
      'steps_submitted',
      'completion_submitted',
      'approved',
    ],
  });
});

test('a start, a report of a problem and a half-typed one outlive the end of the application without a network', async () => {
  const taskId = phone.office.createTask({ workerId: ion, projectId, title: 'Șapă la subsol' });
  // Picks out the two titles that this test enters, so that other problems at the office do not
  // disturb the count.
  const reported = () => phone.office.listIssues().filter(({ title }) => /^(Apă în|Podine la) subsol$/.test(title));
  await phone.handTo(ion);
  await open('/teren');
  await button(/^Șapă la subsol/).tap();
  // The second press comes 50 ms after the first, when the next button may already lie under the
  // finger. It must accept the task without starting it too, which the check after the rest
  // confirms.
  await phone.pressTwice(button('Accept lucrarea'), { afterMs: 50, next: 'Încep lucrul' });
  await button('Încep lucrul').waitFor();
  await phone.rest();
  expect(await button('Încep lucrul').isVisible()).toBe(true);
  phone.control.network.disconnect();
  await press('Încep lucrul');
  await sees('Acțiune salvată pe telefon');
  await press('Înapoi');

  await press('Raportează problemă');
  await field('Titlu scurt').fill('Apă în subsol');
  await field('Ce s-a întâmplat?').fill('Curge pe la fundație');
  await press('Salvează problema');
  await press('Înapoi la Munca mea');
  await sees(/^Apă în subsol ·\s/);
  await press('Raportează problemă');
  // Typed key by key and without a title, so the form is unfinished when the application ends. The
  // kill waits for the notice that the draft is kept.
  await field('Ce s-a întâmplat?').pressSequentially('Lipsesc două podine de la');
  await sees('Ciornă salvată pe telefon · netrimisă');
  await phone.kill();

  await open('/teren-problema');
  await until(async () => expect(await field('Ce s-a întâmplat?').inputValue()).toBe('Lipsesc două podine de la'));
  await field('Titlu scurt').fill('Podine la subsol');
  await press('Salvează problema');
  await button('Înapoi la Munca mea').waitFor();
  await open(`/teren-detaliu?subjectType=task&subjectId=${taskId}`);
  await sees('Acțiune salvată pe telefon');
  // The start has not reached the office yet, but the reopened screen must remember it and not
  // offer it a second time.
  expect(await button('Încep lucrul').count()).toBe(0);
  expect(reported()).toEqual([]);

  // The actions grow ten minutes old before the network returns; they must still be sent, and each
  // only once.
  await phone.pass(10 * 60_000);
  phone.control.network.connect();
  await button('Trimit spre verificare').waitFor();
  expect(atOffice(taskId).history).toEqual(['accepted', 'started']);
  expect(reported()).toHaveLength(2);
});

test('ticks and a report that were entered piece by piece without a network arrive by themselves, in their order', async () => {
  const steps = ['Plasa e pusă', 'Marginea e dreaptă'];
  const taskId = phone.office.createTask({ workerId: ion, projectId, title: 'Șapă la etaj', steps });
  const page = `/teren-detaliu?subjectType=task&subjectId=${taskId}`;
  const box = (name: RegExp) => phone.page.getByRole('checkbox', { name });
  await open('/teren');
  await press(/^Șapă la etaj/);
  await press('Accept lucrarea');
  await press('Încep lucrul');
  await button('Trimit spre verificare').waitFor();
  await box(/Plasa/).click();
  await sees('Bife nesalvate');
  // The tick is not saved to the office, so the test waits until it is in the phone's own storage
  // before the kill. The character classes accept quotes with any number of backslashes, as nested
  // JSON has them.
  await until(() => expect(phone.keptTexts()).toMatch(/Plasa e pusă[\\"]+\][\\"]+:true/));
  await phone.kill();

  await open(page);
  await until(async () => expect(await box(/Plasa/).isChecked()).toBe(true));
  await field('Ore la lucrarea asta').fill('7:30');
  phone.control.network.disconnect();
  await press('Salvează pașii');
  await sees('Pași salvați pe telefon');
  await box(/Marginea/).click();
  await press('Trimit spre verificare');
  await sees('Raport salvat pe telefon');
  await sees('Pași salvați pe telefon');
  await phone.kill();

  // The network returns while the application is closed, and it is reopened at `/`. Sending must
  // not depend on the task's page being open.
  phone.control.network.connect();
  await phone.pass(2 * 60_000);
  await open('/');
  await until(() => expect(atOffice(taskId).report).toMatchObject({ workMinutes: 450 }));
  // The ticks were entered in two goes but arrive as one `steps_submitted`, ahead of the report,
  // with both boxes ticked.
  expect(atOffice(taskId).history).toEqual(['accepted', 'started', 'steps_submitted', 'completion_submitted']);
  expect(atOffice(taskId).checklist?.items.map(({ checked }) => checked)).toEqual([true, true]);
});

test('the owner of a problem resolves it with a photo', async () => {
  await open('/teren');
  await press(/^Lipsă balustradă/);
  await field('Ce ai făcut ca să o rezolvi?').fill('Am montat-o la loc');
  await press('Fă o poză');
  await phone.page.getByLabel('Poză trimisă').waitFor();
  await press('Am rezolvat');
  await sees('Rezolvată, se verifică');
  // The last problem in the office's list is taken to be the resolved one. The photo list must
  // hold exactly one string.
  expect(phone.office.listIssues().at(-1)).toMatchObject({ status: 'resolved', photoUrls: [expect.any(String)] });
});

test('a phone that is new to a site chief has all of his work while he looks at it', async () => {
  for (let number = 1; number <= 120; number += 1) {
    phone.office.createTask({ workerId: vasile, projectId, title: `Grinda ${number}` });
  }
  await phone.handTo(vasile);
  // Any total from 100 to 199 will do, so tasks that he had before these 120 do not matter.
  await open('/teren');
  await sees(/^De verificat \(1\d\d\)$/);
  // The latest to arrive stand first, in no order that a test could know.
  await field('Caută în lucrări și cereri').fill('Grinda 120');
  await sees('Grinda 120');
});
