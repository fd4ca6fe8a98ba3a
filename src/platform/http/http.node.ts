import { overPhoneNetwork } from '../simulated/connection';
import { fetchClient } from './fetchClient';

export type * from './http.types';

export const http = overPhoneNetwork(fetchClient);
