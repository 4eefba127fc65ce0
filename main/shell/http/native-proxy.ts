import { fullAddress, type HttpRequest } from '@/common/http-client';
import { getLocalServerBase, getLocalServerPort } from '@/main/bridge/local-server';

const DEFAULT_TIMEOUT = 3000;

const isProxied = localStorage.getItem('useNativeProxy') === 'Reveal';

/** Sends a request through the phone's local server, which can reach hosts that the page can't. */
export function nativeProxyInterceptor(request: HttpRequest): HttpRequest {
  const address = fullAddress(request);
  if (!isProxied || address.includes(`localhost:${getLocalServerPort()}`)) return request;
  return {
    ...request,
    baseURL: getLocalServerBase(),
    url: '/native_proxy',
    params: { ...request.params, req_target_url: address, req_time_out: request.timeout || DEFAULT_TIMEOUT },
  };
}
