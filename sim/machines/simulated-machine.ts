import { createServer } from 'node:http';
import { createServer as createSecureServer } from 'node:https';
import type { Certificate } from './certificate';
import { Machine, type MachineOptions } from './machine';
import { serveNewProtocol } from './new-protocol';
import { serveAccessoryFirmware, serveOldProtocol } from './old-protocol';
import { Road } from './road';
import type { SimulatedModel } from './simulated-model';

export interface SimulatedMachineOptions extends MachineOptions {
  usbAddress: string;
  certificate: Certificate;
}

/** A machine with its connections. */
export class SimulatedMachine extends Machine {
  private readonly lan: Road;
  private readonly usb: Road;
  /** Resolves when all cables are as the switches say. */
  ready: Promise<void> = Promise.resolve();

  constructor(model: SimulatedModel, { certificate, ...options }: SimulatedMachineOptions) {
    super(model, options);
    this.lan = new Road(this.address);
    this.usb = new Road(options.usbAddress);
    if (model.protocol === 'old') {
      serveOldProtocol(this, this.lan);
    } else if (model.protocol === 'new') {
      // A browser asks its user once whether to trust the machine's certificate: on this page.
      const server = createSecureServer(certificate, (_, response) =>
        response.end(`This browser trusts ${model.name} now.`),
      );
      serveNewProtocol(this, this.lan, server);
      serveNewProtocol(this, this.usb, createServer(), { isCable: true });
      if (model.takesAccessoryFirmwareByHttp) {
        for (const road of [this.lan, this.usb]) serveAccessoryFirmware(this, road);
      }
    }
  }

  /** The number of open sockets of apps, over all connections. */
  get connections(): number {
    return this.lan.connections + this.usb.connections;
  }

  async start(): Promise<void> {
    await this.files.create(this.ways.files);
    await this.connectRoads();
    this.on('switched', (name) => {
      if (name === 'power' || name === 'lan' || name === 'usb')
        this.ready = this.ready.then(() => this.connectRoads());
    });
  }

  /** To be called while it is out of the LAN: a router that restarts gives out new addresses. */
  moveTo(address: string): void {
    this.address = address;
    this.lan.moveTo(address);
  }

  stop(): void {
    this.job.stop();
    this.setSwitches({ cloud: false });
    this.lan.shutDown();
    this.usb.shutDown();
  }

  private async connectRoads(): Promise<void> {
    if (!this.switches.power) this.lan.shutDown();
    else if (this.isOn('lan')) await this.lan.plugIn();
    else this.lan.pullOut();
    if (this.isOn('usb')) await this.usb.plugIn();
    else this.usb.shutDown();
  }
}
