/*
 * Checks the training service with a faked server query and network, then the two pure functions
 * that turn a status into alerts and reminders.
 */
import { phone } from '@simulator/testing/phone';
import { convex } from '@/services/foundation/convex';
import { ssmService } from './ssmService';
import { alertsOf, remindersOf } from './trainingStatus';

const DAY = 86_400_000;
const STATUS = { status: { hasIntroductivGeneral: true, hasLaLoculDeMunca: true } };

test('the last status stands in offline and after a failure, for its own worker only', async () => {
  const query = jest.spyOn(convex, 'query');
  // A status, then none, then a failure. The third call still gives the status, because an empty
  // answer does not overwrite what was stored.
  query.mockResolvedValueOnce(STATUS).mockResolvedValueOnce(null).mockRejectedValueOnce(new Error('down'));
  for (const answer of [STATUS, null, STATUS]) expect(await ssmService.getWorkerSSMStatus('ion')).toEqual(answer);
  // A number where a list belongs makes the derivation fail, which must come out as an empty list.
  query.mockResolvedValueOnce({ trainings: 7 });
  expect(await ssmService.getWorkerSSMAlerts('andrei')).toEqual([]);

  phone.network.disconnect();
  expect(await ssmService.getWorkerSSMStatus('ion')).toEqual(STATUS);
  expect(await ssmService.getWorkerSSMStatus('mihai')).toBeNull();
  // Three calls for the first worker and one for the second; the offline ones add none.
  expect(query).toHaveBeenCalledTimes(4);
});

test('alerts come in their order, and a periodic training expires only where there was one', () => {
  expect(alertsOf(STATUS, 'ion')).toEqual([]);
  const certifications = {
    expired: [{ name: 'Macaragiu' }],
    expiringSoon: [{ name: 'Sudor', expiryDate: new Date(2027, 2, 5, 12).getTime() }],
  };
  const alerts = alertsOf({ status: {}, trainings: [{ type: 'periodic', workerId: 'ion' }], certifications }, 'ion');
  expect(alerts).toMatchObject([
    { type: 'ssm_no_training', severity: 'critical' },
    { type: 'ssm_no_training', severity: 'warning' },
    { type: 'ssm_training_expired' },
    { message: 'Certificarea "Macaragiu" a expirat.' },
    { message: 'Certificarea "Sudor" expiră pe 05.03.2027.' },
  ]);
});

test('reminders reach thirty days ahead, the soonest first', () => {
  // Now is DAY. A training that ends at this moment and one a millisecond past thirty days both
  // drop out. Days are rounded up: 1 ms and one day give 1, a millisecond more than a day gives 2.
  const trainings = [30 * DAY + 1, 30 * DAY, DAY + 1, DAY, 1, 0].map((ahead) => ({
    type: 'periodic',
    workerId: 'ion',
    expiresAt: DAY + ahead,
  }));
  expect(remindersOf({ ...STATUS, trainings }, DAY).map(({ daysRemaining }) => daysRemaining)).toEqual([1, 1, 2, 30]);
});
