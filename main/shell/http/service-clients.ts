import { HttpClient, type HttpRequest } from '@/common/http-client';
import { createLogger } from '@/main/bridge/logger';
import { vyxApp } from '../app/vyx-app';
import { envConfig } from '../environment/environment';
import { handleExpiredLogin } from '../session/login-expiry';
import { ModuleBridge } from '../session/module-bridge';
import { userManager } from '../session/user-manager';

const logger = createLogger('[request]');

export const REQUEST_SEVER = { DEFAULT: 'default', COMMON: 'common', DEVICE: 'device' } as const;
export type RequestSever = (typeof REQUEST_SEVER)[keyof typeof REQUEST_SEVER];

export const Methods = { GET: 'GET', POST: 'POST', DELETE: 'DELETE', PUT: 'PUT', PATCH: 'PATCH' } as const;

const BASE_ADDRESS = {
  default: 'request_base_url',
  common: 'request_common_url',
  device: 'request_device_url',
} as const;

const SERVICE_TIMEOUT = 120_000;

const NOT_SIGNED_IN = 'nobody is signed in';
const USER_CHANGED = 'the answer is for a user who has signed out';

const SILENT_ERROR = 10000;
const LOGIN_EXPIRED = 20101;
const UNAUTHORIZED = 20102;

export const serverErrorMessages: Record<number, string> = {
  10000: 'Unknown system error!',
  10001: 'Database run error!',
  10002: 'Database run error!',
  10003: 'Please check and fill in required filed！',
};

/** The running requests of all service clients, so that they can be aborted when the login expires. */
export const PendingRequestRegistry = {
  controllers: new Set<AbortController>(),

  createController(): AbortController {
    const controller = new AbortController();
    this.controllers.add(controller);
    return controller;
  },
  removeController(controller: AbortController): void {
    this.controllers.delete(controller);
  },
  cancelAll(): void {
    for (const controller of this.controllers) controller.abort();
    this.controllers.clear();
  },
  getPendingCount(): number {
    return this.controllers.size;
  },
};

export function cancelAllRequests(): void {
  PendingRequestRegistry.cancelAll();
}

// biome-ignore lint/suspicious/noExplicitAny: each service has replies of its own
type ReplyBody = any;

export interface ServiceRequest extends HttpRequest {
  /** The login of a user who has signed out. The last orders to his machines are still sent with it. */
  lastToken?: string;
}

export type ServiceClient = (request: ServiceRequest) => Promise<ReplyBody>;

function readReply(body: ReplyBody, request: HttpRequest): ReplyBody {
  // Some networks answer every request with their own sign-in page.
  if (body && typeof body === 'string') throw new Error('the answer is not that of the service');
  const code = body?.code;
  const isPresentLogin = request.headers?.utoken === userManager.token;
  if (code === 0) {
    if (isPresentLogin) userManager.updateUToken(userManager.token);
  } else if (code === LOGIN_EXPIRED) {
    logger.error('login:登录过期===>', request.baseURL, request.url);
    // If an older login has expired, there is nothing to do: by now there is a newer one.
    if (isPresentLogin) handleExpiredLogin();
  } else if (code === UNAUTHORIZED) {
    throw { message: 'User unauthorized' };
  } else if (code in serverErrorMessages) {
    const message = serverErrorMessages[code]!;
    // No toast for requests that are repeated often, and from several places at once.
    if (code !== SILENT_ERROR) vyxApp.modal?.showToast({ icon: 'error', message, uniqueId: message });
    logger.error('request error========>', request.url, code);
    throw new Error(message);
  }
  return body;
}

function createServiceClient(baseURL: string): ServiceClient {
  const http = new HttpClient({ baseURL, timeout: SERVICE_TIMEOUT });
  return async ({ lastToken, ...request }) => {
    const mockToken = localStorage.getItem('mock_utoken');
    const token = mockToken || lastToken || (await ModuleBridge.requireUToken());
    // Without a token the service would refuse the request, which would look like an expired login.
    if (!token) throw new Error(NOT_SIGNED_IN);
    const controller = request.signal ? undefined : PendingRequestRegistry.createController();
    const headers = { ...request.headers, utoken: token };
    const sent = { ...request, baseURL, headers, signal: request.signal ?? controller?.signal };
    try {
      const reply = await http.send(sent);
      if (!mockToken && !lastToken && !userManager.isOwnToken(token)) throw new Error(USER_CHANGED);
      return readReply(reply.data, sent);
    } finally {
      if (controller) PendingRequestRegistry.removeController(controller);
    }
  };
}

const clients = new Map<RequestSever, { baseURL: string; client: ServiceClient }>();

/** The client of a service. It is created anew if the environment has changed the service's address. */
export function getRequest(kind: RequestSever): ServiceClient {
  const baseURL = envConfig[BASE_ADDRESS[kind]];
  const known = clients.get(kind);
  if (known?.baseURL === baseURL) return known.client;
  const client = createServiceClient(baseURL);
  clients.set(kind, { baseURL, client });
  return client;
}
