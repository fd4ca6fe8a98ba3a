/*
 * Passes requests and sockets on to a server at another address. Requests go through Node's HTTP
 * client, while a socket's opening request is written out again as text and everything after it
 * flows both ways unread.
 */
import { request as ask, type IncomingMessage, type ServerResponse } from 'node:http';
import { connect } from 'node:net';
import { type Duplex, pipeline } from 'node:stream';

/** Hands a request on as it came. An answer that breaks off there breaks off here. */
export function forwardRequest(address: URL, request: IncomingMessage, response: ServerResponse): void {
  const { method, url, headers } = request;
  const onwards = ask({ host: address.hostname, port: address.port, method, path: url, headers }, (answer) => {
    response.writeHead(answer.statusCode!, answer.headers);
    pipeline(answer, response, () => undefined);
  });
  onwards.once('error', () => response.destroy());
  // Whoever asked may leave early, and then the request onwards ends too.
  response.once('close', () => onwards.destroy());
  request.pipe(onwards);
}

export function forwardSocket(address: URL, request: IncomingMessage, socket: Duplex, head: Buffer): void {
  const { method, url, rawHeaders } = request;
  const onwards = connect(Number(address.port), address.hostname);
  // Names and values alternate in rawHeaders: "Host", "a" becomes the line "Host: a". Order,
  // spelling and repeated headers survive.
  const headers = rawHeaders.map((text, index) => (index % 2 === 0 ? `${text}: ` : `${text}\r\n`)).join('');
  onwards.write(`${method} ${url} HTTP/1.1\r\n${headers}\r\n`);
  // These bytes were read together with the headers, so they have to go ahead of the rest.
  onwards.write(head);
  pipeline(socket, onwards, socket, () => undefined);
}
