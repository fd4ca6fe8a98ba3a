import type { Phone } from '../../../simulator/phone';
import { createPhone } from '../../../simulator/phone';
import { PhoneLink } from '../simulated/phoneLink';
import { followPhoneTime } from '../simulated/time';
import { decode, encode } from '../simulated/wire';
import { phoneFolder } from './phoneFolder';
import { ownStorageFaults } from './storageFaults';

const KEPT = Symbol.for('orvanta.phone');

let link: PhoneLink | null = null;

/** The phone lives longer than the application: also when a test loads the application's modules anew. */
export function phoneOfThisProcess(): Phone {
  const kept = globalThis as { [KEPT]?: Phone };
  kept[KEPT] ??= createPhone({ folder: phoneFolder() });
  return kept[KEPT];
}

/** The phone of this process, unless the process was connected to another one before the application started. */
export function phoneLink(): PhoneLink {
  if (!link) {
    const phone = phoneOfThisProcess();
    // Text in both directions, so that neither side can change what belongs to the other.
    const session = phone.attach({
      hasScreen: true,
      send: (message) => link?.receive(decode(encode(message))),
      end() {},
    });
    link = new PhoneLink((message) => session.receive(decode(encode(message))), decode(encode(session.state)));
    followLink(link);
  }
  return link;
}

export function usePhoneLink(connected: PhoneLink): void {
  link = connected;
  followLink(connected);
}

function followLink(followed: PhoneLink): void {
  followPhoneTime(followed.state.time);
  followed.onState('time', followPhoneTime);
  ownStorageFaults.set(followed.state.storageFaults);
  followed.onState('storageFaults', (faults) => ownStorageFaults.set(faults));
}
