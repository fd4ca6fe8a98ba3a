/*
 * Compares what a phone still holds as evidence with what the backend has received and verified.
 * One reading joins the backend's evidence, the records waiting in the attendance core and the
 * device's state, and the shared `reading` adds the points in the ledger. The switches influence
 * the process: they delay verification, hold the worker's sensor data or change the build's
 * settings.
 */
import { exactTimeOf, stretch } from '../format';
import { backend, phone } from '../links';
import { Card, Lines, Switch } from '../pieces';
import type { CardProps } from '../readings';
import { useReading } from '../useReading';

/**
 * The keys are names in the device's `environment`, where values are strings: a setting is on only
 * if it is exactly 'true'. A toggle sends the whole environment with one entry replaced, so that
 * the other settings go along.
 */
const BUILD_SETTINGS = {
  EXPO_PUBLIC_ATTENDANCE_EVIDENCE_SYNC: 'The build sends decision evidence',
  EXPO_PUBLIC_ATTENDANCE_DIAG_SYNC: 'The build sends the core’s diagnostics',
};

/**
 * Handles both camel case and underscores. 'closeReason' becomes 'close reason'; in 'close_reason'
 * the underscore first gains a space before it and is then removed, which gives the same words.
 */
const inWords = (name: string) => name.replace(/[A-Z_]/g, (start) => ` ${start.toLowerCase()}`).replaceAll('_', '');

/**
 * Zero counts are left out, so { waiting: 2, sent: 0 } reads 'waiting: 2'. If nothing remains, or
 * there are no counts at all, the result is 'nothing'.
 */
function countsInWords(counts: object | undefined): string {
  const counted = Object.entries(counts ?? {}).filter(([, count]) => count > 0);
  return counted.map(([name, count]) => `${inWords(name)}: ${count}`).join(', ') || 'nothing';
}

function Fact({ label, children }: { label: string; children: string }) {
  return (
    <p className="row">
      <span>{label}</span>
      <span className="aside">{children}</span>
    </p>
  );
}

export function EvidenceCard({ workerId, reading: { ledger }, act }: CardProps) {
  // The order of the calls is the order in which `value` is taken apart below. The card stays
  // hidden until all three have answered.
  const { value } = useReading(() =>
    Promise.all([
      backend.readEvidence({ workerId }),
      phone.attendanceCore.waitingEvidence(workerId),
      phone.device.state(),
    ]),
  );
  if (!value) return null;
  const [{ chunks, livePosition: live, received, delaysVerification, isPrivacyHeld }, inCore, { environment }] = value;
  // `ledger` can have a shape without `points`, which the `in` check rules out before the access.
  // The rows cover more than one worker, hence the filter.
  const points = 'points' in ledger ? ledger.points.filter((one) => one.worker_id === workerId) : [];
  const verified = chunks.filter(({ status }) => status === 'verified');
  // The aside adds up the points of verified chunks only: chunks of 40 and 25 verified points and
  // one of 10 still pending give 65. A chunk's key joins stream and sequence, so equal sequence
  // numbers in two streams do not collide.
  return (
    <Card title="Evidence" aside={`${verified.reduce((sum, { pointCount }) => sum + pointCount, 0)} points verified`}>
      <Fact label="Live position">
        {live ? `${live.latitude.toFixed(5)}, ${live.longitude.toFixed(5)} at ${exactTimeOf(live.recordedAt)}` : 'none'}
      </Fact>
      <Fact label="Waits in the core">{countsInWords(inCore)}</Fact>
      <Fact label="Points waiting in the ledger">
        {countsInWords(Object.fromEntries(points.map((one) => [one.archive_state, one.count])))}
      </Fact>
      <Fact label="Received">{countsInWords(received)}</Fact>
      <Lines
        title="Chunks of the GPS archive"
        none="None has been announced."
        lines={chunks.toReversed().map((chunk) => ({
          key: `${chunk.streamId}:${chunk.sequence}`,
          title: `No. ${chunk.sequence}, ${chunk.pointCount} ${chunk.pointCount === 1 ? 'point' : 'points'}`,
          detail: `${stretch(chunk.recordedFrom, chunk.recordedTo)}, closed by ${inWords(chunk.closeReason ?? 'the end of the hours')}`,
          state: inWords(chunk.status),
          isGood: chunk.status === 'verified',
        }))}
      />
      <Switch
        label="Delay verification"
        isOn={delaysVerification}
        onChange={(isDelayed) => act(() => backend.delayArchiveVerification({ workerId, isDelayed }))}
      />
      <Switch
        label="Privacy hold on this worker"
        isOn={isPrivacyHeld}
        onChange={(isHeld) => act(() => backend.holdSensorData({ workerId, isHeld }))}
      />
      {Object.entries(BUILD_SETTINGS).map(([name, label]) => (
        <Switch
          key={name}
          label={label}
          isOn={environment[name] === 'true'}
          onChange={(isOn) => act(() => phone.device.set({ environment: { ...environment, [name]: String(isOn) } }))}
        />
      ))}
      <div className="buttons">
        <button type="button" onClick={() => act(() => backend.startNewArchiveStream({ workerId }))}>
          Start a new archive stream
        </button>
      </div>
    </Card>
  );
}
