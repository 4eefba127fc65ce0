import type { IncomingHttpHeaders } from 'node:http';
import type { CloudState, CloudUser } from './state';

/** One request to a service of one environment. */
export interface CloudCall {
  environment: string;
  query: URLSearchParams;
  // biome-ignore lint/suspicious/noExplicitAny: every route knows its own body
  body: any;
  /** The body as it came. */
  content: Uint8Array;
  /** Without the environment in front. */
  path: string;
  token: string;
  headers: IncomingHttpHeaders;
  /** The address that the request came to, without a path. */
  origin: string;
  cloud: CloudState;
}

/** A reply with a code other than 0. */
export class Refusal extends Error {
  constructor(
    readonly code: number,
    message: string,
  ) {
    super(message);
  }
}

/** A reply that is no `{code, data}` record. */
export class RawReply {
  constructor(
    readonly type: string,
    readonly body: string | Uint8Array | AsyncIterable<Uint8Array>,
    readonly status = 200,
    readonly headers: Record<string, string> = {},
  ) {}
}

export type CloudRoute = (call: CloudCall) => unknown;

/** By "METHOD service/path", without the environment in front; "METHOD service/*" takes all of a service. */
export type CloudRoutes = Record<string, CloudRoute>;

/** The same routes for a service that the app calls at several addresses. */
export function under(addresses: readonly string[], routes: CloudRoutes): CloudRoutes {
  const named = Object.entries(routes).flatMap(([name, route]) =>
    addresses.map((address) => [name.replace(' ', ` ${address}/`), route] as const),
  );
  return Object.fromEntries(named);
}

export function signedInUser({ cloud, token }: CloudCall): CloudUser {
  const user = cloud.userByToken(token);
  if (!user) throw new Refusal(20101, 'login expired');
  return user;
}
