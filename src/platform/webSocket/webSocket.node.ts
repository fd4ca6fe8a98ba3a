import { WebSocket as NodeWebSocket } from 'ws';
import { socketOverPhoneNetwork } from '../simulated/connection';
import type { WebSocketConstructor } from './webSocket.types';

export type * from './webSocket.types';

export const webSocket = socketOverPhoneNetwork(NodeWebSocket as unknown as WebSocketConstructor);
