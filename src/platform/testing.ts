import type { Ports } from './ports.cases';

/** The ports as one of the simulated places has them. */
export const portsOf = (place: 'node' | 'web') =>
  new Proxy({} as Ports, { get: (_, name: string) => require(`./${name}/${name}.${place}`)[name] });
