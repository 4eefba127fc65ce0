import { once } from 'node:events';
import { fileURLToPath } from 'node:url';
import { WebSocket } from 'ws';
import { uuid } from '@/common/ids';
import { RELAY_PORT } from './relay';

/** What the page's call surface answers to every call. */
export interface PageAnswer {
  code: string;
  msg?: string;
  data?: unknown;
}

/** Waits for the answer, as messages that the phone sends to every page may come first. */
const answerOf = (socket: WebSocket) =>
  new Promise<string>((resolve, reject) => {
    socket.on('message', (message) => {
      const { response, fatal } = JSON.parse(String(message));
      if (fatal !== undefined) reject(new Error(fatal));
      else if (response !== undefined) resolve(response);
    });
  });

/** Calls the call surface of the page that is open on a phone, as the native screens do. */
export async function callPage(
  url: string,
  payload: unknown = {},
  { address = '127.0.0.1', port = RELAY_PORT } = {},
): Promise<PageAnswer> {
  const socket = new WebSocket(`ws://${address}:${port}`);
  try {
    await once(socket, 'open');
    socket.send(JSON.stringify({ type: 'rpc', requestId: uuid(), url, payload }));
    const response = await Promise.race([
      answerOf(socket),
      once(socket, 'close').then(() => {
        throw new Error('the phone went away during the call');
      }),
    ]);
    return JSON.parse(response);
  } finally {
    socket.close();
  }
}

if (process.argv[1] === fileURLToPath(import.meta.url)) {
  const [url, payload = '{}', address] = process.argv.slice(2);
  if (!url) {
    console.error('Usage: npx tsx sim/phone/call.ts <url> [<json>] [<phone address>]');
    process.exit(1);
  }
  callPage(url, JSON.parse(payload), { address }).then(
    (answer) => console.log(JSON.stringify(answer, null, 2)),
    (error) => {
      console.error(error.message);
      process.exitCode = 1;
    },
  );
}
