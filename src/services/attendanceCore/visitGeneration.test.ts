/*
 * Checks that an arrival which the core notices during a kiosk visit is taken as part of it, even
 * when the phone's clock is hours off and neither record carries an offset.
 */
import { HOUR, MINUTE, MORNING, SITE_A, WORKER } from '@simulator/testing/attendanceCore';
import { serverTimeOffsetService } from '@/utils/time/serverTimeOffsetService';
import { isArrivalDuring } from './visitGeneration';

test.each([5 * HOUR, -5 * HOUR])(
  'whom the core notices half an hour after he came by the kiosk has one visit, though neither names a clock that is wrong by %i ms',
  async (wrongBy) => {
    jest.spyOn(serverTimeOffsetService, 'likelyOffsetMs').mockReturnValue(-wrongBy);
    const visit = { ...WORKER, projectId: SITE_A.id, entryId: 'e', sessionId: 's', checkInTs: MORNING + wrongBy };
    const noticed = { projectId: SITE_A.id, checkInTs: MORNING + wrongBy + 30 * MINUTE };
    const earlier = { ...noticed, checkInTs: MORNING + wrongBy - HOUR };
    // Null means that this phone holds no check-in for the visit, without which the arrival would
    // not be matched.
    const begunByOthers = { getCheckInOutboxForEntry: async () => null };
    expect(await isArrivalDuring(begunByOthers, visit, noticed)).toBe(true);
    expect(await isArrivalDuring(begunByOthers, visit, earlier)).toBe(false);
  },
);
