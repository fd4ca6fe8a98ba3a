/*
 * Turns a socket into a phone link once the phone's welcome arrives, which brings the state the
 * link starts with.
 */
import { PhoneLink } from './phoneLink';
import type { MessageFromPhone, MessageToPhone, PhoneState } from './protocol';
import { decode, encode } from './wire';

export type Greeting = { welcome: PhoneState };

/** Resolves when the phone has ended the earlier application process and told its present state. */
export function openPhoneLink(socket: WebSocket): Promise<PhoneLink> {
  return new Promise((connected, fail) => {
    let link: PhoneLink | null = null;
    socket.addEventListener('message', ({ data }) => {
      const message = decode<Greeting | MessageFromPhone>(data as string);
      // Whatever comes before the welcome is dropped, since no link exists yet to receive it.
      if (!('welcome' in message)) {
        link?.receive(message);
        return;
      }
      const send = (answer: MessageToPhone) => {
        // Once the socket is closing or closed, messages are dropped silently.
        if (socket.readyState === socket.OPEN) socket.send(encode(answer));
      };
      link = new PhoneLink(send, message.welcome, true);
      connected(link);
    });
    socket.addEventListener('error', () => fail(new Error('The simulated phone does not answer')));
    // After the welcome this changes nothing, because a promise settles only once.
    socket.addEventListener('close', () => fail(new Error('The simulated phone refused the connection')));
  });
}
