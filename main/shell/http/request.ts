import { HttpClient, type HttpRequest } from '@/common/http-client';
import { isRecord } from '@/common/records';
import { nativeProxyInterceptor } from './native-proxy';

const PLAIN_TIMEOUT = 5000;

/** The shared client for calls that belong to no service. */
export const defaultHttpClient = new HttpClient().intercept(nativeProxyInterceptor);

const plainHttpClient = new HttpClient({ timeout: PLAIN_TIMEOUT }).intercept(nativeProxyInterceptor);

export interface RequestConfig extends Omit<HttpRequest, 'method'> {
  type?: string;
  // biome-ignore lint/suspicious/noExplicitAny: replies are whatever the device sends
  transformResult?: (result: any) => unknown;
}

export interface RequestExtra extends Omit<HttpRequest, 'method'> {
  url?: string;
}

const DEVICE_INFORMATION = '/device/machineInfo';

/**
 * Calls an address and unwraps the servers' `{code, data}` envelope. For `code` 0 it returns the data, otherwise it throws
 * the whole body. With `returnError`, network errors are returned instead of thrown.
 */
export async function request<T = unknown>(
  config: RequestConfig,
  extra: RequestExtra = {},
  returnError = false,
): Promise<T> {
  const { type = 'get', transformResult, ...options } = config;
  const data = isRecord(extra.data)
    ? { ...(config.data as object), ...extra.data }
    : extra.data || config.data;
  let refusal: unknown;
  try {
    const reply = await plainHttpClient.send({
      ...options,
      ...extra,
      url: `${config.url ?? ''}${typeof extra.url === 'string' ? extra.url : ''}`,
      method: type,
      params: { ...config.params, ...extra.params },
      data,
    });
    let result: unknown = reply.data;
    if (isRecord(result) && 'code' in result) {
      if (result.code !== 0) {
        if (config.url === DEVICE_INFORMATION) return result as T;
        refusal = result;
        throw result;
      }
      result = result.data || result;
    }
    return (transformResult ? transformResult(result) : result) as T;
  } catch (error) {
    if (error === refusal) throw error;
    // Extensions expect these errors without their own `name`.
    if (error instanceof Error) delete (error as { name?: string }).name;
    if (!returnError) throw error;
    return error as T;
  }
}
