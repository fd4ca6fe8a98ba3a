import { socketOverPhoneNetwork } from '../simulated/connection';

export type * from './webSocket.types';

export const webSocket = socketOverPhoneNetwork(WebSocket);
