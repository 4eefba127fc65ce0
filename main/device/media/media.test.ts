/*
 * Tests MediaWSManager over a real local WebSocket connection, and nalUnitTypes on plain bytes.
 * Each test gets its own server and a connected manager; the server's end of the connection plays
 * the camera. Frames sent through show end up in the mocked publish, whose promises by default
 * stay pending until a test resolves them through taken.
 */
import { once } from 'node:events';
import type { AddressInfo } from 'node:net';
import { afterEach, beforeEach, expect, onTestFinished, test, vi } from 'vitest';
import { type WebSocket, WebSocketServer } from 'ws';
import { openNodeSocket } from '../channel/fake-machine';
import { buildFrame, FrameType } from '../wire/frame';
import { MediaWSManager } from './media-ws-manager';
import { nalUnitTypes } from './nal-units';
import type { VideoFrame } from './video-frame-event';

const HOST = '127.0.0.1';
/**
 * Six bytes with the type at index 4, where show reads it. Of a frame with several units, show
 * thus reports the first type.
 */
const unit = (type: number) => [0, 0, 0, 1, type, 42];
const frame = (...types: number[]) => buildFrame(Uint8Array.from(types.flatMap(unit)), FrameType.STREAM);
const [P, IDR, SPS] = [1, 5, 7];

let server: WebSocketServer;
let camera: WebSocket;
let manager: MediaWSManager;
let taken: (() => void)[];
const publish = vi.fn((_frame: VideoFrame): unknown => new Promise<void>((resolve) => taken.push(resolve)));

beforeEach(async () => {
  taken = [];
  publish.mockClear();
  server = new WebSocketServer({ host: HOST, port: 0 });
  await once(server, 'listening');
  const { port } = server.address() as AddressInfo;
  const options = { createSocket: openNodeSocket, publish };
  manager = new MediaWSManager({ ip: HOST }, `ws://${HOST}:${port}`, 'near', options);
  // Waiting begins before connecting, since the event may come while createConnection is still
  // pending.
  const connected = once(server, 'connection');
  await manager.createConnection();
  [camera] = await connected;
});
afterEach(() => {
  manager.disconnect();
  server.close();
});

async function show(...frames: Uint8Array[]): Promise<number[]> {
  const before = publish.mock.calls.length;
  for (const sent of frames) camera.send(sent);
  // When the pong has arrived, everything before it has been handled.
  await new Promise((resolve) => {
    camera.once('pong', resolve);
    camera.ping();
  });
  return publish.mock.calls.slice(before).map(([{ dataB64 }]) => atob(dataB64).charCodeAt(4));
}

test('a slow native side loses frames up to the next key frame, but no parameters', async () => {
  expect(await show(...Array<Uint8Array>(12).fill(frame(P)))).toHaveLength(12);
  // Twelve frames are still untaken, so even the key frame is dropped, while the parameters pass
  // as the thirteenth.
  expect(await show(frame(P), frame(SPS), frame(IDR))).toEqual([SPS]);
  // Nine of thirteen are taken, which leaves four. The next P is still dropped, and the IDR ends
  // the gap.
  for (const take of taken.splice(0, 9)) take();
  expect(await show(frame(P), frame(SPS, IDR), frame(P))).toEqual([SPS, P]);
});

test('frames carry their camera and number; pongs are none, and a broken message only costs its frames', async () => {
  publish.mockReturnValue(undefined);
  const pong = buildFrame(Uint8Array.of(0x82), FrameType.STREAM);
  const broken = frame(P);
  // One flipped bit spoils the message. It must not use up a number either, so the IDR gets seq 1.
  broken[9]! ^= 1;
  await show(pong, broken, frame(IDR), buildFrame(Uint8Array.of(0x82, 1), FrameType.STREAM));
  expect(publish.mock.calls.map(([sent]) => sent)).toMatchObject([
    { camera: 'near', seq: 1, byteLength: 6, dataB64: btoa(String.fromCharCode(...unit(IDR))) },
    { camera: 'near', seq: 2, byteLength: 2 },
  ]);
});

test('a picture that stands still counts as lost, but not a camera that has yet to send one', async () => {
  // Only these two are faked, so that the socket's own traffic goes on.
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] });
  onTestFinished(() => void vi.useRealTimers());
  await vi.advanceTimersByTimeAsync(60_000);
  for (let frames = 3; frames > 0; frames--) {
    await show(frame(P));
    await vi.advanceTimersByTimeAsync(6000);
  }
  expect(manager.isConnected).toBe(true);
  const lost = vi.fn();
  manager.on('disconnect', lost);
  // Gaps of 6 seconds were accepted, but now 12 have passed since the last frame.
  await vi.advanceTimersByTimeAsync(6000);
  expect([manager.isConnected, lost.mock.calls.length]).toEqual([false, 1]);
});

// 0x67 & 0x1f is 7. The second row ends before a header byte, and in the third the unit begins at
// byte 160, just past the scan limit.
test.each([
  [
    [0, 0, 0, 1, 0x67, 1, 0, 0, 0, 1, 0x68, 1, 0, 0, 1, 0x65],
    [7, 8, 5],
  ],
  [[0, 0, 0, 1], []],
  [[...Array(160).fill(1), 0, 0, 1, 0x65], []],
])('unit types of %o', (bytes, types) => {
  expect(nalUnitTypes(Uint8Array.from(bytes))).toEqual(types);
});
