/*
 * Drives the attendance tab of an application running in a browser page, against a simulated phone
 * and office. One helper wraps a phone into locators, a polling wait and a measure of how much map
 * is drawn, and both groups work through it. Within a group the tests share one phone and build on
 * each other: position, network, permissions, open entries and the clock carry over, so they must
 * run in their order. Actions go in through the page or the simulator's controls, and results are
 * read from the screen, the office's records or the calls sent to the attendance core.
 */
import { createCanvas, loadImage } from '@napi-rs/canvas';
import { until as eventually } from '@simulator/testing/until';
import { type BrowserPhone, DEMONSTRATION, MINUTE, phoneInBrowser } from './phone';

const { mihai, ion, elena } = DEMONSTRATION.workers;
const { aviatiei } = DEMONSTRATION.sites;

/**
 * Holds no state of its own. Each locator is looked up anew when it is used, so the helpers keep
 * working after the application was killed and opened again.
 */
function attendanceTab(phone: BrowserPhone) {
  const part = (id: string) => phone.page.getByTestId(id);
  const button = (name: string | RegExp) => phone.page.getByRole('button', { name, exact: true });
  const text = (words: string | RegExp) => phone.page.getByText(words).first();

  // The polling helper tries again as long as its callback throws, so a plain yes or no is turned
  // into an error here. The last argument ends up in the message when the wait fails.
  const until = (isSo: () => Promise<boolean> | boolean, what: string) =>
    eventually(async () => {
      if (!(await isSo())) throw new Error(`Waited in vain for ${what}`);
    });

  /** Of the map's left edge, beside zone and pills: the share that is lighter than the ground. */
  async function drawnShare(): Promise<number> {
    // The clip leaves out everything that moves or carries text, so what is light in it comes from
    // the map.
    const picture = await loadImage(await phone.page.screenshot({ clip: { x: 0, y: 100, width: 50, height: 110 } }));
    const drawing = createCanvas(picture.width, picture.height).getContext('2d');
    drawing.drawImage(picture, 0, 0);
    // Image data holds four bytes a pixel: red, green, blue, alpha. The remainder 1 keeps green,
    // so 50 by 110 pixels at a scale of one give 5500 values out of 22000 bytes.
    const greens = drawing.getImageData(0, 0, picture.width, picture.height).data.filter((_, index) => index % 4 === 1);
    // A share from 0 to 1. Of 5500 greens, 551 above 24 make just over 0.1, which is what the wait
    // for streets asks for; 550 would not do.
    return greens.filter((green) => green > 24).length / greens.length;
  }

  return {
    part,
    button,
    text,
    until,
    drawnShare,
    open: () => part('tab-pontaj').click(),
    streets: () => until(async () => (await drawnShare()) > 0.1, 'streets on the map'),
    async holdStop() {
      // Hovering does not wait for a button to be enabled, as a click does. The second locator
      // matches it only once it is, so the press cannot begin too early.
      await part('check-out-hold-btn').and(phone.page.locator(':not([aria-disabled=true])')).hover();
      await phone.page.mouse.down();
      // The mouse stays down until the dialog shows, so the length of the hold is not written down
      // here.
      await text('Confirmare Check-out').waitFor();
      await phone.page.mouse.up();
    },
  };
}

describe('by hand, on a small phone', () => {
  const phone = phoneInBrowser({ hasTouch: true });
  const { part, button, text, until, open, streets, drawnShare, holdStop } = attendanceTab(phone);
  // Both times are set in the first test and read by later ones, which therefore cannot run alone.
  let beginning = 0;
  let endOfHours = 0;
  // The demonstration data may hold older entries of this worker. The lower bound leaves those of
  // this run.
  const visits = () => phone.office.listEntries({ workerId: mihai }).filter(({ checkIn }) => checkIn >= beginning);
  const packs = () => phone.control.mapPacks.list();

  test('the map of the site is fetched on Wi-Fi only, and is still drawn offline after a restart', async () => {
    await phone.page.setViewportSize({ width: 360, height: 640 });
    // A shift on each weekday, five minutes long. With the 45 minutes that follow it, the hours
    // end 50 minutes after its start, and the test of the published hours waits for that moment.
    phone.office.publishShift({
      workerId: mihai,
      projectId: aviatiei,
      weekdays: [0, 1, 2, 3, 4, 5, 6],
      startTime: '07:00',
      endTime: '07:05',
    });
    // The hours reach three quarters of an hour beyond the shift.
    endOfHours = phone.office.nextShift({ workerId: mihai })! + 50 * MINUTE;
    phone.control.network.set({ type: 'cellular', isExpensive: true });
    phone.standOn(aviatiei);
    await phone.beginShift(mihai);
    // A minute of slack, so that an entry stamped slightly earlier than this reading still counts.
    beginning = phone.control.time.now() - MINUTE;
    await open();
    await text('Ești la Bloc de locuințe Aviației').waitFor();
    await streets();
    // Checked after the streets are drawn: by then the map has loaded over the mobile network, and
    // still no pack was stored.
    expect(packs()).toEqual([]);

    phone.control.network.set({ type: 'wifi', isExpensive: false });
    // As long as no pack is listed, each try sends the application to the background and back to
    // make it look at the network again. Once one is listed the nudging stops, and the wait is for
    // three complete ones.
    await until(() => {
      if (packs().length === 0)
        for (const state of ['background', 'active'] as const) phone.control.application.setState(state);
      return packs().filter(({ isComplete }) => isComplete).length === 3;
    }, 'three whole packs');

    // Cut before the restart, so that streets drawn afterwards must come from what the phone has
    // stored.
    phone.control.network.disconnect();
    await phone.kill();
    await phone.open();
    await open();
    await streets();
  });

  test('far from every pack the map is bare, and the worker is told that he is at no site', async () => {
    phone.control.position.place({ latitude: 46.77, longitude: 23.6 });
    await text('Nu ești în zona de lucru').waitFor();
    // Exactly zero: a single light pixel in the clip would mean that something is still drawn.
    await until(async () => (await drawnShare()) === 0, 'a bare map');
    await part('check-in-btn').click();
    await text('Eroare localizare').waitFor();
    await button('OK').click();
  });

  test('a press that finds no position leads to the form, wherever he is by then', async () => {
    phone.control.position.place(null);
    await phone.pass(2 * MINUTE);
    await text('Pregătim harta de pontaj').waitFor();
    await part('check-in-btn').click();
    // The tab is left while the search for a position is still running. Its failure after the 15
    // seconds has to show on the home tab.
    await part('tab-home').click();
    await part('home-ready-anchor').waitFor();
    await phone.pass(15_000);
    await text('Pontajul fără GPS este salvat').waitFor();
    await phone.press('Închide');
    await open();
  });

  test('a double tap before he is found, another tab, no network and a kill in between make one closed entry', async () => {
    // Both clicks happen in one call inside the page, so no promise of the first can settle before
    // the second. Two clicks sent from here would leave a gap between them.
    await part('check-in-btn').evaluate((start: HTMLElement) => {
      start.click();
      start.click();
    });
    await part('tab-home').click();
    // The position was taken away in the previous test and returns after the tab was left, so the
    // check-in has to finish from another screen.
    phone.standOn(aviatiei);
    await phone.waitForCheckIn('Check-in reușit!');
    await phone.kill();
    await phone.pass(15 * MINUTE);
    await phone.open();
    await open();
    await holdStop();
    // The dialog is gone by the second tap, which must press nothing beneath it.
    await phone.pressTwice(button('Confirmă').last(), { afterMs: 50 });
    expect(await phone.page.getByRole('heading', { name: 'Raportează o problemă' }).count()).toBe(0);
    // Accepts 10 to 19 minutes. The timer has to count the 15 minutes for which the application
    // was dead.
    await text(/ ·\s1\d min la Bloc de locuințe Aviației/).waitFor();
    // The network has been off since the first test, so the finished visit is still on the phone.
    expect(visits()).toEqual([]);

    phone.control.network.connect();
    await phone.passUntil(() => expect(visits()[0]?.checkOut).toBeDefined(), 10_000);
    // One digit of precision means less than 0.05 hours off: from 0.23 to 0.33 hours, about 14 to
    // 20 minutes. The list must also have exactly one element, so a second entry from the double
    // tap would fail here.
    expect(visits()).toMatchObject([{ projectId: aviatiei, hoursWorked: expect.closeTo(0.28, 1) }]);
  });

  test('when the published hours end the position goes, and a check-in without it waits for a review', async () => {
    // Goes to two minutes before the end and shows that the map is still there, so that its
    // absence two minutes later is due to the hours. The earlier tests must not have used up that
    // time, or the difference turns negative.
    await phone.pass(endOfHours - 2 * MINUTE - phone.control.time.now());
    await part('site-map').waitFor();
    await phone.pass(2 * MINUTE);
    await text('Localizare automată în pauză').waitFor();
    expect(await part('site-map').count()).toBe(0);

    await button('Pontează manual').click();
    await button('Selectează Bloc de locuințe Aviației').click();
    await phone.waitForCheckIn('Pontaj salvat pentru verificare');
    await button('OK').click();
    await part('checked-in-status').waitFor();
    await phone.passUntil(() => expect(visits()).toHaveLength(2), 10_000);
    // The newer entry is expected at the head of the list, before the visit of the previous test.
    expect(visits()[0]).toMatchObject({ payrollStatus: 'blocked_review' });
    const receipts = phone.simulator.backend.change((db) => db.all('attendanceReceipts'));
    const marked = receipts.filter(({ operation }) => operation.payload.requiresReview === true);
    // An array must match in length too, so the receipts of the ordinary visit must not carry the
    // mark.
    expect(marked).toMatchObject([
      { serverEntryId: visits()[0]!._id, operation: { payload: { fallback_reason_code: 'manual_no_gps' } } },
    ]);
  });

  test('the next worker on the phone sees nothing of it', async () => {
    // Without any shift of her own, a programme on her screen could come only from the worker
    // before her.
    for (const { _id } of phone.office.listShifts({ workerId: elena })) {
      phone.simulator.backend.change((db) => db.remove('assignments', _id));
    }
    await phone.signIn(elena);
    await phone.acceptNotices();
    await open();
    await part('map-placeholder').getByText('Firma nu a publicat programul.').waitFor();
    // The home tab behind it may say the same: it stops reading once it is left.
    await phone.page.getByRole('heading', { name: 'VERIFICĂM PONTAJUL' }).waitFor({ state: 'hidden' });
    expect([await part('checked-in-status').count(), await part('site-map').count()]).toEqual([0, 0]);

    await button('Raporteaza o problema cu pontajul').click();
    await phone.page.getByRole('dialog').waitFor();
  });
});

describe('automatically', () => {
  const phone = phoneInBrowser();
  const { part, button, text, until, open, streets } = attendanceTab(phone);
  // Filled by the listener of the first test for as long as the page lives. Later tests compare
  // counts or empty it.
  const coreCalls: string[] = [];

  test('what blocks it is named, and its button leads to the cure', async () => {
    // The page reports a socket when it is opened, so the listener has to be in place before the
    // shift begins.
    phone.page.on('websocket', (socket) =>
      socket.on('framesent', ({ payload }) => {
        // The operation has to follow the service directly in the text of the frame. Frames to
        // other services give undefined and are skipped.
        const operation = /"service":"attendanceCore","operation":"(\w+)"/.exec(String(payload))?.[1];
        if (operation) coreCalls.push(operation);
      }),
    );
    phone.leave();
    await phone.beginShift(ion);
    await open();
    await text('Te pontăm când ajungi la lucru').waitFor();

    phone.control.permissions.setLocationServices(false);
    await text('Locația telefonului e oprită.').waitFor();
    await part('checked-out-status').getByRole('button', { name: 'Verifică permisiuni' }).click();
    await phone.page.waitForURL('**/permissions-setup');
    phone.control.permissions.setLocationServices(true);
    await phone.press('Înapoi');
    await text('Te pontăm când ajungi la lucru').waitFor();
  });

  test('the arrival counts down to the start of the shift', async () => {
    phone.standOn(aviatiei);
    const countdown = text(/Te pontăm în \d+s — rămâi în zonă/);
    const seconds = Number(/\d+/.exec((await countdown.textContent())!)![0]);
    // Skips to three seconds before the end and lets the rest run: with 40 seconds on the screen,
    // 37 pass at once.
    await phone.pass((seconds - 3) * 1000);
    await text('Tura a început').waitFor();
    await text('Ești pontat la Bloc de locuințe Aviației').waitFor();
  });

  test('a minute of the running timer leaves the map and its sources alone', async () => {
    await text('Tura a început').waitFor({ state: 'hidden' });
    await streets();
    // A handle to this very element. If the map were built anew, the old canvas would no longer be
    // connected to the document.
    const canvas = await part('site-map').locator('canvas').elementHandle();
    // A source's data goes to the renderer's worker.
    const handedOver = await phone.page.evaluateHandle(() => {
      const sources: string[] = [];
      const { postMessage } = Worker.prototype;
      // Replaced on the prototype, so workers that already exist are covered. The message is
      // passed on with its receiver and remaining arguments, or the map would stop drawing.
      Worker.prototype.postMessage = function (this: Worker, message, ...rest) {
        if (message?.data?.type === 'geojson' && message.data.data) sources.push(message.data.source);
        Reflect.apply(postMessage, this, [message, ...rest]);
      };
      return sources;
    });
    // Six steps of ten seconds. Each waits for a new reading by the screen, because without one an
    // unchanged map would prove nothing.
    for (let second = 0; second < 60; second += 10) {
      const readings = coreCalls.filter((call) => call === 'getSiteCacheGeometries').length;
      await phone.pass(10_000);
      await until(() => coreCalls.filter((call) => call === 'getSiteCacheGeometries').length > readings, 'a reading');
    }
    expect(await handedOver.jsonValue()).toEqual([]);
    expect(await canvas!.evaluate((drawn) => drawn.isConnected)).toBe(true);

    // The counterpart to the empty list: a move of 0.0001 degrees, about 11 metres, must be
    // recorded, which shows that the recorder works.
    phone.control.position.place({ latitude: 44.4873, longitude: 26.1006 });
    await until(async () => (await handedOver.jsonValue()).length > 0, 'the moved dot');
    expect((await handedOver.jsonValue()).sort()).toEqual(['worker-accuracy', 'worker-dot']);
  });

  test('the map finds the worker again whose move it was following when its size changed', async () => {
    const { page } = phone;
    await page.evaluate(() => {
      const { postMessage } = Worker.prototype;
      // Works once. It hands the new position to the map first, then shrinks the container while
      // the map is about to follow, and puts the previous function back.
      Worker.prototype.postMessage = function (this: Worker, message, ...rest) {
        Reflect.apply(postMessage, this, [message, ...rest]);
        if (message?.data?.source !== 'worker-dot') return;
        document.querySelector<HTMLElement>('.maplibregl-map')!.style.bottom = '100px';
        Worker.prototype.postMessage = postMessage;
      };
    });
    phone.control.position.place({ latitude: 44.4867, longitude: 26.1006 });
    const map = page.locator('.maplibregl-map');
    const isSmaller = () => map.evaluate((container) => (container as HTMLElement).style.bottom === '100px');
    await until(isSmaller, 'a move of the map');
    await until(async () => {
      const { x, y, width, height } = (await map.boundingBox())!;
      // A single pixel in the middle of the container. A green above 200 there is the light dot,
      // not the dark ground.
      const clip = { x: x + width / 2, y: y + height / 2, width: 1, height: 1 };
      const dot = createCanvas(1, 1).getContext('2d');
      dot.drawImage(await loadImage(await page.screenshot({ clip })), 0, 0);
      return dot.getImageData(0, 0, 1, 1).data[1]! > 200;
    }, 'the worker in the middle');
    // Size and position are put back for the tests that follow.
    await map.evaluate((container) => Object.assign((container as HTMLElement).style, { bottom: '0' }));
    phone.control.position.place({ latitude: 44.4873, longitude: 26.1006 });
  });

  test('of skipped minutes only the last one is drawn', async () => {
    // The set also keeps canvases that have left the document, so it counts each map seen during
    // the skip. Drawing every skipped minute would take it beyond two.
    const drawn = await phone.page.evaluateHandle(() => {
      const maps = new Set<Element>(document.querySelectorAll('canvas'));
      new MutationObserver(() => {
        for (const map of document.querySelectorAll('canvas')) maps.add(map);
      }).observe(document, { childList: true, subtree: true });
      return maps;
    });
    await phone.pass(10 * MINUTE);
    await streets();
    expect(await drawn.evaluate((maps) => maps.size)).toBeLessThanOrEqual(2);
  });

  test('behind the list of sites it asks the core nothing', async () => {
    await phone.openLink(`kestrane://projects?projectId=${aviatiei}`);
    await text(/Ești pontat aici din \d\d:\d\d/).waitFor();
    await button('Navighează către Bloc de locuințe Aviației').click();
    await until(() => phone.control.records.openedLinks().length > 0, 'the directions');
    expect(phone.control.records.openedLinks()[0]).toMatch(/\/maps\/dir\/\?api=1&destination=44\.4872,26\.1006$/);
    await button('Închide').click();
    await text('la 0 m').waitFor();

    // Emptied after the screen has settled, so calls from the change of screens do not count.
    coreCalls.length = 0;
    // Four readings by others show that the core is still being asked, which gives the missing
    // call its meaning.
    await until(async () => {
      await phone.pass(5000);
      return coreCalls.filter((call) => call === 'getUiProjection').length >= 4;
    }, 'the readings of others');
    // Only this screen asks for them, and with each of its readings.
    expect(coreCalls).not.toContain('getSiteCacheGeometries');
  });

  test('the departure counts down too', async () => {
    await open();
    phone.leave();
    await text(/Se închide în \d+s dacă rămâi afară/).waitFor();
    await phone.pass(5 * MINUTE);
    await text('Te pontăm când ajungi la lucru').waitFor();
  });

  test('whoever allows his location only while he looks presses a button, and is believed where he is seen', async () => {
    phone.control.permissions.set('locationBackground', 'denied');
    phone.standOn(aviatiei);
    const since = phone.control.time.now();
    await button('Pontează manual').click();
    await phone.waitForCheckIn('Check-in reușit!');
    // The lower bound passes over the entry from the automatic arrival, which this worker also
    // has.
    const { payrollStatus } = await phone.entry(ion, ({ checkIn }) => checkIn >= since - MINUTE);
    expect(payrollStatus).not.toBe('blocked_review');
  });
});
