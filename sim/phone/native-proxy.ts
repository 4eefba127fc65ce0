import type { IncomingMessage, ServerResponse } from 'node:http';
import { buffer } from 'node:stream/consumers';
import { isLoopback } from '../loopback';

/** Headers that belong to one connection, or that speak of the page instead of the request. */
const NOT_FORWARDED = new Set([
  'host',
  'connection',
  'content-length',
  'origin',
  'referer',
  'accept-encoding',
]);

/** Sends the page's request on to `req_target_url`, without the page's own cross-origin limits. */
export async function forwardRequest(
  query: URLSearchParams,
  request: IncomingMessage,
  response: ServerResponse,
): Promise<void> {
  const target = query.get('req_target_url') ?? '';
  if (!URL.canParse(target) || !isLoopback(new URL(target).hostname)) {
    response.writeHead(403).end('the simulated phone reaches this computer only');
    return;
  }
  const url = new URL(target);
  for (const [name, value] of query) {
    if (name !== 'req_target_url' && name !== 'req_time_out') url.searchParams.append(name, value);
  }
  const headers = Object.entries(request.headers).flatMap(([name, value]) =>
    NOT_FORWARDED.has(name) || value === undefined ? [] : [[name, String(value)] as [string, string]],
  );
  const hasBody = request.method !== 'GET' && request.method !== 'HEAD';
  try {
    const answer = await fetch(url, {
      method: request.method,
      headers,
      body: hasBody ? await buffer(request) : undefined,
      // A redirect could lead away from this computer.
      redirect: 'manual',
      signal: AbortSignal.timeout(Number(query.get('req_time_out')) || 3000),
    });
    const body = Buffer.from(await answer.arrayBuffer());
    const type = answer.headers.get('content-type');
    response.writeHead(answer.status, type ? { 'Content-Type': type } : {}).end(body);
  } catch (error) {
    const isTimeout = (error as Error).name === 'TimeoutError';
    response.writeHead(isTimeout ? 504 : 502).end(`${url.origin} does not answer`);
  }
}
