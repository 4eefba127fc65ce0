import { isRecord } from './records';
import { startLimit } from './timing';

export interface HttpRequest {
  url?: string;
  baseURL?: string;
  method?: string;
  params?: Record<string, unknown>;
  /** Plain objects and lists are sent as JSON, anything else as it is. */
  data?: unknown;
  headers?: Record<string, string>;
  timeout?: number;
  signal?: AbortSignal;
  responseType?: 'json' | 'text' | 'arraybuffer' | 'blob';
  /**
   * With any value but the default, the browser sends a preflight before every request with custom headers, not only before
   * the first.
   */
  cache?: RequestCache;
}

export interface HttpResponse<T = unknown> {
  status: number;
  data: T;
  headers: Headers;
  request: HttpRequest;
}

export type HttpErrorCode = 'ERR_NETWORK' | 'ECONNABORTED' | 'ERR_CANCELED' | 'ERR_BAD_RESPONSE';

/** It has nothing of the request, as errors are logged, and a request contains the user's login. */
export class HttpError extends Error {
  override name = 'HttpError';

  constructor(
    message: string,
    public code: HttpErrorCode | number,
  ) {
    super(message);
  }
}

export type RequestInterceptor = (request: HttpRequest) => HttpRequest;

export function fullAddress({ baseURL = '', url = '' }: HttpRequest): string {
  if (!baseURL || /^[a-z][a-z\d+.-]*:\/\//i.test(url)) return url;
  return url ? `${baseURL.replace(/\/+$/, '')}/${url.replace(/^\/+/, '')}` : baseURL;
}

/** Where a request goes: its address with its parameters as the query. */
export function requestAddress(request: HttpRequest): string {
  const address = fullAddress(request);
  const query = new URLSearchParams();
  for (const [name, value] of Object.entries(request.params ?? {})) {
    if (value === undefined || value === null) continue;
    for (const item of Array.isArray(value) ? value : [value]) {
      query.append(name, typeof item === 'object' ? JSON.stringify(item) : String(item));
    }
  }
  const text = query.toString();
  return text ? `${address}${address.includes('?') ? '&' : '?'}${text}` : address;
}

async function readBody(reply: Response, type: HttpRequest['responseType']): Promise<unknown> {
  if (type === 'arraybuffer') return reply.arrayBuffer();
  if (type === 'blob') return reply.blob();
  const text = await reply.text();
  if (type === 'text') return text;
  try {
    return JSON.parse(text);
  } catch {
    return text;
  }
}

/** Some networks and routers answer every request with a page of their own, which must not pass for the answer. */
export const isPage = (body: unknown): boolean =>
  typeof body === 'string' && /^\s*<([!?]|[a-z]\w*[\s/>])/i.test(body);

/** A small client over the page's `fetch`: defaults, request interceptors, time-out and cancelling. */
export class HttpClient {
  private readonly interceptors: RequestInterceptor[] = [];

  constructor(readonly defaults: HttpRequest = {}) {}

  intercept(interceptor: RequestInterceptor): this {
    this.interceptors.push(interceptor);
    return this;
  }

  async send<T = unknown>(config: HttpRequest): Promise<HttpResponse<T>> {
    const merged = { ...this.defaults, ...config, headers: { ...this.defaults.headers, ...config.headers } };
    const request = this.interceptors.reduce<HttpRequest>((last, intercept) => intercept(last), merged);
    const { method = 'GET', headers = {}, timeout = 0, signal } = request;
    // `fetch` refuses a body for GET and HEAD, but callers use the same data for all methods.
    const data = /^(get|head)$/i.test(method) ? undefined : request.data;
    const isJson = Array.isArray(data) || isRecord(data);
    const aborter = new AbortController();
    const cancel = () => aborter.abort();
    if (signal?.aborted) cancel();
    signal?.addEventListener('abort', cancel);
    let late = false;
    const stopLimit = timeout
      ? startLimit(timeout, () => {
          late = true;
          cancel();
        })
      : undefined;
    try {
      const reply = await fetch(requestAddress(request), {
        method: method.toUpperCase(),
        headers: isJson ? { 'content-type': 'application/json', ...headers } : headers,
        body: isJson ? JSON.stringify(data) : (data as BodyInit | null | undefined),
        signal: aborter.signal,
        cache: request.cache,
      });
      const body = (await readBody(reply, request.responseType)) as T;
      if (reply.ok) return { status: reply.status, data: body, headers: reply.headers, request };
      throw new HttpError(`Request failed with status code ${reply.status}`, 'ERR_BAD_RESPONSE');
    } catch (error) {
      if (error instanceof HttpError) throw error;
      if (late) throw new HttpError(`timeout of ${timeout}ms exceeded`, 'ECONNABORTED');
      if (aborter.signal.aborted) throw new HttpError('canceled', 'ERR_CANCELED');
      throw new HttpError(error instanceof Error ? error.message : String(error), 'ERR_NETWORK');
    } finally {
      stopLimit?.();
      signal?.removeEventListener('abort', cancel);
    }
  }
}
