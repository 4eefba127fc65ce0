/*
 * Answers the page's HTTP requests: reading and writing files in the phone's folder, forwarding to
 * other hosts and showing the phone's screens. The origin check and the preflight answer come
 * first, then the path picks a handler. An error that a handler lets through becomes a 404 or 500
 * in `startFileServer`, while `saveFile` catches its write failures and reports them in its JSON.
 */
import { once } from 'node:events';
import { createReadStream, createWriteStream } from 'node:fs';
import { rename, stat } from 'node:fs/promises';
import { createServer, type IncomingMessage, type ServerResponse } from 'node:http';
import { extname } from 'node:path';
import { buffer } from 'node:stream/consumers';
import { pipeline } from 'node:stream/promises';
import { isLocalOrigin } from '../loopback';
import { type PhoneFiles, TEMP_FOLDER } from './files';
import { forwardRequest } from './native-proxy';
import { showScreen } from './screen';
import type { PhoneContext } from './service';

export const FILE_SERVER_PORT = 12332;

export interface FileServer {
  close(): Promise<void>;
}

/** The phone's local HTTP server: large contents and outside hosts, which a bridge message can't carry. */
export async function startFileServer(
  phone: PhoneContext,
  { address, port }: { address: string; port: number },
): Promise<FileServer> {
  const server = createServer((request, response) => {
    respond(phone, request, response).catch((error) => {
      console.warn(`[phone] ${request.method} ${request.url} failed: ${error.message}`);
      // Once the headers are out the status can't change, so the connection is cut and the client
      // notices the incomplete answer.
      if (response.headersSent) response.destroy();
      else response.writeHead(error.code === 'ENOENT' ? 404 : 500).end(error.message);
    });
  });
  server.listen(port, address);
  // Rejects on an `error` event, such as a port in use, so no caller gets a server that isn't
  // listening.
  await once(server, 'listening');
  return {
    async close() {
      // Open connections would otherwise keep the `close` callback waiting.
      server.closeAllConnections();
      await new Promise((resolve) => server.close(resolve));
    },
  };
}

async function respond(
  phone: PhoneContext,
  request: IncomingMessage,
  response: ServerResponse,
): Promise<void> {
  const { files } = phone;
  const { origin } = request.headers;
  if (!isLocalOrigin(origin)) {
    response.writeHead(403).end();
    return;
  }
  // Set before the branches, because `writeHead` merges it into later answers, the 404 and 500
  // included. Without it the browser hides them from the page.
  response.setHeader('Access-Control-Allow-Origin', origin ?? '*');
  // A preflight has to end here: routed on to `/savefile`, its empty body could replace a file.
  if (request.method === 'OPTIONS') {
    response.writeHead(204, {
      'Access-Control-Allow-Methods': 'GET, POST, PUT, DELETE',
      'Access-Control-Allow-Headers': request.headers['access-control-request-headers'] ?? '*',
      'Access-Control-Max-Age': '86400',
    });
    response.end();
    return;
  }
  const url = new URL(request.url ?? '/', 'http://phone');
  if (url.pathname === '/readFile') await readFile(files, url.searchParams, response);
  else if (url.pathname === '/savefile') await saveFile(files, url.searchParams, request, response);
  else if (url.pathname === '/native_proxy') await forwardRequest(url.searchParams, request, response);
  else if (!showScreen(phone, url, response)) response.writeHead(404).end();
}

/** The types that the page's browser needs. It recognises the others by their content. */
const CONTENT_TYPES: Record<string, string> = {
  '.css': 'text/css',
  '.js': 'text/javascript',
  '.json': 'application/json',
  '.svg': 'image/svg+xml',
  '.wasm': 'application/wasm',
};

async function readFile(files: PhoneFiles, query: URLSearchParams, response: ServerResponse): Promise<void> {
  const file = files.onDisk(query.get('filePath') ?? '');
  const info = await stat(file);
  // A folder gets the same 404 as a missing path. Without `filePath`, '' resolves to the folder
  // `/AppData/` and ends here too.
  if (!info.isFile()) throw Object.assign(new Error('no such file'), { code: 'ENOENT' });
  response.writeHead(200, {
    'Content-Type': CONTENT_TYPES[extname(file)] ?? 'application/octet-stream',
    'Content-Length': info.size,
    'Cache-Control': 'no-cache',
  });
  await pipeline(createReadStream(file), response);
}

async function saveFile(
  files: PhoneFiles,
  query: URLSearchParams,
  request: IncomingMessage,
  response: ServerResponse,
): Promise<void> {
  const type = query.get('type');
  const path = query.get('path') ?? '';
  const filePath = files.fullPath(type === 'temporary' ? `${TEMP_FOLDER}/${path}` : path);
  const isLog = type === 'writeLog';
  // Logs grow unless `reWrite` is 'true'; other files are replaced unless `isAppend` is 'true'.
  const append = isLog ? query.get('reWrite') !== 'true' : query.get('isAppend') === 'true';
  // The status is 200 even for a failed write, so the page has to look at `result`. `filePath` is
  // the phone's path, not the computer's.
  const reply = (result: boolean) =>
    response
      .writeHead(200, { 'Content-Type': 'application/json' })
      .end(JSON.stringify({ result, filePath: result ? filePath : '' }));
  try {
    // On a full phone, half of the file is written, and then the call fails.
    if (files.room <= 0) await files.write(filePath, await buffer(request), append ? 'a' : 'w');
    // Not reached on a full phone, as `files.write` throws after storing its half. `target` also
    // takes one from `room`.
    const file = await files.target(filePath);
    // Has to come before the stream opens the file, or the new text would go into the retired one.
    if (isLog) await retireFullLog(file, Number(query.get('maxSize')));
    await pipeline(request, createWriteStream(file, { flags: append ? 'a' : 'w' }));
    reply(true);
  } catch (error) {
    console.warn(`[phone] could not write ${filePath}:`, error);
    reply(false);
  }
}

/** Starts a new file when a day's log has reached its maximum size. The file before it is kept. */
async function retireFullLog(file: string, maxSize: number): Promise<void> {
  // A log that doesn't exist yet counts as empty.
  const size = await stat(file).then(
    (info) => info.size,
    () => 0,
  );
  // With a `maxSize` of 1000, a log of 999 bytes still grows and one of 1000 is renamed, replacing
  // an earlier `.old`. A missing `maxSize` becomes 0, which means no limit.
  if (maxSize && size >= maxSize) await rename(file, `${file}.old`);
}
