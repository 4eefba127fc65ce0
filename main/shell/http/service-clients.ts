import { HttpClient, type HttpRequest } from '@/common/http-client';
import { createLogger } from '@/main/bridge/logger';
import { vyxApp } from '../app/vyx-app';
import { envConfig } from '../environment/environment';
import { ModuleService } from '../modules/module-service';
import { handleExpiredLogin } from '../session/login-expiry';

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

const SILENT_ERROR = 10000;
const LOGIN_EXPIRED = 20101;
const UNAUTHORIZED = 20102;

export const serverErrorMessages: Record<number, string> = {
  10000: 'Unknown system error!',
  10001: 'Database run error!',
  10002: 'Database run error!',
  10003: 'Please check and fill in required filed！',
};

/** The service clients' requests in flight, so that an expired login can end them all. */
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

export type ServiceClient = (request: HttpRequest) => Promise<ReplyBody>;

function readReply(body: ReplyBody, request: HttpRequest): ReplyBody {
  const code = body?.code;
  const login = ModuleService.loginService();
  if (code === 0) {
    const sent = request.headers?.utoken;
    if (sent && sent === login.utoken) login.updateUToken(sent);
  } else if (code === LOGIN_EXPIRED) {
    logger.error('login:登录过期===>', request.baseURL, request.url);
    handleExpiredLogin();
  } else if (code === UNAUTHORIZED) {
    throw { message: 'User unauthorized' };
  } else if (code in serverErrorMessages) {
    const message = serverErrorMessages[code]!;
    if (code !== SILENT_ERROR) vyxApp.modal?.showToast({ icon: 'error', message });
    logger.error('request error========>', request.url, code);
    throw new Error(message);
  }
  return body;
}

function createServiceClient(baseURL: string): ServiceClient {
  const http = new HttpClient({ baseURL, timeout: SERVICE_TIMEOUT });
  return async (request) => {
    const token = localStorage.getItem('mock_utoken') || ModuleService.loginService().utoken;
    const controller = request.signal ? undefined : PendingRequestRegistry.createController();
    const headers = { ...request.headers, ...(typeof token === 'string' && token && { utoken: token }) };
    const sent = { ...request, baseURL, headers, signal: request.signal ?? controller?.signal };
    try {
      const reply = await http.send(sent);
      return readReply(reply.data, sent);
    } finally {
      if (controller) PendingRequestRegistry.removeController(controller);
    }
  };
}

const clients = new Map<RequestSever, { baseURL: string; client: ServiceClient }>();

/** The client of a service kind, made anew when the environment has moved its address. */
export function getRequest(kind: RequestSever): ServiceClient {
  const baseURL = envConfig[BASE_ADDRESS[kind]];
  const known = clients.get(kind);
  if (known?.baseURL === baseURL) return known.client;
  const client = createServiceClient(baseURL);
  clients.set(kind, { baseURL, client });
  return client;
}
