import { fullAddress, type HttpClient, type HttpRequest } from '@/common/http-client';
import { activityOf, type Ordered } from '@/ext-framework/contract/device-api';
import type { ConnectorContext, RequestEntry, Requester, RequestRecord } from '../wire/connector-context';
import { DEFAULT_TIMEOUT } from '../wire/request-error';
import { sendWithProgress } from './http-progress';

/** A browser keeps at most this many connections to one port of a machine. Further requests wait. */
const MAX_CONNECTIONS = 6;

/** What makes the machine act at once, and so must not arrive after the connection has ended. A firmware package may. */
const WORK: readonly (Ordered | undefined)[] = ['make', 'move', 'feed', 'care', 'heat'];

interface Running {
  port: string;
  endsWithLink: boolean;
  isUrgent: boolean;
  isQuestion: boolean;
  /** The request was aborted to give its connection to a stop. */
  isDisplaced?: boolean;
  end: AbortController;
}

/** Requests to an HTTP port of the machine. */
export class HttpRequester implements Requester {
  /** In the order in which they were sent. */
  private readonly running = new Set<Running>();
  private isClosed = false;

  constructor(private readonly http: Pick<HttpClient, 'send'>) {}

  async sendRequest(context: ConnectorContext, entry: RequestEntry, record: RequestRecord): Promise<unknown> {
    const { isUrgent = false } = entry;
    const { baseURL, url, method = 'get', params, data, headers, responseType, signal } = record;
    const { timeout = DEFAULT_TIMEOUT } = record;
    const hasBody = !['get', 'head'].includes(method.toLowerCase());
    const end = new AbortController();
    const activity = activityOf(entry, record);
    const isWork = WORK.includes(activity);
    const isQuestion = !hasBody && !isUrgent && !activity;
    // The machine may take long to begin a long answer, such as its log or a photo.
    const isLong = timeout === 0 || timeout > DEFAULT_TIMEOUT;
    const endsWithLink = isWork || (isQuestion && !isLong);
    const port = portOf({ baseURL, url });
    const running: Running = { port, endsWithLink, isUrgent, isQuestion, end };
    if (isUrgent) this.makeRoom(port);
    const cancel = () => end.abort();
    signal?.addEventListener('abort', cancel);
    if (signal?.aborted || (isWork && this.isClosed)) cancel();
    this.running.add(running);
    try {
      const request: HttpRequest = { baseURL, url, method, params, headers, timeout, responseType };
      request.signal = end.signal;
      if (hasBody) request.data = data;
      // With a cache, the browser would let a repeated stop wait for the answer to the lost one.
      else request.cache = 'no-store';
      const isFollowed = record.onUploadProgress ?? record.onDownloadProgress;
      if (!isFollowed) return (await this.http.send(request)).data;
      const { status, data: reply } = await sendWithProgress(request, record);
      if (status >= 400) throw new Error(`Request failed with status code ${status}`);
      return reply;
    } catch (error) {
      // A question that had to give way to a stop is asked again. Otherwise a stop during the connect, as for work that an
      // earlier start of the app has left, would make the connect fail.
      const isAskedAgain = running.isDisplaced && isQuestion && !isLong && !signal?.aborted && !this.isClosed;
      if (isAskedAgain) return this.sendRequest(context, entry, record);
      throw error;
    } finally {
      this.running.delete(running);
      signal?.removeEventListener('abort', cancel);
    }
  }

  /**
   * Aborts requests that must not outlive the connection. The browser tries for minutes to reach a machine without power,
   * which would then begin to act when it is back. And open questions would hold up the requests of the next connection.
   */
  close(): void {
    this.isClosed = true;
    for (const { endsWithLink, end } of this.running) if (endsWithLink) end.abort();
  }

  /**
   * Frees a connection for a stop: questions go first, then other requests, then older stops, always the oldest of them.
   * Requests beyond the limit wait in the browser, ahead of the stop, so they are aborted as well.
   */
  private makeRoom(port: string): void {
    const taken = [...this.running].filter((running) => running.port === port);
    while (taken.length >= MAX_CONNECTIONS) {
      const leastNeeded =
        taken.find(({ isQuestion }) => isQuestion) ?? taken.find(({ isUrgent }) => !isUrgent) ?? taken[0]!;
      leastNeeded.isDisplaced = true;
      leastNeeded.end.abort();
      this.running.delete(leastNeeded);
      taken.splice(taken.indexOf(leastNeeded), 1);
    }
  }
}

function portOf(request: HttpRequest): string {
  try {
    return new URL(fullAddress(request)).origin;
  } catch {
    return '';
  }
}
