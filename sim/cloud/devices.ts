import { EventEmitter } from '@/common/events';
import { randomKey } from '@/common/ids';
import type { CloudUser } from './state';

/** A request to a machine, as the app sends it through the cloud. */
export interface DeviceRequestEnvelope {
  transactionId: number;
  method: string;
  deviceID: string;
  path: string;
  params: Record<string, unknown>;
  data: Record<string, unknown>;
}

/** What the cloud knows of a machine, and may ask it while it is online. */
export interface CloudDevice {
  id: string;
  /** Its row in the list of the owner's machines. */
  describe(): { sn: string; deviceCode: string; deviceName: string; attribute: Record<string, unknown> };
  request(envelope: DeviceRequestEnvelope): Promise<object>;
}

interface BoundDevice {
  device: CloudDevice;
  owner: CloudUser;
  isOnline: boolean;
}

export interface PermanentToken {
  deviceId: string;
  sn: string;
  permanentToken: string;
}

/** The machines of all accounts. Their owners get the machines' reports over MQTT. */
export class CloudDevices extends EventEmitter<{
  message: [owner: CloudUser, deviceId: string, message: object];
}> {
  private readonly bound = new Map<string, BoundDevice>();
  private readonly tokens = new Map<CloudUser, Map<string, PermanentToken>>();
  private readonly bindCodes = new Map<string, CloudUser>();

  /** A new machine sends this code to join the owner's account. */
  createBindCode(owner: CloudUser): string {
    const code = randomKey(12);
    this.bindCodes.set(code, owner);
    return code;
  }

  /** Each code can be used only once. */
  redeemBindCode(code: string): CloudUser | undefined {
    const owner = this.bindCodes.get(code);
    this.bindCodes.delete(code);
    return owner;
  }

  /** Binds a machine to an account, which takes it from its last owner. */
  bind(device: CloudDevice, owner: CloudUser): void {
    if (!this.find(owner, device.id)) this.unbind(device.id);
    this.bound.set(device.id, { device, owner, isOnline: false });
    const { sn, deviceCode, deviceName } = device.describe();
    this.tell(device.id, '/v1/cloud/device/bind', {
      isBind: 1,
      deviceId: device.id,
      deviceCode,
      sn,
      deviceName,
    });
  }

  unbind(id: string): void {
    this.tell(id, '/v1/cloud/device/bind', { isBind: 0, deviceId: id });
    this.bound.delete(id);
  }

  setOnline(id: string, isOnline: boolean): void {
    const found = this.bound.get(id);
    if (!found || found.isOnline === isOnline) return;
    found.isOnline = isOnline;
    this.tell(id, '/v1/cloud/device/online', { isOnline });
  }

  /** Passes on what a machine says, while it is online. */
  forward(id: string, message: object): void {
    const found = this.bound.get(id);
    if (found?.isOnline) this.emit('message', found.owner, id, message);
  }

  listOf(owner: CloudUser): object[] {
    return [...this.bound.values()]
      .filter((entry) => entry.owner === owner)
      .map(({ device, isOnline }) => ({ id: device.id, isOnline, ...device.describe() }));
  }

  /** Whether the machine belongs to any account. */
  has(id: string): boolean {
    return this.bound.has(id);
  }

  find(owner: CloudUser, id: string): BoundDevice | undefined {
    const found = this.bound.get(id);
    return found?.owner === owner ? found : undefined;
  }

  keepToken(owner: CloudUser, token: PermanentToken): void {
    if (!this.tokens.has(owner)) this.tokens.set(owner, new Map());
    this.tokens.get(owner)!.set(token.deviceId, token);
  }

  tokensOf(owner: CloudUser): PermanentToken[] {
    return [...(this.tokens.get(owner)?.values() ?? [])];
  }

  private tell(id: string, url: string, data: object): void {
    const found = this.bound.get(id);
    if (found) this.emit('message', found.owner, id, { type: 'request', url, data });
  }
}
