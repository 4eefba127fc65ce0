import { measureAwake } from '@/common/sleep-watch';
import { TimeoutError } from '@/common/timing';
import { getLocalServerBase } from '../../bridge/local-server';
import { createLogger } from '../../bridge/logger';
import { gLinkGlobal } from '../../bridge/platform';

export interface SaveAnswer {
  result: boolean;
  /** The path of the saved file. */
  filePath: string;
}

const logger = createLogger('[VyxFileHelper]');

const HEADERS = {
  'Access-Control-Allow-Origin': '*',
  Expires: '0',
  'Cache-Control': 'no-cache',
  Pragma: 'no-cache',
};

/** Enough for the largest pictures on a slow phone. There has to be a limit, as later jobs and saves wait for the file. */
const LIMIT_MS = 180_000;

/** Time during which the phone sleeps doesn't count. */
function withinLimit<T>(ask: (signal: AbortSignal) => Promise<T>): Promise<T> {
  return new Promise((resolve, reject) => {
    const limit = new AbortController();
    const awake = measureAwake(LIMIT_MS, () => {
      reject(new TimeoutError("the phone's file server does not answer"));
      limit.abort();
    });
    ask(limit.signal).then(resolve, reject).finally(awake.end);
  });
}

const IOS_BASE = 'vyxfetch:/';

/** The address to which the page sends files. iOS has its own scheme for this. */
export function getWriteBase(host?: string): string {
  const isIosApp = !gLinkGlobal.isBrowser() && !gLinkGlobal.gLinkIsAndroid;
  return isIosApp ? IOS_BASE : getLocalServerBase(host);
}

/** Sends content that is too large for a bridge message to the phone's local server. */
export function postToLocalServer(
  base: string,
  query: Record<string, string | number | boolean>,
  body: BodyInit,
): Promise<SaveAnswer> {
  const search = Object.entries(query).map(([name, value]) => `${name}=${encodeURIComponent(value)}`);
  return withinLimit(async (signal) => {
    // WebKit doesn't give the content of a blob to the app's own scheme, so the file would be empty.
    const isLost = base === IOS_BASE && body instanceof Blob;
    const response = await fetch(`${base}/savefile?${search.join('&')}`, {
      method: 'post',
      headers: { ...HEADERS, 'Content-Type': 'application/octet-stream' },
      body: isLost ? await body.arrayBuffer() : body,
      signal,
    });
    // Checked by the status, as the body of an error has no fixed form.
    if (response.status >= 400)
      throw new Error(`write file error. ${response.status}: ${await response.text()}`);
    return response.json();
  });
}

/** Reads a file of the phone at the address where the app offers it to the page. */
export const fetchLocalFile = <T>(path: string, read: (response: Response) => Promise<T>): Promise<T> =>
  withinLimit(async (signal) => read(await askForFile(path, signal)));

async function askForFile(path: string, signal: AbortSignal): Promise<Response> {
  // In an address these characters would end the path, or be read as an encoded character.
  const address = gLinkGlobal.gLinkFetchHost + path.replace(/[%?#]/g, encodeURIComponent);
  logger.log('fetchFile start', path, address);
  const response = await fetch(address, { headers: { ...HEADERS, mode: 'cros' }, signal }).catch((error) => {
    logger.error('fetchFile failed', error);
    throw error;
  });
  const { ok, status, statusText, type, redirected, url } = response;
  logger.log('fetchFile response', { ok, status, statusText, type, redirected, url });
  // An error page must not pass for the file, as it could be run as a program. `ok` can't be used, because the app's own
  // scheme returns status 0.
  if (status >= 400) throw new Error(`read file error. path: ${path}`);
  return response;
}
