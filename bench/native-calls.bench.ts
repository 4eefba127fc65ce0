/*
 * Compares calls that go through the hub and the relay to a simulated phone with bare echoes over
 * a WebSocket. Both sides do 10,000 round trips, 100 at a time, on connections that are opened
 * once in `prepare`. The baseline sends a ready-made text shaped like a call, so it spends nothing
 * on building or reading messages.
 */
import { once } from 'node:events';
import { mkdtemp, rm } from 'node:fs/promises';
import type { AddressInfo } from 'node:net';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { WebSocket, WebSocketServer } from 'ws';
import { DMService, MiddleCenter } from '@/main/bridge/hub';
import { initBridge } from '@/main/bridge/relay';
import { startPhone } from '@/sim/phone';
import type { Bench } from './measure';

const CALLS = 10_000;
/** How many calls a busy page has running at the same time. */
const AT_ONCE = 100;
const ADDRESS = '127.0.78.1';

async function repeat(call: () => Promise<unknown>): Promise<void> {
  // Each batch waits for its slowest call before the next one starts, so never more than 100 are
  // open.
  for (let done = 0; done < CALLS; done += AT_ONCE) await Promise.all(Array.from({ length: AT_ONCE }, call));
}

export const bench: Bench = {
  title: '10,000 native calls over the relay against bare WebSocket echoes of the same size',
  limit: 1.7,
  async prepare() {
    const dataFolder = await mkdtemp(join(tmpdir(), 'phone-'));
    const phone = await startPhone({ address: ADDRESS, dataFolder });
    const hub = new MiddleCenter();
    // Calls need the bridge, so this waits until `initBridge` reports back through its callback.
    await new Promise<void>((resolve) =>
      initBridge(ADDRESS, resolve, () => {}, {
        client: 'bench',
        hub,
        // The class from `ws` differs from the browser's in its type, hence the cast.
        openSocket: (url) => new WebSocket(url) as unknown as globalThis.WebSocket,
      }),
    );
    const storage = new DMService('xsecureStorage', hub);
    const call = () => storage.request('getItem', ['token'], 5000);

    const request = JSON.stringify({
      id: CALLS,
      service: 'xsecureStorage',
      method: 'getItem',
      params: ['token'],
      url: `ws://${ADDRESS}:9527`,
      client: 'bench',
    });
    const echo = new WebSocketServer({ host: ADDRESS, port: 0 });
    echo.on('connection', (socket) => socket.on('message', (data) => socket.send(data)));
    // The free port that 0 asks for is only known once the server listens.
    await once(echo, 'listening');
    const bare = new WebSocket(`ws://${ADDRESS}:${(echo.address() as AddressInfo).port}`);
    await once(bare, 'open');
    // Echoes carry nothing to tell them apart. One socket keeps the order of its messages, so the
    // oldest waiting promise belongs to the next echo.
    const waiting: (() => void)[] = [];
    bare.on('message', () => waiting.shift()?.());

    return {
      baseline: () =>
        repeat(
          () =>
            new Promise<void>((resolve) => {
              // Queued before sending, so that the order of the queue is that of the messages.
              waiting.push(resolve);
              bare.send(request);
            }),
        ),
      subject: () => repeat(call),
      // The phone is closed before its data folder is removed, as it may still use the files until
      // then.
      async end() {
        bare.terminate();
        echo.close();
        await phone.close();
        await rm(dataFolder, { recursive: true, force: true });
      },
    };
  },
};
