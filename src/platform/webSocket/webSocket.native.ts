import type { WebSocketConstructor } from './webSocket.types';

export type * from './webSocket.types';

export const webSocket: WebSocketConstructor = WebSocket;
