import { offerBackKey } from './backKey';
import { awaitsAnswers, followPhoneNetwork, isReconnecting } from './connection';
import type { PhoneLink } from './phoneLink';
import { followPhoneTime } from './time';

/** Keeps what works without asking the phone, such as clocks and connections, in step with it. */
export function followPhone(link: PhoneLink): void {
  followPhoneTime(link.state.time);
  link.onState('time', followPhoneTime);
  followPhoneNetwork(link.state.network);
  link.onState('network', followPhoneNetwork);
  link.answer('backKey', offerBackKey);
  link.answer('awaitsAnswers', () => awaitsAnswers(link.openQuestions()));
  link.answer('isReconnecting', isReconnecting);
}
