import * as features from './features';
import type { ControlParts } from './parts';

export type { Push } from './parts';

type ControlsOfOneFeature = ReturnType<(typeof features)[keyof typeof features]>;
type AllOf<One> = (One extends unknown ? (one: One) => void : never) extends (all: infer All) => void ? All : never;

/** What tests and the panel can do to the backend. Each takes one record, so that it can also be sent as JSON. */
export type Controls = AllOf<ControlsOfOneFeature>;

export function createControls(parts: ControlParts): Controls {
  const controls: Record<string, unknown> = {};
  for (const [name, control] of Object.values(features).flatMap((create) => Object.entries(create(parts)))) {
    if (name in controls) throw new Error(`Two features have a control named ${name}`);
    controls[name] = control;
  }
  return controls as Controls;
}
