import { createAbortHandle } from '@/common/abort-handle';
import { isOtherMachine } from '@/common/ids';
import type { AsyncQueue } from '@/common/queue';
import { sleep } from '@/common/timing';
import { createLogger } from '@/main/bridge/logger';
import { modelOfFirmware } from '../channel/firmware-models';
import { ANDROID_USB_ADDRESSES, IOS_USB_ADDRESSES } from '../list/usb-addresses';
import { DiscoveryQueue } from './discovery-queue';
import { listNeighbours } from './subnet';

const UDP_REQUESTS = 6;
const UDP_PAUSE = 1000;
const MULTICAST_WAIT = 3000;
const CALLS_TO_ONE = 3;
const ANSWER_WAIT = 400;

/** The machine on the USB port also answers, but has its own place in the list. */
const EXCLUDED_ADDRESSES = [...ANDROID_USB_ADDRESSES, ...IOS_USB_ADDRESSES];

const logger = createLogger('[LanSweep]');

export interface DeviceReport {
  ip: string;
  name?: string;
  /** The version of the firmware. */
  version?: string;
  sn?: string;
}

/** A machine on the LAN. */
export interface FoundDevice extends DeviceReport {
  /** The model code; empty if the firmware's model is not known. */
  product: string;
}

/** The machines' answers. The names of the fields depend on how the machine was asked. */
interface Answer extends DeviceReport {
  deviceName?: string;
  snCode?: string;
  deviceSn?: string;
}

const serialNumberOf = ({ sn, snCode, deviceSn }: Answer) => sn || snCode || deviceSn;

export interface SweepServices {
  discovery: {
    on(name: 'receiver', listener: (answer: unknown) => void): unknown;
    off(name: 'receiver', listener: (answer: unknown) => void): void;
    list(): Promise<void>;
    listMulticast(): Promise<unknown>;
    ip(): Promise<string | string[]>;
    dispose(): unknown;
  };
  /** Asks one address whether a machine answers there. */
  probe(address: string, signal: AbortSignal): Promise<DeviceReport | undefined>;
}

export interface SweepOptions {
  onDiscover?(device: FoundDevice): void;
}

interface Search {
  queue: AsyncQueue;
  signal: AbortSignal;
  /** All addresses that have answered. */
  seen: Set<string>;
  report(device: DeviceReport): void;
  /** Called with the address of a machine that has answered without telling its model. */
  onBareAnswer?(address: string): void;
}

/** Finds all machines on the phone's network, also those that the cloud doesn't know. Neither search ever fails. */
export class LanSweep {
  private readonly discoveryQueue: DiscoveryQueue;
  /** How many single questions wait for answers besides a search. */
  private questions = 0;

  constructor(private readonly services: SweepServices) {
    this.discoveryQueue = new DiscoveryQueue(services.discovery);
  }

  stop(): void {
    this.discoveryQueue.dispose();
  }

  /** Calls all machines at once, and also asks every other host of the network. */
  sweepSubnet(options: SweepOptions = {}): Promise<FoundDevice[]> {
    return this.search(options, async (search) => {
      const { queue, signal, seen } = search;
      const probe = (address: string) => void queue.pushAsync(() => this.probe(address, search));
      search.onBareAnswer = probe;
      void queue.pushAsync(() => this.callOut(signal));
      const ownAddresses = [await this.services.discovery.ip()].flat().filter(Boolean);
      if (!signal.aborted) listNeighbours(ownAddresses, seen).forEach(probe);
    });
  }

  /** Only calls the machines, and collects the answers of the next seconds. */
  discoverMulticast(options: SweepOptions = {}): Promise<FoundDevice[]> {
    const { discovery } = this.services;
    return this.search(options, async ({ queue }) => {
      await discovery.list();
      await discovery.listMulticast();
      void queue.pushAsync(() => sleep(MULTICAST_WAIT));
    });
  }

  /** The serial number of the machine at the address, if it answers. */
  readSerialNumber(address: string): Promise<string | undefined> {
    // Waits for the answer with the serial number: the same machine may also send one with its address only.
    return this.ask(async ({ ip, sn }) => (ip === address ? sn : undefined));
  }

  /** The new address of a machine that is no longer at its last one. */
  findAddress(serialNumber: string, last: string): Promise<string | undefined> {
    const { signal } = createAbortHandle();
    return this.ask(async ({ ip, sn }) => {
      if (!ip || ip === last || EXCLUDED_ADDRESSES.includes(ip)) return undefined;
      const found = sn || (await this.services.probe(ip, signal))?.sn;
      return found && !isOtherMachine(serialNumber, found) ? ip : undefined;
    });
  }

  /** Calls all machines until one of the answers contains the wanted value. */
  private async ask(
    read: (device: DeviceReport) => Promise<string | undefined>,
  ): Promise<string | undefined> {
    const { discovery } = this.services;
    let found: string | undefined;
    const receive = async (answer: unknown) => {
      const told = answer as Answer;
      const sn = serialNumberOf(told);
      const value = await read({ ip: told.ip, sn: sn && String(sn) });
      found ??= value;
    };
    this.questions++;
    discovery.on('receiver', receive);
    for (let sent = 0; sent < CALLS_TO_ONE && !found; sent++) {
      await discovery.list().catch((error) => logger.warn('UDP discovery failed', error));
      await sleep(ANSWER_WAIT);
    }
    discovery.off('receiver', receive);
    this.questions--;
    if (!this.questions && !this.discoveryQueue.isRunning) discovery.dispose();
    return found;
  }

  private async search(
    { onDiscover }: SweepOptions,
    begin: (search: Search) => Promise<void>,
  ): Promise<FoundDevice[]> {
    const { discovery } = this.services;
    const { queue, signal } = this.discoveryQueue.start();
    const found = new Map<string, FoundDevice>();
    const search: Search = {
      queue,
      signal,
      seen: new Set(),
      report(device) {
        if (signal.aborted || found.has(device.ip)) return;
        const discovered = { ...device, product: modelOfFirmware(device.version) };
        found.set(device.ip, discovered);
        onDiscover?.(discovered);
      },
    };
    const receive = (answer: unknown) => {
      const told = answer as Answer;
      const { ip, version, name, deviceName } = told;
      if (!ip || EXCLUDED_ADDRESSES.includes(ip)) return;
      const isFirst = !search.seen.has(ip);
      search.seen.add(ip);
      if (version) search.report({ ip, version, name: name || deviceName, sn: serialNumberOf(told) });
      else if (isFirst) search.onBareAnswer?.(ip);
    };
    discovery.on('receiver', receive);
    try {
      await begin(search);
      await queue.drain();
      return [...found.values()];
    } catch (error) {
      logger.error('the LAN could not be searched', error);
      return [];
    } finally {
      discovery.off('receiver', receive);
      // If this search was stopped, another one may already use the queue.
      if (!signal.aborted) this.discoveryQueue.dispose();
    }
  }

  private async probe(address: string, { signal, report }: Search): Promise<void> {
    const device = await this.services.probe(address, signal);
    if (device) report(device);
  }

  /** Single packets get lost, so machines are called several times. */
  private async callOut(signal: AbortSignal): Promise<void> {
    for (let sent = 0; sent < UDP_REQUESTS && !signal.aborted; sent++) {
      await this.services.discovery.list().catch((error) => logger.warn('UDP discovery failed', error));
      await sleep(UDP_PAUSE);
    }
  }
}
