export interface NetworkState {
  isConnected: boolean | null;
  /** Null while unknown, which is not the same as false. */
  isInternetReachable: boolean | null;
  /** "wifi", "cellular", "ethernet", "none", "unknown", ... */
  type: string;
  /** Paid for by the byte, as mobile data mostly is; absent where the phone does not tell. */
  isExpensive?: boolean;
}

export interface NetworkPort {
  fetch(): Promise<NetworkState>;
  /** Answers its stop. The listener hears the present state once, then every change. */
  subscribe(listener: (state: NetworkState) => void): () => void;
}
