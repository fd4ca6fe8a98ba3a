/*
 * Lets a local HTTP server hold back its answer, to check that the wait ends without it and that
 * the late answer still sets the core's clock.
 */
import { createServer } from 'node:http';
import { phone } from '@simulator/testing/phone';
import { until } from '@simulator/testing/until';
import { attendanceCoreModule } from '@/services/attendanceCore/module';
import { anchorServerTime } from './serverTimeAnchor';
import { BACKEND_PORT } from './testing/backendAddress';

test('a slow network holds nothing up, and the core learns the time from its answer: without that it records nobody', async () => {
  let answer: (() => void) | undefined;
  const server = createServer((_, response) => {
    answer = () => response.end();
  }).listen(BACKEND_PORT, '127.0.0.1');
  try {
    const asked = anchorServerTime();
    await until(() => expect(answer).toBeDefined());
    // Longer than the 4000 ms that `anchorServerTime` waits, so `asked` settles while the response
    // is still open.
    await phone.time.advance(6000);
    await asked;
    expect(attendanceCoreModule.getPrivacyClockNow()).toBe(0);
    answer!();
    await until(() => expect(attendanceCoreModule.getPrivacyClockNow()).toBeGreaterThan(0));
  } finally {
    server.close();
    // `close` only stops new connections; one that is still open would keep the server from
    // ending.
    server.closeAllConnections();
  }
});
