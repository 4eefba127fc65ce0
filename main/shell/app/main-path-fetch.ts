import { createLogger } from '@/main/bridge/logger';

const logger = createLogger('[fetch]');

const ABSOLUTE = ['https://', 'http://', 'data:image', 'blob:file:///', 'data:application'];

/**
 * On Android, sends relative requests to the native app's main path. Also makes a missing file an error, as a "not found"
 * page must not pass for a language pack. All errors are the text "error", except if the caller has aborted the request.
 */
export function patchFetchToAppMainPath(): void {
  const original = globalThis.fetch;
  globalThis.fetch = async (input, init) => {
    const android = globalThis.LinkNative;
    const isRelative = typeof input === 'string' && !ABSOLUTE.some((scheme) => input.includes(scheme));
    const target = android && isRelative ? `http://${android.getAppMainPath()}//${input}` : input;
    let reply: Response;
    try {
      reply = await original(target, init);
    } catch (error) {
      logger.error('index.html fetch error', error);
      throw init?.signal?.aborted ? error : 'error';
    }
    if (reply.status === 404) throw 'error';
    return reply;
  };
}
