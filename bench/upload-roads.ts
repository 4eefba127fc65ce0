import { once } from 'node:events';
import { mkdtemp, rm } from 'node:fs/promises';
import type { AddressInfo } from 'node:net';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import type { Page } from 'playwright';
import { WebSocketServer } from 'ws';
import { signKey } from '@/sim/cloud/sign-key';
import { makeCertificate } from '@/sim/machines/certificate';
import { shortenedTimes } from '@/sim/machines/job';
import { simulatedModels } from '@/sim/machines/models';
import { SimulatedMachine } from '@/sim/machines/simulated-machine';
import { openBlankPage } from './in-browser';
import type { Contest } from './measure';
import type { UploadRoads } from './upload-page';

const ADDRESS = '127.0.78.3';
const CABLE_ADDRESS = '127.0.78.4';
/** The machine asks for a file in pieces of the same size. */
const WINDOW_SIZE = 1024 * 1024;

declare global {
  /** The contest that the page holds ready. */
  var contest: Contest;
}

async function startMachine(dataFolder: string): Promise<SimulatedMachine> {
  const machine = new SimulatedMachine(simulatedModels[0]!, {
    address: ADDRESS,
    usbAddress: CABLE_ADDRESS,
    dataFolder,
    certificate: makeCertificate([ADDRESS]),
    times: shortenedTimes,
  });
  machine.setSwitches({ usb: true });
  await machine.start();
  return machine;
}

/** Asks for a file window by window, as the machine does, but keeps nothing of it. */
async function startBareServer(fileSize: number): Promise<WebSocketServer> {
  const server = new WebSocketServer({ host: ADDRESS, port: 0 });
  server.on('connection', (socket) => {
    let received = 0;
    socket.on('message', (data: Buffer, isBinary) => {
      received = isBinary ? received + data.length : 0;
      if (received % WINDOW_SIZE === 0 || received === fileSize) socket.send(String(received));
    });
  });
  await once(server, 'listening');
  return server;
}

/** A page with a file of this size and the two roads that it may take, as `contest`. */
export async function openUploadPage(fileSize: number): Promise<{ page: Page; close(): Promise<void> }> {
  const dataFolder = await mkdtemp(join(tmpdir(), 'machine-'));
  const machine = await startMachine(dataFolder);
  const server = await startBareServer(fileSize);
  const browser = await openBlankPage();
  const roads: UploadRoads = {
    machineAddress: CABLE_ADDRESS,
    userKey: signKey('user'),
    bareUrl: `ws://${ADDRESS}:${(server.address() as AddressInfo).port}`,
    fileSize,
    windowSize: WINDOW_SIZE,
  };
  await browser.page.evaluate(
    async ([module, given]) => {
      globalThis.contest = await (await import(module)).prepareUploads(given);
    },
    ['/bench/upload-page.ts', roads] as const,
  );
  return {
    page: browser.page,
    async close() {
      await browser.close();
      server.close();
      machine.stop();
      await rm(dataFolder, { recursive: true, force: true });
    },
  };
}
