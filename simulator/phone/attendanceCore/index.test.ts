import {
  FAR_AWAY,
  HOUR,
  MINUTE,
  MORNING,
  type PhoneWithCore,
  SITE_A,
  SITE_B,
  WORKER,
  workerConfiguration,
  workingPhone,
} from '../../testing/attendanceCore';

const at = (hours: number, minutes = 0) => MORNING + hours * HOUR + minutes * MINUTE;

/** The recorded transitions: what, where, and the time that counts for pay. */
async function transitions(phone: PhoneWithCore) {
  const rows = await phone.module.listUnresolvedAttendanceOutbox(100, null);
  return rows.map(({ payload }) => {
    const { action, projectId, checkInTs, checkOutTs, interruptedAt } = payload;
    return [action, projectId, checkOutTs ?? interruptedAt ?? checkInTs];
  });
}

it('books a day by when the worker came and went, not by when the core became sure', async () => {
  const phone = await workingPhone();
  phone.passUntil(at(1));
  phone.place = SITE_B; // A bus that drives past.
  phone.pass(MINUTE);
  phone.place = FAR_AWAY;
  phone.passUntil(at(2));
  phone.place = SITE_A;
  phone.core.surroundingsChanged();
  phone.passUntil(at(6));
  phone.place = FAR_AWAY; // To the shop and back.
  phone.core.surroundingsChanged();
  phone.pass(3 * MINUTE);
  phone.place = SITE_A;
  phone.passUntil(at(7));
  phone.place = FAR_AWAY;
  phone.core.surroundingsChanged();
  phone.passUntil(at(8));
  phone.place = SITE_A;
  phone.core.surroundingsChanged();
  phone.passUntil(at(9));
  phone.place = SITE_B;
  phone.core.surroundingsChanged();
  phone.passUntil(at(10));

  expect(await transitions(phone)).toEqual([
    ['checkin', 'p-a', at(2)],
    ['checkout', 'p-a', at(7)],
    ['checkin', 'p-a', at(8)],
    ['checkout', 'p-a', at(9)],
    ['checkin', 'p-b', at(9)],
  ]);
});
