import { createHttpClient } from './client';
import { xhrTransport } from './xhrTransport';

export type * from './http.types';

export const http = createHttpClient(xhrTransport);
