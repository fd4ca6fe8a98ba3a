import NetInfo, { type NetInfoState } from '@react-native-community/netinfo';
import { answerWithin } from '@/utils/timeLimit';
import type { NetworkPort, NetworkState } from './network.types';

export type * from './network.types';

const LONGEST_READ_MS = 2_000;

const isRead = ({ type }: NetInfoState) => type !== 'unknown';
const stateOf = (state: NetInfoState): NetworkState => ({
  isConnected: isRead(state) ? state.isConnected : null,
  isInternetReachable: isRead(state) ? state.isInternetReachable : null,
  type: state.type,
  isExpensive: state.details?.isConnectionExpensive,
});

let firstReading: Promise<void> | null = null;

/** Android's library says "unknown" and "not connected" until it has read the network, and where it cannot tell its kind. */
async function readFirst(): Promise<void> {
  let stop: () => void = () => undefined;
  const reading = new Promise<void>((read) => {
    stop = NetInfo.addEventListener((state) => isRead(state) && read());
  });
  await answerWithin(reading, LONGEST_READ_MS);
  stop();
}

function untilRead(): Promise<void> {
  firstReading ??= readFirst();
  return firstReading;
}

export const network: NetworkPort = {
  async fetch() {
    await untilRead();
    return stateOf(await NetInfo.fetch());
  },
  /** The library tells each change twice at once, first with half of it, and tells the present state again when asked. */
  subscribe(listener) {
    let latest: NetworkState;
    let told = '';
    let isOver = false;
    const tell = () => {
      const text = JSON.stringify(latest);
      if (isOver || text === told) return;
      told = text;
      listener(latest);
    };
    const stop = NetInfo.addEventListener((state) => {
      latest = stateOf(state);
      void untilRead().then(tell);
    });
    return () => {
      isOver = true;
      stop();
    };
  },
};
