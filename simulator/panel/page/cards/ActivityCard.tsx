/*
 * Sets what the phone's recognition core reports beside what the backend has received, and changes
 * the settings of both. The core is switched on the phone, the office's settings on the backend,
 * and the buttons for managers open links on the phone's screen. The card appears once the core
 * and the settings have been read.
 */
import type { ActivitySettings } from '../../../backend/schema';
import { backend, phone } from '../links';
import { Card, Empty, Select, Switch } from '../pieces';
import type { CardProps } from '../readings';
import { useReading } from '../useReading';

/**
 * Select works with strings, so the numbers are turned into text for it and back with Number() on
 * a choice: "25" is stored as 25.
 */
const RATES = { 1: '1 Hz', 5: '5 Hz', 10: '10 Hz', 25: '25 Hz', 50: '50 Hz' } as Record<string, string>;
const THRESHOLDS = { 20: '20 %', 40: '40 %', 60: '60 %', 80: '80 %' } as Record<string, string>;
/**
 * The keys are the routes that the links lead to.
 */
const SCREENS = { replay: 'Open the replay', calibration: 'Open the calibration' };

function Fact({ name, value }: { name: string; value: string }) {
  return (
    <div className="row">
      <span>{name}</span>
      <b>{value}</b>
    </div>
  );
}

export function ActivityCard({ workerId, screen, act }: CardProps) {
  const core = useReading(() => phone.activityCore.state()).value;
  const settings = useReading(() => backend.readActivitySettings({ workerId })).value;
  // The card does not wait for this reading: until it arrives, or where a kind is absent, the
  // count shows as 0.
  const received = useReading(() => backend.readEvidence({ workerId })).value?.received ?? {};
  // This must stay below the three useReading calls, since React needs the same hooks in the same
  // order on each render.
  if (!core || !settings) return null;
  const { fineActivity, confidence, classificationSource, sessionId } = core.live;
  // Sends only the setting that was changed, together with the worker: choosing "60 %" sends a
  // threshold of 60 and nothing about the rate.
  const set = (change: ActivitySettings) => act(() => backend.setActivitySettings({ workerId, ...change }));
  // Being armed goes before a visit, so a core that is both says "in the background". Settings
  // that are not set yet show as off, 40 % and 10 Hz; showing these values does not store them.
  return (
    <Card title="Activity" aside={core.isArmed ? 'in the background' : sessionId && 'during a visit'}>
      {fineActivity ? (
        <Fact name="Recognised" value={`${fineActivity}, ${confidence} %, by ${classificationSource}`} />
      ) : (
        <Empty>The recognition core has been told of no activity.</Empty>
      )}
      <Fact name="Waits in the core" value={`${core.waitingSnapshots} snapshots, ${core.waitingSegments} segments`} />
      <Fact
        name="The office has"
        value={`${received.activitySample ?? 0} samples, ${received.activitySegment ?? 0} segments`}
      />
      <Switch
        label="Recognition core"
        isOn={core.isInstalled}
        onChange={(isOn) => act(() => phone.activityCore.setInstalled(isOn))}
      />
      <h3>The office's settings</h3>
      <Switch
        label="Use a model (none is included)"
        isOn={settings.activityMlEnabled === true}
        onChange={(activityMlEnabled) => set({ activityMlEnabled })}
      />
      <Switch
        label="Only compare it with the rules"
        isOn={settings.activityMlShadowMode === true}
        onChange={(activityMlShadowMode) => set({ activityMlShadowMode })}
      />
      <Select
        label="Believe it from"
        value={String(settings.activityMlConfidenceThreshold ?? 40)}
        options={THRESHOLDS}
        onChoose={(percent) => set({ activityMlConfidenceThreshold: Number(percent) })}
      />
      <Select
        label="Readings"
        value={String(settings.sensorSampleRateHz ?? 10)}
        options={RATES}
        onChoose={(hertz) => set({ sensorSampleRateHz: Number(hertz) })}
      />
      <h3>For managers</h3>
      <div className="buttons">
        {Object.entries(SCREENS).map(([route, label]) => (
          <button type="button" key={route} onClick={() => act(() => screen.openLink(`kestrane://${route}`))}>
            {label}
          </button>
        ))}
      </div>
    </Card>
  );
}
