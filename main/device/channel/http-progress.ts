/*
 * Sends one request by `XMLHttpRequest` and turns its events into a promise, while progress goes
 * to the listeners. Failures of the network, timeouts and cancelling reject, each with its own
 * error. The caller's signal is tied to the call only until the promise settles.
 */
import { type HttpRequest, requestAddress } from '@/common/http-client';
import { isRecord } from '@/common/records';
import { RequestError } from '../wire/request-error';

export interface ProgressListeners {
  onUploadProgress?: (event: HttpProgress) => void;
  onDownloadProgress?: (event: HttpProgress) => void;
}

interface HttpProgress {
  loaded: number;
  total: number;
  /** From 0 to 1, where the total is known. */
  progress?: number;
}

function toProgress({ loaded, total, lengthComputable }: ProgressEvent): HttpProgress {
  // Without a known length `total` is 0, so the division would give no usable share.
  return { loaded, total, progress: lengthComputable ? loaded / total : undefined };
}

function readBody({ response, responseType }: XMLHttpRequest): unknown {
  if (responseType !== 'text') return response;
  try {
    return JSON.parse(response);
  } catch {
    // A body that isn't JSON, such as an error page or an empty text, is handed over as it came.
    return response;
  }
}

/**
 * Sends a request whose progress is followed, as `fetch` reports none for uploads. It resolves for every HTTP status; the
 * caller has to check that.
 */
export function sendWithProgress(
  { data, ...request }: HttpRequest,
  { onUploadProgress, onDownloadProgress }: ProgressListeners,
): Promise<{ status: number; data: unknown }> {
  const { method = 'GET', headers = {}, timeout = 0, signal, responseType = 'json' } = request;
  const call = new XMLHttpRequest();
  call.open(method.toUpperCase(), requestAddress(request));
  call.timeout = timeout;
  // JSON is fetched as text, because with the type 'json' the browser would turn an unreadable
  // body into null and its text would be lost.
  call.responseType = responseType === 'json' ? 'text' : responseType;
  const isJson = isRecord(data) || Array.isArray(data);
  if (isJson) call.setRequestHeader('content-type', 'application/json');
  for (const [name, value] of Object.entries(headers)) call.setRequestHeader(name, value);
  if (onUploadProgress) call.upload.onprogress = (event) => onUploadProgress(toProgress(event));
  if (onDownloadProgress) call.onprogress = (event) => onDownloadProgress(toProgress(event));
  const cancel = () => call.abort();
  signal?.addEventListener('abort', cancel);
  return new Promise<{ status: number; data: unknown }>((resolve, reject) => {
    call.onload = () => resolve({ status: call.status, data: readBody(call) });
    call.onerror = () => reject(new RequestError('disconnected', 'Network Error'));
    call.ontimeout = () => reject(new RequestError('timeout', `timeout of ${timeout}ms exceeded`));
    call.onabort = () => reject(new Error('canceled'));
    call.send(isJson ? JSON.stringify(data) : (data as XMLHttpRequestBodyInit));
    // A signal that was aborted earlier fires no event any more. The check has to follow `send`,
    // since aborting a call that was not sent raises no `abort` event and the promise would stay
    // pending.
    if (signal?.aborted) cancel();
  }).finally(() => signal?.removeEventListener('abort', cancel));
}
