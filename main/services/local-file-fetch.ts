import { getLocalServerPort, readFileUrl } from '../bridge/local-server';

const FILE_SCHEME = 'vyxfetch://vyxfile';
const FILE_PREFIXES = [`${FILE_SCHEME}/localhost/`, `${FILE_SCHEME}localhost/`, FILE_SCHEME];

const HEADERS = {
  'Access-Control-Allow-Origin': '*',
  'Content-Type': 'application/octet-stream',
  Expires: '0',
  'Cache-Control': 'no-cache',
  Pragma: 'no-cache',
};

/**
 * For pages outside of the app, where nothing serves the app's file addresses and "localhost" is not the phone. Redirects
 * both to the phone's local server.
 */
export function patchFetchToPhone(phoneHost: string): void {
  const original = globalThis.fetch;
  globalThis.fetch = async (input, init) => {
    if (input instanceof Request) return original(input, init);
    const address = String(input);
    const prefix = FILE_PREFIXES.find((start) => address.startsWith(start));
    if (prefix) {
      // Like the app, this ignores everything after a "?" or "#".
      const [path = ''] = address.slice(prefix.length).split(/[?#]/);
      return original(readFileUrl(decodeURIComponent(path), phoneHost), {
        method: 'POST',
        headers: HEADERS,
      });
    }
    const port = getLocalServerPort();
    return original(address.replace(`localhost:${port}`, `${phoneHost}:${port}`), init);
  };
}
