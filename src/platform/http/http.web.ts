import { overPhoneNetwork } from '../simulated/connection';
import { phoneLink } from '../web/phoneLink';
import { createHttpClient } from './client';
import { fetchTransport } from './fetchTransport';

export type * from './http.types';

export const http = createHttpClient(
  overPhoneNetwork(fetchTransport, () => phoneLink().state.device.environment.EXPO_PUBLIC_CONVEX_URL),
);
