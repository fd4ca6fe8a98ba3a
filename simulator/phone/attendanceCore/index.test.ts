/*
 * Drives a simulated phone with the attendance core through hours and days of simulated time, and
 * checks what ends up in its outbox, its projection and its health snapshot. A typical test gives
 * the phone its authorised hours, moves the worker by setting `place` and telling the core, lets
 * time pass, and compares the recorded transitions. The expected times are mostly those of the
 * worker's moves, though the core becomes sure of them later, so the runs go on past the last
 * move. `live` and `transitions` carry most of this.
 */
import { appendFileSync } from 'node:fs';
import { join } from 'node:path';
import type { NativeQueuePage } from '@/platform/attendanceCore/attendanceCore.types';
import { applyClockOffset } from '@/utils/time/captureSkew';
import {
  FAR_AWAY,
  HOUR,
  MINUTE,
  MORNING,
  PhoneWithCore,
  SITE_A,
  SITE_B,
  WORKER,
  workerConfiguration,
  workingPhone,
} from '../../testing/attendanceCore';
import { SYNC_TASK } from '.';

/**
 * Times count from the start of the simulated day, not from midnight: at(8, 40) is eight hours and
 * forty minutes after `MORNING`. Fractions work as well, so at(8.75) equals at(8, 45); one of the
 * later tables relies on this.
 */
const at = (hours: number, minutes = 0) => MORNING + hours * HOUR + minutes * MINUTE;

type Step = [time: number, place: PhoneWithCore['place']];

/** Walks the worker through a day; `between` runs after every minute. */
function live(phone: PhoneWithCore, steps: Step[], until: number, between: () => void = () => undefined): void {
  const walk = (end: number) => {
    // The last stride is cut to what is left, so a step may lie between two minutes: towards at(2)
    // - 30_000 the walk makes 119 strides of a minute and one of 30 seconds. A step whose time has
    // already come makes no stride and takes effect at once.
    while (phone.now < end) {
      phone.pass(Math.min(MINUTE, end - phone.now));
      between();
    }
  };
  // Steps must be in order of time. Time passes first and the worker moves after it, so he stays
  // at the former place right up to the step's time.
  for (const [time, place] of steps) {
    walk(time);
    phone.place = place;
    phone.core.surroundingsChanged();
  }
  walk(until);
}

/** The recorded transitions: what, where, and the time that counts for pay once the application has set it right. */
async function transitions(phone: PhoneWithCore) {
  const rows = await phone.module.listUnresolvedAttendanceOutbox(100, null);
  return rows.map(({ payload }) => {
    const { action, projectId, checkInTs, checkOutTs, interruptedAt, deviceClockOffsetMs } = payload;
    // The order of the fallbacks matters: the row of a check-out also carries the time of its
    // check-in, so `checkInTs` may be used only where neither of the other two is present.
    const time = Number(checkOutTs ?? interruptedAt ?? checkInTs);
    return [action, projectId, applyClockOffset(time, Number(deviceClockOffsetMs)).corrected];
  });
}

/**
 * The two short stays test what must not be booked: one minute at the second site, and three
 * minutes away from the first. The hour away from at(7) is long enough to end a visit, and the
 * move at at(9) has no time between the sites at all.
 */
const DAY: Step[] = [
  [at(1), SITE_B], // A bus that drives past.
  [at(1, 1), FAR_AWAY],
  [at(2), SITE_A],
  [at(6), FAR_AWAY], // To the shop and back.
  [at(6, 3), SITE_A],
  [at(7), FAR_AWAY],
  [at(8), SITE_A],
  [at(9), SITE_B], // Straight to the other site.
];

/**
 * Eight moves come down to five transitions. The change of site at at(9) gives two rows with the
 * same time, the check-out first, so that the worker is not on two sites at once.
 */
const BOOKED = [
  ['checkin', 'p-a', at(2)],
  ['checkout', 'p-a', at(7)],
  ['checkin', 'p-a', at(8)],
  ['checkout', 'p-a', at(9)],
  ['checkin', 'p-b', at(9)],
];

describe('a day of position fixes', () => {
  it('is booked by when the worker came and went, not by when the core became sure', async () => {
    // The run ends an hour after the last move, which leaves the core time to become sure of the
    // check-in at the second site. The row must still say at(9).
    const phone = await workingPhone();
    live(phone, DAY, at(10));
    expect(await transitions(phone)).toEqual(BOOKED);
  });

  it('is booked the same when the core is killed again and again, also in the middle of a write', async () => {
    const phone = await workingPhone();
    live(phone, DAY, at(10), () => {
      // The piece is an entry cut off in the middle of its JSON, and it is written before the kill
      // so that the next core finds it at the end of the journal. Over ten hours this happens
      // after each of 600 minutes, so whatever the core knows about an arrival or a departure in
      // progress has to survive in the journal too.
      appendFileSync(join(phone.folder, 'core.journal'), '[["sessions","firma-1|ana",{"projectId"');
      phone.killCore();
    });
    expect(await transitions(phone)).toEqual(BOOKED);
  });

  it.each([
    ['outside the authorised hours', async (phone: PhoneWithCore) => phone.passUntil(at(13))],
    [
      'without consent',
      async (phone: PhoneWithCore) => phone.module.configure({ trackingConsent: false }, [SITE_A, SITE_B]),
    ],
    [
      'after the worker has stopped',
      async (phone: PhoneWithCore) => phone.module.configure({ privacyDutyStop: { invalid: true } }, [SITE_A]),
    ],
    ['while the server time is unknown', async (phone: PhoneWithCore) => phone.switchOffAndOn(MINUTE)],
    ['without permission', async (phone: PhoneWithCore) => Object.assign(phone.permissions, { foreground: false })],
  ])('leaves no trace %s', async (_name, pause) => {
    const phone = await workingPhone();
    // The pause comes before the worker is put on the site. In the other order a fix could be
    // taken while sensing is still permitted, and the test would find a trace that has nothing to
    // do with the pause. The hour that follows is far longer than an arrival needs to be booked.
    await pause(phone);
    phone.place = SITE_A;
    phone.core.surroundingsChanged();
    phone.pass(HOUR);
    const { lastEvaluatedFix, liveGpsCandidateSiteId } = await phone.module.getUiProjection();
    expect({ lastEvaluatedFix, liveGpsCandidateSiteId }).toEqual({
      lastEvaluatedFix: null,
      liveGpsCandidateSiteId: null,
    });
    expect(await transitions(phone)).toEqual([]);
    expect(await phone.module.getHealthSnapshot()).toMatchObject({ sensingPermitted: false });
  });

  it('is not stretched over hours in which the core was not allowed to look', async () => {
    const phone = await workingPhone([
      { from: MORNING, to: at(2) },
      { from: at(5), to: at(8) },
    ]);
    // The worker arrives 30 seconds before the first hours end, which is too short to become sure
    // of. He is still there when the next hours begin, and the visit counts from at(5): neither
    // the arrival at the end of the first hours nor the three hours between may be added.
    live(phone, [[at(2) - 30_000, SITE_A]], at(6));
    expect(await transitions(phone)).toEqual([['checkin', 'p-a', at(5)]]);
  });

  it('is booked from the first minute also when time is wound forward', async () => {
    const phone = await workingPhone();
    phone.place = SITE_A;
    phone.core.surroundingsChanged();
    // Three hours pass in one call here, where `live` would go minute by minute. The expected
    // times are the same as for a slow walk: check-in at the start, check-out at at(3), when the
    // worker was moved.
    phone.windForward(3 * HOUR);
    phone.place = FAR_AWAY;
    phone.core.surroundingsChanged();
    phone.windForward(HOUR);
    expect(await transitions(phone)).toEqual([
      ['checkin', 'p-a', MORNING],
      ['checkout', 'p-a', at(3)],
    ]);
  });

  it.each([
    ['hours ahead', 3 * HOUR, 3 * HOUR],
    ['a day behind', -26 * HOUR, -26 * HOUR],
    ['hours ahead until somebody sets it right', 3 * HOUR, 0],
  ])('keeps its hours on a phone whose clock is %s', async (_name, inTheMorning, fromNoon) => {
    const phone = await workingPhone();
    phone.wallError = inTheMorning;
    // The error changes at at(4), in the middle of the visit that runs from at(2) to at(7). In the
    // third case the check-in is therefore written by a clock three hours ahead and the check-out
    // by a right one, and the offset in each row has to bring both back to the same day.
    live(phone, DAY, at(10), () => {
      if (phone.now >= at(4)) phone.wallError = fromNoon;
    });
    expect(await transitions(phone)).toEqual(BOOKED);
  });

  it('interrupts a session that nobody ended, and begins no other before the worker was elsewhere', async () => {
    const phone = await workingPhone([{ from: MORNING, to: at(40) }]);
    // The worker stands on the site up to the end. The session that began at at(1) is interrupted
    // 16 hours later, at at(17), and the three hours after that bring no new check-in although the
    // authorised hours go on to at(40).
    live(phone, [[at(1), SITE_A]], at(20));
    expect(await transitions(phone)).toEqual([
      ['checkin', 'p-a', at(1)],
      ['session_interrupted', 'p-a', at(17)],
    ]);
  });

  it('gives up what was left open when the next shift begins, and counts the new visit from there', async () => {
    const [today, tomorrow] = [
      { from: at(0), to: at(10) },
      { from: at(24), to: at(34) },
    ];
    const phone = await workingPhone([today, tomorrow]);
    // The worker leaves at at(11), an hour after his hours are over, and is back at at(22, 50),
    // before the next ones begin, so neither move is booked. The old session is given up at at(24)
    // and not after 16 hours, which would be at(24, 30); the new visit counts from at(24) and not
    // from his return.
    const steps: Step[] = [
      [at(8, 30), SITE_A],
      [at(11), FAR_AWAY],
      [at(22, 50), SITE_A],
      [at(33), FAR_AWAY],
    ];
    live(phone, steps, at(34));
    expect(await transitions(phone)).toEqual([
      ['checkin', 'p-a', at(8, 30)],
      ['session_interrupted', 'p-a', at(24)],
      ['checkin', 'p-a', at(24)],
      ['checkout', 'p-a', at(33)],
    ]);
  });

  it.each<[who: string, left: number, Step[], recorded: string[]]>([
    ['leaves in the last minutes of his hours', at(9, 57), [], ['checkin', 'checkout']],
    ['was seen away only once', at(9, 59), [], ['checkin']],
    ['switches the location off at lunch, and works on', at(5), [[at(5, 10), SITE_A]], ['checkin']],
  ])('decides once his hours are over what it has seen within them: whoever %s', async (_, left, back, recorded) => {
    const phone = await workingPhone([{ from: MORNING, to: at(10) }]);
    await phone.module.configure({ sameSiteBreakGraceMs: 30 * MINUTE }, [SITE_A, SITE_B]);
    // The grace for a break is 30 minutes, yet the hours end three minutes after the departure in
    // the first row, so the core has to decide without waiting it out. The run goes on to at(14),
    // past the end of the hours but short of the 16 hours after which the session would be
    // interrupted anyway.
    live(phone, [[at(1), SITE_A], [left, FAR_AWAY], ...back], at(14), () => {
      // This matters just in the row with a return: the location goes off at at(5, 3), stays off,
      // and so hides the return at at(5, 10). Three minutes away must then not be turned into a
      // check-out when the hours end.
      phone.permissions.locationServices = back.length === 0 || phone.now < at(5, 3);
    });
    const found = await transitions(phone);
    expect(found.map(([action]) => action)).toEqual(recorded);
    if (recorded.length > 1) expect(found[1]).toEqual(['checkout', 'p-a', left]);
  });

  it('gives up nobody who works in a cellar until the hours of the next site begin', async () => {
    const phone = await workingPhone([
      { from: at(0), to: at(5, 45) },
      { from: at(5), to: at(10, 45) },
    ]);
    // A place of null gives the phone no position. The hours overlap, so those of the next site
    // begin at at(5) while the worker has not been seen since at(0, 50). His session has to last
    // until he is seen away at at(5, 30), and that is the time of the check-out.
    const steps: Step[] = [
      [at(0, 30), SITE_A],
      [at(0, 50), null],
      [at(5, 30), FAR_AWAY],
      [at(6), SITE_B],
    ];
    live(phone, steps, at(7));
    expect(await transitions(phone)).toEqual([
      ['checkin', 'p-a', at(0, 30)],
      ['checkout', 'p-a', at(5, 30)],
      ['checkin', 'p-b', at(6)],
    ]);
  });

  it('gives nobody up between two parts of one shift', async () => {
    // The hour without permission from at(4) to at(5) falls inside the visit. Unlike the long gap
    // between two days above, the start of the second part must leave the session open, so the day
    // has one check-in and one check-out.
    const phone = await workingPhone([
      { from: at(0), to: at(4) },
      { from: at(5), to: at(10) },
    ]);
    live(
      phone,
      [
        [at(1), SITE_A],
        [at(9), FAR_AWAY],
      ],
      at(10),
    );
    expect(await transitions(phone)).toEqual([
      ['checkin', 'p-a', at(1)],
      ['checkout', 'p-a', at(9)],
    ]);
  });

  it('interrupts no session because a restarted phone has a wrong clock', async () => {
    const phone = await workingPhone();
    live(phone, [[at(1), SITE_A]], at(2));
    // By this clock the restarted phone stands 20 hours later, well past the 16 hours at which a
    // session is interrupted. The core must not act on it before it has learned the server time;
    // the check-out at at(4) shows that the session was still open.
    phone.wallError = 20 * HOUR;
    phone.switchOffAndOn(MINUTE);
    phone.pass(MINUTE);
    phone.learnServerTime();
    live(phone, [[at(4), FAR_AWAY]], at(5));
    expect(await transitions(phone)).toEqual([
      ['checkin', 'p-a', at(1)],
      ['checkout', 'p-a', at(4)],
    ]);
  });

  it('counts a round trip from the parking place back to it', async () => {
    const phone = await workingPhone();
    // The second site becomes the parking place, and its target project makes a stay there count
    // for the first one. The trip is booked from the parking place at at(1) to the return at
    // at(9); the arrival at the work site at at(2) and the departure at at(8) leave no rows.
    const parking = { ...SITE_B, id: 'parking', role: 'parking_anchor' as const, targetProjectId: 'p-a' };
    await phone.module.configure({ automationLifecycle: { kind: 'boundary_roundtrip' } }, [SITE_A, parking]);
    const steps: Step[] = [
      [at(1), SITE_B],
      [at(1, 10), FAR_AWAY],
      [at(2), SITE_A],
      [at(8), FAR_AWAY],
      [at(9), SITE_B],
    ];
    live(phone, steps, at(10));
    expect(await transitions(phone)).toEqual([
      ['checkin', 'p-a', at(1)],
      ['checkout', 'p-a', at(9)],
    ]);
  });
});

describe('configuration', () => {
  it('is laid over what the core holds', async () => {
    const phone = await workingPhone();
    // This call names neither the worker nor the rest of the first configuration, and the
    // projection below still shows the worker. The new dwell of ten minutes is tested on both
    // sides of its limit: nothing after nine, a check-in after ten, dated back to the arrival.
    await phone.module.configure({ mode: 'native', runtimeProfile: { checkInDwellMs: 10 * MINUTE } }, [SITE_A]);
    phone.place = SITE_A;
    phone.core.surroundingsChanged();
    phone.pass(9 * MINUTE);
    expect(await transitions(phone)).toEqual([]);
    phone.pass(MINUTE);
    expect(await transitions(phone)).toEqual([['checkin', 'p-a', MORNING]]);
    expect(await phone.module.getUiProjection()).toMatchObject({ mode: 'full_auto', workerId: 'ana' });
  });

  it('keeps the sites while the application is still loading them, but never for another worker', async () => {
    const phone = await workingPhone();
    // An empty list together with `preserveSiteCache` means that the sites are not known yet, so
    // both are kept. The same flag with a new worker must leave none, or he could be booked on the
    // sites of the one before him.
    await phone.module.configure({ preserveSiteCache: true }, []);
    expect(await phone.module.getHealthSnapshot()).toMatchObject({ worksitesLoaded: { count: 2 } });
    await phone.module.configure({ workerId: 'ion', preserveSiteCache: true }, []);
    expect(await phone.module.getHealthSnapshot()).toMatchObject({ worksitesLoaded: { count: 0 } });
  });
});

describe('manual commands', () => {
  const checkIn = {
    action: 'checkin',
    ...WORKER,
    projectId: 'p-a',
    projectName: 'Bloc A',
    operationId: 'op-1',
  } as const;

  it('are carried out once, also when the caller stopped waiting', async () => {
    const phone = await workingPhone();
    phone.core.misbehave('submitManualFallback', { silent: true });
    // The promise is not awaited, since the test stands for a caller who got no answer. The
    // command is sent again after the core has been killed, with the same operation id, and must
    // find the row of the first attempt: the same outbox id, and one transition in all.
    void phone.module.submitManualFallback(checkIn);
    phone.core.misbehave('submitManualFallback', null);
    phone.killCore();
    phone.pass(MINUTE);

    const [row] = await phone.module.listUnresolvedAttendanceOutbox(10, 'ana');
    const answer = await phone.module.submitManualFallback(checkIn);
    expect(answer).toMatchObject({ accepted: true, operationId: 'op-1', outboxId: row!.outboxId });
    expect(await transitions(phone)).toEqual([['checkin', 'p-a', MORNING]]);
  });

  it('refuse a check-out with nothing open', async () => {
    const phone = await workingPhone();
    const answer = await phone.module.submitManualFallback({ ...checkIn, action: 'checkout' });
    expect(answer).toMatchObject({ accepted: false, reason: 'no_active_session' });
  });

  it('do not end by themselves where the worker never was on the site', async () => {
    const phone = await workingPhone();
    await phone.module.submitManualFallback(checkIn);
    // Absence can end a visit only after presence was seen. The core has no fix of the worker on
    // this site, so two hours elsewhere leave the check-in as the single row.
    phone.pass(2 * HOUR);
    expect(await transitions(phone)).toHaveLength(1);
  });

  it('keep the hours of a session that began on a wrong clock', async () => {
    const phone = new PhoneWithCore();
    await phone.module.configure(workerConfiguration([]), [SITE_A]);
    // The server time is not known at the check-in, and the clock is two days ahead. It is learned
    // before the check-out, so the row is written with better knowledge than the session began
    // with. The plain difference of its two times must be three hours, which means that both are
    // given on the same clock.
    phone.wallError = 48 * HOUR;
    await phone.module.submitManualFallback(checkIn);
    phone.pass(3 * HOUR);
    phone.learnServerTime();
    await phone.module.submitManualFallback({ ...checkIn, action: 'checkout', operationId: 'op-2' });
    const [, checkOut] = await phone.module.listUnresolvedAttendanceOutbox(10, 'ana');
    expect(Number(checkOut!.payload.checkOutTs) - Number(checkOut!.payload.checkInTs)).toBe(3 * HOUR);
  });

  it.each<[who: string, Step[], leftAt: number, lastSeenAt: number | null]>([
    ['stands on the site', [[at(0), SITE_A]], at(8), null],
    [
      'has just left it',
      [
        [at(0), SITE_A],
        [at(8), FAR_AWAY],
      ],
      at(8, 10),
      null,
    ],
    [
      'is at home',
      [
        [at(0), SITE_A],
        [at(3), FAR_AWAY],
      ],
      at(8),
      at(3),
    ],
    ['stayed on for hours in which nobody may look', [[at(0), SITE_A]], at(15), at(11, 59)],
    ['was never seen there', [[at(0), FAR_AWAY]], at(8), null],
  ])('end a visit, and leave it to a person where the worker %s', async (_, places, leftAt, lastSeenAt) => {
    const phone = await workingPhone();
    // With the automatic mode off the core does not end the visit by itself, so the session is
    // still open when the manual check-out comes, even hours after the worker has left.
    await phone.module.disableAuto();
    // The place is set before the check-in, so the visit begins with the worker where the row
    // says. `live` sets it again at once, because its first step lies at at(0).
    phone.place = places[0]![1];
    await phone.module.submitManualFallback(checkIn);
    live(phone, places, leftAt);
    await phone.module.submitManualFallback({ ...checkIn, action: 'checkout', operationId: 'op-2' });
    const [, row] = await phone.module.listUnresolvedAttendanceOutbox(10, 'ana');
    const { action, requiresReview, healthCounters } = row!.payload;
    // Null in the table means that the check-out needs no second look, and then both members are
    // absent from the row, not false or zero. Otherwise the row asks for a person and carries the
    // last time on the site: at(3) for the worker who went home, and at(11, 59) for the one whose
    // hours ended while he stayed.
    const mark = lastSeenAt === null ? [undefined, undefined] : [true, { lastSeenAt }];
    expect([action, requiresReview, healthCounters]).toEqual(['checkout', ...mark]);
  });

  it.each([
    ['though the core still waited for him to come back from lunch', at(8, 40), at(8), undefined],
    ['unless he may have come back unseen', at(11), at(11), true],
  ])('end a visit when the worker was seen to leave, %s', async (_, toldAt, leftAt, requiresReview) => {
    const phone = await workingPhone();
    await phone.module.configure({ sameSiteBreakGraceMs: HOUR, preserveSiteCache: true }, []);
    const steps: Step[] = [
      [at(1), SITE_A],
      [at(8), FAR_AWAY],
    ];
    live(phone, steps, at(8, 30));
    // The location goes off half an hour after the departure, within the grace of one hour, so no
    // later fix can settle the question. Told at at(8, 40), the core still books at(8). Told at
    // at(11), the worker may have been back in between, so that time is booked and the row asks
    // for a person.
    phone.permissions = { ...phone.permissions, locationServices: false };
    phone.passUntil(toldAt);
    const answer = await phone.module.submitManualFallback({ ...WORKER, action: 'checkout' });
    expect((await transitions(phone)).at(-1)).toEqual(['checkout', 'p-a', leftAt]);
    expect(answer.projection!.recentTransition).toMatchObject({ checkOutTs: leftAt });
    const [, row] = await phone.module.listUnresolvedAttendanceOutbox(10, 'ana');
    expect(row!.payload.requiresReview).toBe(requiresReview);
  });

  it('end a round trip when it is told to, and not when the worker set out', async () => {
    const phone = await workingPhone();
    const parking = { ...SITE_B, id: 'parking', role: 'parking_anchor' as const, targetProjectId: 'p-a' };
    const samePlaceCloseStrategy = 'departure_after_schedule_end';
    const automationLifecycle = { kind: 'boundary_roundtrip', samePlaceCloseStrategy, windowEndTsUtc: at(10) };
    await phone.module.configure({ automationLifecycle }, [SITE_A, parking]);
    // The worker leaves the parking place at at(1, 10), and for an ordinary visit that would be
    // the time of a manual check-out. A round trip is still under way at the work site, so the
    // time of the command, at(8), has to be booked.
    const steps: Step[] = [
      [at(1), SITE_B],
      [at(1, 10), SITE_A],
    ];
    live(phone, steps, at(8));
    await phone.module.submitManualFallback({ ...WORKER, action: 'checkout' });
    expect((await transitions(phone)).at(-1)).toEqual(['checkout', 'p-a', at(8)]);
  });

  it('leave one worker out of what another one sees', async () => {
    const phone = await workingPhone();
    await phone.module.submitManualFallback(checkIn);
    // The change of worker hides the open session and its pending row, but must not end or delete
    // them: after the change back, the session is there again with its first check-in time.
    await phone.module.configure({ workerId: 'ion', currentWorkerId: 'ion' }, [SITE_A]);
    const projection = await phone.module.getUiProjection();
    expect(projection).toMatchObject({ activeSession: null, recentTransition: null, pendingOperationCount: 0 });
    await phone.module.configure({ workerId: 'ana', currentWorkerId: 'ana' }, [SITE_A]);
    expect((await phone.module.getUiProjection()).activeSession).toMatchObject({ checkInTs: MORNING });
  });
});

it.each<[how: string, (phone: PhoneWithCore) => Promise<unknown>, recorded: string]>([
  [
    'by the longest shift',
    (phone) => phone.module.configure({ maxShiftDurationMs: 4 * HOUR, preserveSiteCache: true }, []),
    'session_interrupted',
  ],
  [
    'by hand',
    async (phone) => {
      phone.passUntil(at(5));
      // The stop names the first duty and is configured before the manual check-out. It covers the
      // five hours for which the worker stays on the site within the same authorised hours, where
      // a new check-in would otherwise be possible.
      const privacyDutyStop = { ...WORKER, dutyId: 'duty-0', stoppedAt: phone.now };
      await phone.module.configure({ privacyDutyStop, preserveSiteCache: true }, []);
      return phone.module.submitManualFallback({ action: 'checkout', ...WORKER });
    },
    'checkout',
  ],
])(
  'a duty that ended %s begins again with the next one published, also for who never left the site',
  async (_, end, recorded) => {
    const phone = await workingPhone([
      { from: at(1), to: at(10) },
      { from: at(25), to: at(34) },
    ]);
    // The worker is on the site from the start and does not move again. The check-in at at(1)
    // therefore comes from the start of the hours, and the one at at(25) from the next duty. Both
    // ways of ending give at(5): four hours after the check-in, or the time of the command.
    phone.place = SITE_A;
    await end(phone);
    phone.passUntil(at(26));
    expect(await transitions(phone)).toEqual([
      ['checkin', 'p-a', at(1)],
      [recorded, 'p-a', at(5)],
      ['checkin', 'p-a', at(25)],
    ]);
  },
);

it.each<[who: string, shift: number, nextShift: number, offAt: number, onAt: number, isSeen: boolean]>([
  ['lost his battery at work', 1, 25, 9, 25.25, true],
  ['has an early shift after a late one', 8, 24, 16.5, 24.25, true],
  ['works at night', 16, 40, 21, 40, true],
  ['was in a cellar, by a clock that is hours ahead', 1, 25, 9, 25, false],
])('whoever %s, and switches his phone on at the site, is at work again', async (_, ...day) => {
  const [shift, nextShift, offAt, onAt, isSeen] = day;
  // Each row gives the start of two shifts; the hours reach from one hour before a start to 8.75
  // hours after it. For a start at 8 and one at 24 these are at(7) to at(16.75), and at(23) to
  // at(32.75).
  const phone = await workingPhone([shift, nextShift].map((start) => ({ from: at(start - 1), to: at(start + 8.75) })));
  phone.passUntil(at(shift));
  phone.place = isSeen ? SITE_A : null;
  phone.wallError = isSeen ? 0 : 10 * HOUR;
  phone.core.surroundingsChanged();
  if (!isSeen) await phone.module.submitManualFallback({ action: 'checkin', ...WORKER, projectId: 'p-a' });
  phone.passUntil(at(offAt));
  // The 16 hours of the session run out while the phone is off, so the interruption is found after
  // the restart and must be dated back: a shift from 1 is interrupted at at(17), although the
  // phone is on again only at at(25.25). The new visit counts from the moment the phone is on.
  phone.switchOffAndOn(at(onAt) - phone.now);
  phone.place = SITE_A;
  phone.learnServerTime();
  phone.pass(HOUR);
  expect(await transitions(phone)).toEqual([
    ['checkin', 'p-a', at(shift)],
    ['session_interrupted', 'p-a', at(shift + 16)],
    ['checkin', 'p-a', at(onAt)],
  ]);
});

it('a duty that ended by hand begins no other while its hours last, though those of the next have begun', async () => {
  const phone = await workingPhone([
    { from: at(0), to: at(5) },
    { from: at(4), to: at(10) },
  ]);
  phone.place = SITE_A;
  // At at(4, 30) both duties have their hours, and the stop names the first. The worker stays on
  // the site, so the next check-in shows when the stop loses its hold: at at(5), when the hours of
  // the first duty end, and not at once because the second has begun.
  phone.passUntil(at(4, 30));
  const privacyDutyStop = { ...WORKER, dutyId: 'duty-0', stoppedAt: phone.now };
  await phone.module.configure({ privacyDutyStop, preserveSiteCache: true }, []);
  await phone.module.submitManualFallback({ action: 'checkout', ...WORKER });
  phone.passUntil(at(6));
  expect((await transitions(phone)).at(-1)).toEqual(['checkin', 'p-a', at(5)]);
});

describe('the outbox', () => {
  async function phoneWithRow() {
    const phone = await workingPhone();
    live(phone, [[at(1), SITE_A]], at(1, 5));
    const [row] = await phone.module.listPendingAttendanceOutbox(25);
    // Each call claims the same row under the same owner, so a refusal comes from the claim that
    // is already held and not from a difference in name.
    const claim = () => phone.module.claimPendingAttendanceOutbox!({ outboxId: row!.outboxId, claimOwner: 'sync' });
    return { phone, row: row!, claim };
  }

  it('gives a row to one of two claimers, until the claim expires or its process ends', async () => {
    const { phone, claim } = await phoneWithRow();
    const answers = await Promise.all([claim(), claim()]);
    expect(answers).toMatchObject([{ claimed: true }, { claimed: false, reason: 'outbox_already_claimed' }]);
    // The end of the application frees the claim at once. The next claim then runs for a minute:
    // it still holds after 59 seconds and is gone after 60, and the refused attempt in between
    // does not make it longer.
    phone.core.applicationEnded();
    expect(await claim()).toMatchObject({ claimed: true });
    phone.pass(59_000);
    expect(await claim()).toMatchObject({ claimed: false });
    phone.pass(1_000);
    expect(await claim()).toMatchObject({ claimed: true });
  });

  it('offers a row again at its retry time, and settles it once', async () => {
    const { phone, row, claim } = await phoneWithRow();
    // The retry time is worked out anew at each call, five seconds after the phone's present time.
    // The token is a parameter because the test also answers with one that a later claim has
    // replaced.
    const acknowledge = (claimToken: string | null | undefined, status: 'done' | 'retrying') =>
      phone.module.ackAttendanceOutboxResult({
        ...{ outboxId: row.outboxId, claimToken, status },
        ...{ nextRetryAt: phone.now + 5_000, localEntryId: 'entry-1', offlineV2SessionId: 'session-1' },
      });
    const first = await claim();
    await acknowledge(first.claimToken, 'retrying');
    expect(await phone.module.listPendingAttendanceOutbox(25)).toEqual([]);
    expect(await claim()).toMatchObject({ claimed: false, reason: 'retry_not_ready' });
    phone.pass(5_000);

    // The second claim makes the first token worthless, so a late answer from the first run cannot
    // settle the row. The valid token settles it once; the same answer again finds no row, and
    // gets a reason of its own so that the two cases can be told apart.
    const second = await claim();
    expect(await acknowledge(first.claimToken, 'done')).toMatchObject({
      acked: false,
      reason: 'native_ack_not_applied',
    });
    expect(await acknowledge(second.claimToken, 'done')).toMatchObject({ acked: true });
    expect(await acknowledge(second.claimToken, 'done')).toMatchObject({
      acked: false,
      reason: 'outbox_already_absent',
    });
    expect(await phone.module.getUiProjection()).toMatchObject({
      activeSession: { localEntryId: 'entry-1', offlineV2SessionId: 'session-1' },
      recentTransition: { materializationState: 'done' },
    });
  });

  it('wakes the application, and again until a run has succeeded', async () => {
    const { phone } = await phoneWithRow();
    const run = phone.wakes.at(-1)!;
    expect(run).toMatchObject({ taskName: SYNC_TASK, workId: expect.any(String) });
    // No run reports success during these two hours, so the core has to keep on asking. The count
    // includes the first wake, and more than five in all shows that it did not stop after a single
    // retry.
    phone.pass(2 * HOUR);
    const retries = phone.wakes.length;
    expect(retries).toBeGreaterThan(5);
  });
});

describe('sensing permission', () => {
  it('follows the session and its hours, and names whom it is for', async () => {
    const phone = await workingPhone([{ from: MORNING, to: at(4) }]);
    const told: unknown[] = [];
    // An allowed state is noted as true and a refused one by its reason. The list at the end must
    // hold one of each, which also shows that the core does not repeat itself while the state
    // stays the same.
    phone.module.addListener!('onAttendancePrivacyChanged', ({ allowed, reason }) => told.push(allowed || reason));
    live(phone, [[at(1), SITE_A]], at(2));
    const { privacySensingPermission } = await phone.module.getUiProjection();
    expect(privacySensingPermission).toMatchObject({ projectId: 'p-a', policyRevision: 'policy-1', cutoffAt: at(4) });
    expect(privacySensingPermission!.generation).toMatch(/^firma-1\|ana\|3\|/);
    phone.passUntil(at(5));
    expect(told).toEqual([true, 'outside_authorized_window']);
  });

  it('goes on past the end of the hours once the worker has confirmed it', async () => {
    const phone = await workingPhone([{ from: MORNING, to: at(4) }]);
    const { privacyPolicy } = workerConfiguration([{ from: MORNING, to: at(4) }]);
    // The authorised hours end at at(4). The rule lets the worker confirm from at(3) and go on
    // until at(6) at the latest, so at(2) is too early and at(3, 30) is accepted.
    const rule = {
      ...{ ruleReceiptId: 'rule-1', ruleRevision: '1', dutyId: 'duty-0', projectId: 'p-a' },
      ...{
        baseIntervalId: 'interval-0-p-a',
        baseEndTsUtc: at(4),
        earliestConfirmationTsUtc: at(3),
        maxEndTsUtc: at(6),
      },
    };
    // Whoever leaves after his shift is not awaited back from lunch.
    const sameSiteBreakGraceMs = HOUR;
    const policy = { ...privacyPolicy!, continuationRules: [rule] };
    await phone.module.configure({ privacyPolicy: policy, sameSiteBreakGraceMs }, [SITE_A]);
    live(phone, [[at(1), SITE_A]], at(2));
    expect(await phone.module.getAttendanceContinuationState!()).toMatchObject({
      eligible: false,
      reason: 'too_early',
    });
    phone.passUntil(at(3, 30));
    const { episodeId } = (await phone.module.getAttendanceContinuationState!())!;
    const request = { ...WORKER, ...rule, episodeId: episodeId!, operationId: 'op-c', idempotencyKey: 'key' };
    expect(await phone.module.confirmAttendanceContinuation!(request)).toMatchObject({ accepted: true });

    const toTheShop: Step[] = [
      [at(4, 30), FAR_AWAY],
      [at(4, 40), SITE_A],
    ];
    // Ten minutes away are well within the break grace of one hour, and still they are booked as a
    // check-out at at(4, 30) and a check-in at at(4, 40), because they lie after the end of the
    // regular hours. The confirmation itself outlasts this gap.
    live(phone, toTheShop, at(5));
    expect(await phone.module.getAttendanceContinuationState!()).toMatchObject({
      reason: 'already_confirmed',
      confirmation: { operationId: 'op-c' },
    });
    live(phone, [[at(5), FAR_AWAY]], at(5, 30));
    expect(await transitions(phone)).toEqual([
      ['checkin', 'p-a', at(1)],
      ['checkout', 'p-a', at(4, 30)],
      ['checkin', 'p-a', at(4, 40)],
      ['checkout', 'p-a', at(5)],
    ]);
    expect(await phone.module.listPendingAttendanceContinuations!(32)).toMatchObject([{ operationId: 'op-c' }]);

    // "Am terminat"
    const here = { ...WORKER, projectId: 'p-a', projectName: SITE_A.name };
    await phone.module.submitManualFallback({ ...here, action: 'checkin' });
    expect(await phone.module.getAttendanceContinuationState!()).toMatchObject({ reason: 'already_confirmed' });
    await phone.module.submitManualFallback({ ...here, action: 'checkout' });
    // The step takes effect at once, and the worker then stays on the site until at(7), past the
    // latest end at at(6). The first four rows are known from above; just the two manual ones may
    // follow, so his presence alone starts no new visit after he has said that he is done.
    live(phone, [[phone.now, SITE_A]], at(7));
    expect((await transitions(phone)).slice(4)).toHaveLength(2);
  });
});

describe('evidence', () => {
  it('is read page by page, each step of a scan committed once', async () => {
    const phone = await workingPhone();
    // Two hours on the site leave more snapshots than one page of ten holds, so the first page has
    // to announce more.
    live(phone, [[at(1), SITE_A]], at(3));
    const owner = { ...WORKER, resumeScan: true };
    const list = async () => (await phone.module.listPendingDecisionEvidence!(10, owner)) as NativeQueuePage;
    const commit = ({ scanCheckpoint }: NativeQueuePage, ids: string[]) =>
      phone.module.ackDecisionEvidenceSync!(ids, { ...owner, scanCheckpoint });

    const first = await list();
    expect(first).toMatchObject({
      scannedCount: 10,
      hasMore: true,
      scanCheckpoint: { revision: 0, beforeCursor: null },
    });
    const sent = first.rows.map(({ evidenceId }) => String(evidenceId));
    // The same commit is sent twice. The first raises the stored revision from 0 to 1, so the
    // second, which still carries 0, deletes nothing. The kill that follows shows that the
    // position lies in the journal: the next page begins behind the first and repeats none of its
    // rows.
    expect(await commit(first, sent)).toEqual({ acked: 10, requested: 10, scanCommitted: true });
    expect(await commit(first, sent)).toMatchObject({ acked: 0, scanCommitted: false });
    phone.killCore();
    const second = await list();
    expect(second.scanCheckpoint).toMatchObject({ revision: 1, beforeCursor: first.nextCursor });
    expect(second.rows.some(({ evidenceId }) => sent.includes(String(evidenceId)))).toBe(false);
    const others = { ...owner, workerId: 'ion' };
    expect(await phone.module.listPendingDecisionEvidence!(10, others)).toMatchObject({ rows: [], nextCursor: null });
  });
});

describe('reconciliation with the records of the application', () => {
  const session = { workerId: 'ana', projectId: 'p-b', projectName: 'Bloc B', checkInTs: MORNING - HOUR };
  const command = (kind: 'adopt' | 'clear', preconditions: object) => ({
    ...{ command: kind, reason: 'test', idempotencyKey: 'key', preconditions },
    session: kind === 'adopt' ? session : { ...session, reason: 'test' },
  });

  it('adopts a session, ends it where the worker leaves, and clears it only on a present view', async () => {
    const phone = await workingPhone();
    const reconcile = phone.module.reconcileCanonicalSession!;
    // The same precondition is used twice with opposite results. No session exists before the
    // adoption, so it applies; afterwards one does, so a clear that still expects none is refused
    // as resting on an old view.
    expect(await reconcile(command('adopt', { expectedProjectionAbsent: true }))).toMatchObject({ applied: true });
    expect(await reconcile(command('clear', { expectedProjectionAbsent: true }))).toMatchObject({
      applied: false,
      rejected: 'projection_changed',
    });
    live(
      phone,
      [
        [at(1), SITE_B],
        [at(2), FAR_AWAY],
      ],
      at(3),
    );
    // The adopted session began an hour before the phone's day and belongs to the application's
    // records, so it leaves no check-in row here. The core ends it like one of its own, and the
    // unsent check-out then blocks a clear that has no preconditions.
    expect(await transitions(phone)).toEqual([['checkout', 'p-b', at(2)]]);
    expect(await reconcile(command('clear', {}))).toMatchObject({ applied: false, rejected: 'unresolved_transitions' });
  });
});

it('freezes attendance while a restore holds it', async () => {
  const phone = await workingPhone();
  const scope = { ...WORKER, installKeyId: 'key', restoreId: 'restore', candidateHash: 'hash' };
  await phone.module.acquireRecoveryRestoreHold!(scope);
  live(phone, [[at(1), SITE_A]], at(2));
  expect(await phone.module.getUiProjection()).toMatchObject({
    activeSession: null,
    blockingReasonCode: 'restore_hold',
  });
  // The release names the same scope as the hold. The worker has been on the site since at(1), but
  // nothing seen during the hold may count, so the visit begins at at(2), the time of the release.
  await phone.module.releaseRecoveryRestoreHold!(scope, 'cancelled');
  phone.pass(HOUR);
  expect(await transitions(phone)).toEqual([['checkin', 'p-a', at(2)]]);
});
