export { fetchClient as http } from './fetchClient';
export type * from './http.types';
