import { fullAddress, type HttpClient, type HttpRequest } from '@/common/http-client';
import type { ConnectorContext, RequestEntry, Requester, RequestRecord } from '../wire/connector-context';
import { DEFAULT_TIMEOUT } from '../wire/request-error';
import { sendWithProgress } from './http-progress';

/** So many connections a browser keeps to one port of a machine; a request beyond them waits. */
const MAX_CONNECTIONS = 6;

interface Running {
  port: string;
  isUrgent: boolean;
  isQuestion: boolean;
  end: AbortController;
}

/** Requests to an HTTP port of the machine. */
export class HttpRequester implements Requester {
  /** In the order in which they were sent. */
  private readonly running = new Set<Running>();

  constructor(private readonly http: Pick<HttpClient, 'send'>) {}

  async sendRequest(
    _context: ConnectorContext,
    { isUrgent = false }: RequestEntry,
    record: RequestRecord,
  ): Promise<unknown> {
    const { baseURL, url, method = 'get', params, data, headers, responseType, signal } = record;
    const { timeout = DEFAULT_TIMEOUT } = record;
    const hasBody = !['get', 'head'].includes(method.toLowerCase());
    const end = new AbortController();
    const running = { port: portOf({ baseURL, url }), isUrgent, isQuestion: !hasBody && !isUrgent, end };
    if (isUrgent) this.makeRoom(running.port);
    const cancel = () => end.abort();
    signal?.addEventListener('abort', cancel);
    if (signal?.aborted) cancel();
    this.running.add(running);
    try {
      const request: HttpRequest = { baseURL, url, method, params, headers, timeout, responseType };
      request.signal = end.signal;
      if (hasBody) request.data = data;
      const isFollowed = record.onUploadProgress ?? record.onDownloadProgress;
      if (!isFollowed) return (await this.http.send(request)).data;
      const { status, data: reply } = await sendWithProgress(request, record);
      if (status >= 400) throw new Error(`Request failed with status code ${status}`);
      return reply;
    } finally {
      this.running.delete(running);
      signal?.removeEventListener('abort', cancel);
    }
  }

  /** Questions go first, then whatever has waited longest; an older stop makes room for the new one last. */
  private makeRoom(port: string): void {
    const taken = [...this.running].filter((running) => running.port === port);
    if (taken.length < MAX_CONNECTIONS) return;
    const leastNeeded =
      taken.find(({ isQuestion }) => isQuestion) ?? taken.find(({ isUrgent }) => !isUrgent) ?? taken[0]!;
    leastNeeded.end.abort();
    this.running.delete(leastNeeded);
  }
}

function portOf(request: HttpRequest): string {
  const address = fullAddress(request);
  return URL.canParse(address) ? new URL(address).origin : '';
}
