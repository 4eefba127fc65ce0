import type { HttpClient, HttpRequest } from '@/common/http-client';
import type { ConnectorContext, RequestEntry, Requester, RequestRecord } from './connector-context';
import { sendWithProgress } from './http-progress';

/** Requests to an HTTP port of the machine. */
export class HttpRequester implements Requester {
  constructor(private readonly http: Pick<HttpClient, 'send'>) {}

  async sendRequest(
    _context: ConnectorContext,
    _entry: RequestEntry,
    record: RequestRecord,
  ): Promise<unknown> {
    const { baseURL, url, method = 'get', params, data, headers, timeout, responseType, signal } = record;
    const hasBody = !['get', 'head'].includes(method.toLowerCase());
    const request: HttpRequest = { baseURL, url, method, params, headers, timeout, responseType, signal };
    if (hasBody) request.data = data;
    const isFollowed = record.onUploadProgress ?? record.onDownloadProgress;
    if (!isFollowed) return (await this.http.send(request)).data;
    const { status, data: reply } = await sendWithProgress(request, record);
    if (status >= 400) throw new Error(`Request failed with status code ${status}`);
    return reply;
  }
}
