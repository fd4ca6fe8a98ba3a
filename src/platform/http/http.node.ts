import { overPhoneNetwork } from '../simulated/connection';
import { createHttpClient } from './client';
import { fetchTransport } from './fetchTransport';

export type * from './http.types';

export const http = createHttpClient(overPhoneNetwork(fetchTransport, () => process.env.EXPO_PUBLIC_CONVEX_URL));
