import { trackingDiagnosticSnapshotService } from '../trackingDiagnosticSnapshotService';
import { TrackingStatus } from './status';

test('what ends after the tracking was stopped is told to nobody', () => {
  jest.useFakeTimers();
  const save = jest.spyOn(trackingDiagnosticSnapshotService, 'saveSnapshot').mockResolvedValue(undefined as never);
  const status = new TrackingStatus('test');
  status.start();
  status.updateScope({ sitesCount: 1 });
  jest.runOnlyPendingTimers();
  expect(save).toHaveBeenCalledTimes(1);

  status.stop();
  status.updateScope({ sitesCount: 2 });
  jest.runOnlyPendingTimers();
  expect(save).toHaveBeenCalledTimes(1);
  jest.useRealTimers();
});
