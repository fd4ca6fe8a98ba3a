import { fetchClient } from './fetchClient';
import { overPhoneNetwork } from './simulated/connection';

export type * from './http.types';

export const http = overPhoneNetwork(fetchClient);
