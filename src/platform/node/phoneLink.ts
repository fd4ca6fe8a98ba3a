import { createPhone, type Phone } from '@simulator/phone';
import { WebSocket as NodeWebSocket } from 'ws';
import { followPhone } from '../simulated/followPhone';
import { PhoneLink } from '../simulated/phoneLink';
import { openPhoneLink } from '../simulated/socketLink';
import { decode, encode } from '../simulated/wire';
import { phoneFolder } from './phoneFolder';
import { ownStorageFaults } from './storageFaults';

let link: PhoneLink | null = null;
let isPhoneElsewhere = false;

/** The phone of this storage folder lives longer than the application: also when a test loads its modules anew. */
export function phoneOfThisProcess(): Phone {
  const folder = phoneFolder();
  const kept = globalThis as { [name: symbol]: Phone | undefined };
  const name = Symbol.for(`orvanta.phone:${folder}`);
  kept[name] ??= createPhone({ folder });
  return kept[name];
}

/** The phone of this process, unless the process was linked to another one before the application started. */
export function phoneLink(): PhoneLink {
  if (!link) {
    // Text in both directions, so that neither side can change what belongs to the other.
    const session = phoneOfThisProcess().attach({
      hasScreen: true,
      isElsewhere: false,
      send: (message) => link?.receive(decode(encode(message))),
      end() {
        link = null;
      },
    });
    use(new PhoneLink((message) => session.receive(decode(encode(message))), decode(encode(session.state))));
  }
  return link!;
}

/** Null where the phone is another process. */
export function ownPhone(): Phone | null {
  return isPhoneElsewhere ? null : phoneOfThisProcess();
}

/** Makes this process the application of a phone that runs elsewhere. It dies when that phone ends it. */
export async function linkToPhone(address: string): Promise<void> {
  isPhoneElsewhere = true;
  // The phone's first question may come right behind its welcome: the application has to start in between.
  const socket = new NodeWebSocket(address, { allowSynchronousEvents: false });
  use(await openPhoneLink(socket as unknown as WebSocket));
  socket.once('close', () => process.kill(process.pid, 'SIGKILL'));
}

function use(next: PhoneLink): void {
  link = next;
  followPhone(next);
  ownStorageFaults.set(next.state.storageFaults);
  next.onState('storageFaults', (faults) => ownStorageFaults.set(faults));
}
