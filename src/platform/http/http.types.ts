export interface HttpRequest {
  method: 'GET' | 'POST' | 'PUT' | 'DELETE';
  url: string;
  headers?: Record<string, string>;
  body?: string | Uint8Array;
  /** 30000 when absent. Counts anew from each part of the body that the phone has sent: a slow network is no silent one. */
  timeoutMs?: number;
  signal?: AbortSignal;
}

export interface HttpHead {
  status: number;
  /** Status 200 to 299. */
  ok: boolean;
  /** Where redirects ended. */
  url: string;
  /** Names in lower case. */
  headers: Record<string, string>;
}

export interface HttpResponse extends HttpHead {
  text: string;
}

export interface HttpBytesRequest extends HttpRequest {
  /** A successful answer that announces another length fails with "Unexpected content length", its body unread. */
  expectedLength?: number;
}

export interface HttpBytesResponse extends HttpHead {
  bytes: Uint8Array;
}

/**
 * Every transport failure reads "Network request failed", also an answer that breaks off in its body;
 * every elapsed limit reads "Request timeout".
 */
export interface HttpClient {
  request(request: HttpRequest): Promise<HttpResponse>;
  requestBytes(request: HttpBytesRequest): Promise<HttpBytesResponse>;
}
