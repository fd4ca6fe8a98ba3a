/** The constructor of a browser's web socket; its sockets obey the phone's network. */
export type WebSocketConstructor = typeof WebSocket;
