/*
 * Follows two machines through logged hours, handovers, a defect and a loss, on one phone that is
 * handed from worker to worker. The steps are taken on the pages, and the outcome is read from the
 * simulated office. The tests depend on their order: the excavator goes from Ion to Mihai in the
 * second, who must hold it in the last, and the mixer that Vasile receives in the third is the one
 * whose hours he logs in the fourth.
 */
import { until } from '@simulator/testing/until';
import { DEMONSTRATION, MINUTE, phoneInBrowser } from './phone';

const { ion, vasile, mihai } = DEMONSTRATION.workers;
const { excavator, mixer } = DEMONSTRATION.machines;
const phone = phoneInBrowser();
const { button, press, field, openPath: open } = phone;

const text = (words: string | RegExp) => phone.page.getByText(words).locator('visible=true');
const sees = (words: string | RegExp) => text(words).first().waitFor();
const openMachine = () => open(`/utilaj-sef?equipmentId=${excavator}`);
/**
 * Asks the office anew at each call, so until can wait for a change in it.
 */
const atOffice = () => phone.office.listMachines().find(({ _id }) => _id === excavator)!;

beforeAll(() => phone.beginShift(vasile));

test('hours whose answer is lost wait through a kill and another worker, and count once', async () => {
  await open('/utilaje');
  await press('Miniexcavator 3,5 t. La Ion Popescu');
  await press('Notez orele');
  // Refused, since 75 cannot be minutes. The page stays open and the amount is typed again below.
  await field('Ore').fill('7:75');
  await press('Trimite');
  await sees('Scrie ore între 0 și 24');

  const target = 'equipmentSiteMachineSession:logSiteMachineHoursForSession';
  // Only the answer is lost: the office has already counted the hours, as the wait for one usage
  // shows, while the phone does not know it. The fault holds for one call, so the later retry is
  // answered.
  phone.office.addFault({ target, fault: { do: 'drop' }, times: 1 });
  await field('Ore').fill('7,5');
  await press('Trimite');
  await until(() => expect(atOffice().usage).toHaveLength(1));
  await phone.kill();

  await phone.handTo(mihai);
  await openMachine();
  await sees('Utilajul nu mai e pe un șantier pe care îl conduci.');
  // The request belongs to Vasile and must not be shown to Mihai, who uses the same phone.
  expect(await text('Ore: 7.5').count()).toBe(0);

  await phone.handTo(vasile);
  await openMachine();
  await sees('Ore: 7.5');
  // While the request is undecided, the other actions on the machine are not offered.
  expect(await button('Mai multe').count()).toBe(0);
  await press('Reîncearcă trimiterea');
  await sees('Cererea originală este confirmată.');
  await button('Notez orele').waitFor();
  // The list must hold exactly one usage, so the repeated request was recognised and not added.
  // The typed 7,5 arrives as the number 7.5.
  expect(atOffice().usage).toMatchObject([{ hoursUsed: 7.5, workerId: vasile }]);
});

test('a handover that the chief starts ends when both workers have confirmed it', async () => {
  await press('Mai multe');
  await press('Predă altcuiva');
  await phone.page.getByRole('radio', { name: 'Mihai Radu' }).click();
  await field('Motivul').fill('Ion pleacă în concediu');
  await press('Trimite');
  await sees('Predare în așteptare: de la Ion Popescu la Mihai Radu.');

  const confirmAs = async (workerId: string, confirmation: string) => {
    await phone.handTo(workerId);
    await open(`/teren-detaliu?subjectType=equipment&subjectId=${excavator}`);
    // Waits for the machine's details before the confirmation is pressed.
    await sees('Revizie pe');
    await press(confirmation);
  };
  await confirmAs(mihai, 'Confirm că l-am primit de la Ion Popescu');
  // One confirmation is not enough: Ion remains the holder until he has confirmed as well.
  await until(() => expect(atOffice()).toMatchObject({ holderId: ion, handover: { confirmedBy: ['recipient'] } }));
  await confirmAs(ion, 'Confirm că l-am predat lui Mihai Radu');
  await until(() => expect(atOffice().holderId).toBe(mihai));
});

test('a chief to whom a machine is handed is led from its site to the page on which he signs', async () => {
  await phone.handTo(vasile);
  phone.office.giveMachine({ equipmentId: mixer, workerId: vasile });
  await open(`/utilaj-sef?equipmentId=${mixer}`);
  await press(/^Predare în așteptare/);
  await press(/^Confirm că l-am primit/);
  await until(() => expect(phone.office.listMachines().find(({ _id }) => _id === mixer)!.holderId).toBe(vasile));
});

test('hours that a chief wrote without a network go out from where he was moved to', async () => {
  await phone.handTo(vasile);
  await open(`/utilaj-sef?equipmentId=${mixer}`);
  await press('Notez orele');
  await field('Ore').fill('6');
  phone.control.network.disconnect();
  await press('Trimite');
  await sees('Fără internet. Cererea originală este păstrată');
  // Read before the shifts are withdrawn, because the hours must later be booked on this site and
  // not on wherever the chief is by then.
  const { projectId } = phone.office.listMachines().find(({ _id }) => _id === mixer)!;
  // Two rounds, each withdrawing the first shift that the office then lists for him at that site.
  for (const _ of ['its hours', 'the site']) {
    const shift = phone.office.listShifts({ workerId: vasile }).find((one) => one.projectId === projectId)!;
    phone.office.withdrawShift({ shiftId: shift._id });
  }
  // The network returns only when he has lost the site, so the waiting request is sent after the
  // move.
  phone.control.network.connect();

  await open('/utilaje');
  await sees('Miniexcavator 3,5 t · EX-04');
  // The s flag lets the dot cross line breaks in the button's name, so that the action and the
  // hours are found together.
  await press(/^Notez orele.*Ore: 6/s);
  await sees('Utilajul nu mai e pe un șantier pe care îl conduci.');
  // The page says that the machine is no longer his to manage, yet the request written earlier can
  // still be sent from it.
  await press('Reîncearcă trimiterea');
  await sees('Orele sunt notate.');
  const { usage } = phone.office.listMachines().find(({ _id }) => _id === mixer)!;
  expect(usage).toMatchObject([{ hoursUsed: 6, projectId, workerId: vasile }]);
});

test('a refusal tells its true reason, and leaves the machine and the request in sight', async () => {
  await phone.handTo(vasile);
  await openMachine();
  await press('Mai multe');
  await press('Raportează un defect');
  await field('Motivul').fill('Pierde ulei');
  // Changed behind the open form, so what the form sends rests on a revision that is out of date.
  phone.simulator.backend.change((db) => db.patch('equipment', excavator, { defectRevision: 5 }));
  await press('Trimite');
  await sees('Utilajul s-a schimbat.');
  await sees('Miniexcavator 3,5 t · EX-04');
  // The typed reason has to survive the refusal, so the worker need not write it again.
  await sees('Pierde ulei');
});

test('its holder logs, inspects and reports a machine offline, gives it back, and loses it another time', async () => {
  const openOwn = () => open(`/teren-detaliu?subjectType=equipment&subjectId=${excavator}`);
  await phone.handTo(mihai);
  await openOwn();
  await press('Mai multe');
  // The page has to be complete before the network is cut.
  await button('Am predat utilajul').waitFor();
  phone.control.network.disconnect();
  await field('Ore').fill('3,5');
  await field('Litri').fill('12');
  await press('Salvează utilizarea');
  await field('Ce ai verificat?').fill('Ulei și șenile');
  await press('Salvează inspecția');
  await field('Ce nu funcționează?').fill('Cupa joacă');
  await press('Salvează defectul');
  await press('Am predat utilajul');
  await press('Da, l-am predat');
  // Usage, inspection, defect and return make the four.
  await sees('4 acțiuni sunt salvate pe telefon');

  await phone.pass(10 * MINUTE);
  phone.control.network.connect();
  const verdicts = () => phone.office.readAgent({ workerId: mihai }).fieldActions.map(({ status }) => status);
  // The first is his confirmation of the handover.
  await until(() => expect(verdicts()).toEqual(Array(5).fill('accepted')));
  // Sought among the others, since the hours that Vasile logged in the first test are in the same
  // list.
  expect(atOffice().usage).toContainEqual(expect.objectContaining({ hoursUsed: 3.5, fuelUsed: 12, workerId: mihai }));
  await openOwn();
  await sees('Predarea așteaptă confirmarea biroului.');
  await sees('Cupa joacă');

  // The return is completed and the machine given to him once more, because it must be in his
  // hands again before he can report it lost.
  phone.office.confirmMachineReturn({ equipmentId: excavator });
  phone.office.giveMachine({ equipmentId: excavator, workerId: mihai });
  await openOwn();
  await press('Confirm că l-am primit');
  await until(() => expect(atOffice().holderId).toBe(mihai));
  await openOwn();
  await press('Mai multe');
  await press('L-am pierdut');
  await press('Da, e pierdut');
  await until(() => expect(atOffice().custodyState).toBe('lost'));
});
