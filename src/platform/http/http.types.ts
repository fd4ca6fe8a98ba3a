export interface HttpRequest {
  method: 'GET' | 'POST' | 'PUT' | 'DELETE';
  url: string;
  headers?: Record<string, string>;
  body?: string | Uint8Array;
  /** 30000 when absent. */
  timeoutMs?: number;
  signal?: AbortSignal;
}

export interface HttpResponse {
  status: number;
  /** Status 200 to 299. */
  ok: boolean;
  /** Where redirects ended. */
  url: string;
  /** Names in lower case. */
  headers: Record<string, string>;
  text: string;
}

/** Every transport failure reads "Network request failed", every elapsed limit "Request timeout". */
export interface HttpClient {
  request(request: HttpRequest): Promise<HttpResponse>;
}
