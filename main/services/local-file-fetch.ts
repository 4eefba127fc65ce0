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
 * Outside of the app nothing serves the app's own file addresses, and "localhost" is not the phone: sends
 * both to the phone's local server.
 */
export function patchFetchToPhone(phoneHost: string): void {
  const original = globalThis.fetch;
  globalThis.fetch = async (input, init) => {
    if (input instanceof Request) return original(input, init);
    const address = String(input);
    const prefix = FILE_PREFIXES.find((start) => address.startsWith(start));
    if (prefix) {
      // As the app does: what follows a "?" or "#" is no part of the path.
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
