/*
 * Controls how the simulated worker moves and which motion sensors the phone has. The stored
 * motion state and the present time together give the steps and altitude in the heading, so these
 * are calculated for display rather than read. Gaits, falls, stumbles and sensors are all changed
 * through phone.motion.
 */
import type { MotionSensor } from '@/platform/motion/motion.types';
import { type GaitName, progressAt } from '@/platform/simulated/gaits';
import { phone } from '../links';
import { Card, Select, Switch } from '../pieces';
import type { CardProps } from '../readings';
import { useReading } from '../useReading';

/**
 * The Record type makes the compiler demand a label for each gait, so a new one can't be missing
 * from the menu.
 */
const GAITS: Record<GaitName, string> = {
  still: 'Is still',
  walking: 'Walks',
  running: 'Runs',
  stairsUp: 'Climbs stairs',
  stairsDown: 'Goes down stairs',
  driving: 'Drives',
  working: 'Works on the spot',
};
/**
 * Also decides which switches appear and in what order, because the card walks over these keys.
 */
const SENSORS: Record<MotionSensor, string> = {
  accelerometer: 'Accelerometer',
  gyroscope: 'Gyroscope',
  deviceMotion: 'Combined motion sensor',
  barometer: 'Barometer',
  pedometer: 'Step counter',
};

export function MotionCard({ reading, act }: CardProps) {
  const { value: motion } = useReading(() => phone.motion.state());
  // Nothing can be drawn before the state is read, as both the heading and the switches depend on
  // it. The switches show the reverse of what is stored: a sensor is on when it is not in
  // missingSensors.
  if (!motion) return null;
  const { steps, altitude } = progressAt(motion, reading.now);
  return (
    <Card title="Motion" aside={`${steps} steps, ${Math.round(altitude)} m up`}>
      <Select
        label="The worker"
        value={motion.gait}
        options={GAITS}
        onChoose={(gait) => act(() => phone.motion.set(gait))}
      />
      <div className="buttons">
        <button type="button" onClick={() => act(() => phone.motion.fall())}>
          A fall
        </button>
        <button type="button" onClick={() => act(() => phone.motion.stumble())}>
          A stumble
        </button>
      </div>
      {(Object.keys(SENSORS) as MotionSensor[]).map((sensor) => (
        <Switch
          key={sensor}
          label={SENSORS[sensor]}
          isOn={!motion.missingSensors.includes(sensor)}
          onChange={(isThere) => act(() => phone.motion.setSensor(sensor, isThere))}
        />
      ))}
    </Card>
  );
}
