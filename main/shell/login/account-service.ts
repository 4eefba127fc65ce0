/*
 * Sends the sign-in and captcha calls to the account service and unwraps their replies. Whatever
 * goes through `post` ends in `accountServiceRequest`, which resolves with `data` for code 0 and
 * throws otherwise, so callers learn of a failure by a rejection. The nonces and tickets that
 * these calls return fit into the `Credentials` of a later sign-in. `fetchAdminStore` differs: it
 * uses another client and leaves the check of `code` to its caller.
 */
import { HttpError, type HttpRequest } from '@/common/http-client';
import { envConfig } from '../environment/environment';
import { defaultHttpClient } from '../http/request';
import { getRequest, REQUEST_SEVER } from '../http/service-clients';
import type { UserInfo } from '../session/user-manager';

const TIMEOUT = 60_000;
const OFFLINE = 1000;
const UNREACHABLE = 1002;
const UNREACHABLE_ERRORS = ['ERR_NETWORK', 'ECONNABORTED', 'ETIMEDOUT'];

/** Calls the account service and returns the `data` of its reply. For codes other than success it throws the body. */
export async function accountServiceRequest<T>(config: HttpRequest): Promise<T> {
  // Has a `code` and a `message`, so a caller can look at `code` just as with a body that the
  // service sent.
  if (!navigator.onLine) throw { code: OFFLINE, message: 'Network connection failed' };
  const headers: Record<string, string> = {
    'content-type': 'application/json;charset=UTF-8',
    lang: localStorage.getItem('LANG_KEY') === 'zh' ? 'zh' : 'en',
  };
  if (!config.baseURL) {
    Object.assign(headers, {
      'x-app-code': 'thren_wick',
      'x-app-platform': 'web-pad',
      'x-app-version': '',
      'x-app-origin': 'thren_wick',
    });
  }
  try {
    // `config` comes last, so its `POST` replaces `GET`. Headers in it would replace the whole set
    // above, not add to it.
    const { data: body } = await defaultHttpClient.send<{ code: number; data: T }>({
      method: 'GET',
      timeout: TIMEOUT,
      baseURL: `${envConfig.passport_url}/v1`,
      headers,
      ...config,
    });
    if (body.code === 0) return body.data;
    throw body;
  } catch (error) {
    // A failed connection with `ERR_NETWORK` reaches the caller as 1002. The body thrown above
    // also passes through here, but is no `HttpError` and so keeps its own code.
    if (error instanceof HttpError && UNREACHABLE_ERRORS.includes(String(error.code)))
      error.code = UNREACHABLE;
    throw error;
  }
}

export interface Credentials {
  account: string;
  password: string;
  nonce: string;
  ticket?: string;
}

export interface SignInResult {
  utoken: string;
  user?: UserInfo;
}

const post = <T>(url: string, data: unknown) => accountServiceRequest<T>({ method: 'POST', url, data });

export const fetchLoginNonce = (account: string) => post<{ nonce: string }>('/user/login/nonce', { account });

export async function signInWithPassword(credentials: Credentials): Promise<SignInResult> {
  const result = await post<SignInResult | null>('/user/login', credentials);
  // Without this token the page would use that of the native app, where another user may be signed in.
  if (!result?.utoken) throw new Error('the account service has given no login');
  return result;
}

export const fetchCaptchaNonce = (account: string) => post<{ nonce: string }>('/captcha/nonce', { account });

export const verifyCaptchaTicket = (data: { ncdata: { response: string }; nonce: string }) =>
  post<{ ticket: string }>('/captcha/ticket', data);

export const verifyNvcTicket = (data: { ncdata: { token: string }; account: string }) =>
  post<{ ticket: string; nonce: string }>('/captcha/nvc-ticket', data);

/** The store that belongs to the signed-in account. */
export function fetchAdminStore(): Promise<{ code: number; data?: { id: string | number } }> {
  return getRequest(REQUEST_SEVER.DEFAULT)({ url: '/v2/store/admin/store' });
}
