import { measureAwake } from '@/common/sleep-watch';
import { TimeoutError } from '@/common/timing';
import { getLocalServerBase } from '../../bridge/local-server';
import { createLogger } from '../../bridge/logger';
import { gLinkGlobal } from '../../bridge/platform';

export interface SaveAnswer {
  result: boolean;
  /** Where the content went. */
  filePath: string;
}

const logger = createLogger('[VyxFileHelper]');

const HEADERS = {
  'Access-Control-Allow-Origin': '*',
  Expires: '0',
  'Cache-Control': 'no-cache',
  Pragma: 'no-cache',
};

/** For the largest pictures on a slow phone. All that is to be prepared or saved waits for the file before it. */
const LIMIT_MS = 180_000;

/** A sleep of the phone takes nothing away from the time for it. */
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

/** Where the app takes what the page writes: iOS has an address scheme of its own. */
export function getWriteBase(host?: string): string {
  const isIosApp = !gLinkGlobal.isBrowser() && !gLinkGlobal.gLinkIsAndroid;
  return isIosApp ? 'vyxfetch:/' : getLocalServerBase(host);
}

/** Hands contents that are too large for a bridge message to the phone's local server. */
export function postToLocalServer(
  base: string,
  query: Record<string, string | number | boolean>,
  body: BodyInit,
): Promise<SaveAnswer> {
  const search = Object.entries(query).map(([name, value]) => `${name}=${encodeURIComponent(value)}`);
  return withinLimit(async (signal) => {
    const response = await fetch(`${base}/savefile?${search.join('&')}`, {
      method: 'post',
      headers: { ...HEADERS, 'Content-Type': 'application/octet-stream' },
      body,
      signal,
    });
    // What the answer's body says of it has no fixed form.
    if (response.status >= 400)
      throw new Error(`write file error. ${response.status}: ${await response.text()}`);
    return response.json();
  });
}

/** Reads a file of the phone under the addresses that the app serves to the page. */
export const fetchLocalFile = <T>(path: string, read: (response: Response) => Promise<T>): Promise<T> =>
  withinLimit(async (signal) => read(await askForFile(path, signal)));

async function askForFile(path: string, signal: AbortSignal): Promise<Response> {
  // These would end the address, or be taken for a sign that is written so.
  const address = gLinkGlobal.gLinkFetchHost + path.replace(/[%?#]/g, encodeURIComponent);
  logger.log('fetchFile start', path, address);
  const response = await fetch(address, { headers: { ...HEADERS, mode: 'cros' }, signal }).catch((error) => {
    logger.error('fetchFile failed', error);
    throw error;
  });
  const { ok, status, statusText, type, redirected, url } = response;
  logger.log('fetchFile response', { ok, status, statusText, type, redirected, url });
  // An error page must not pass for the file: it could be run as a program. The app's own scheme has status 0.
  if (status >= 400) throw new Error(`read file error. path: ${path}`);
  return response;
}
