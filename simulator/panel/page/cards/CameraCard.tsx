/*
 * Sets how the simulated worker behaves when the application opens the camera or the gallery. The
 * card renders nothing until the camera's state has been read.
 */
import { phone } from '../links';
import { Card, Select, Switch } from '../pieces';
import type { CardProps } from '../readings';
import { useReading } from '../useReading';

/**
 * The numeric keys become strings in the object, so the card compares with `String(camera.picked)`
 * and converts the choice back: 3 is shown as '3' and sent as 3.
 */
const PICKED = { 0: 'Closes it', 1: 'Picks 1', 2: 'Picks 2', 3: 'Picks 3', 5: 'Picks 5', 10: 'Picks 10' };

export function CameraCard({ act }: CardProps) {
  const { value: camera } = useReading(() => phone.camera.state());
  if (!camera) return null;
  // The first switch is the inverse of `isUsed`: turning it on sends `setUsed(false)`. While
  // `lastPicture` is 0 the aside is false and shows nothing.
  return (
    <Card title="Camera" aside={camera.lastPicture > 0 && `The last picture is no. ${camera.lastPicture}`}>
      <Switch
        label="The worker closes the camera"
        isOn={!camera.isUsed}
        onChange={(closes) => act(() => phone.camera.setUsed(!closes))}
      />
      <Select<string>
        label="In the gallery, the worker"
        value={String(camera.picked)}
        options={PICKED}
        onChoose={(picked) => act(() => phone.camera.setPicked(Number(picked)))}
      />
    </Card>
  );
}
