/*
 * Builds a device layer for tests, in which the real managers and device connectors run against
 * machines, a cloud and extensions that a test steers. `createWorld` turns a map from address to
 * machine into device rows, wires the managers to each other and to the fakes, and connects the
 * account before it returns. Machines decide who is let in and which channels are dead, while
 * extensions write what happens to them into one shared log. Tests steer a run by changing a
 * machine's fields, `list` or the nested `world` object, which are read when a call needs them.
 */
import { vi } from 'vitest';
import { EventEmitter } from '@/common/events';
import { buildInstanceId } from '@/common/instance-id';
import type { DeviceInfo } from '@/ext-framework/contract/device-info';
import type { DeviceLink, Ext, ExtConnector, ExtConstructor } from '@/ext-framework/contract/ext';
import type { ExtConfig } from '@/ext-framework/contract/ext-config';
import type { ExtEventArgs } from '@/ext-framework/contract/ext-events';
import { createFakeStorage } from '@/ext-framework/contract/fake-storage';
import { Orders } from '@/ext-framework/contract/orders';
import { AuthBlockedError } from '../auth/auth-state';
import type { LanConnectorOptions } from '../channel/lan-connector';
import type { ProtocolConnector } from '../channel/protocol-connector';
import { createCloudConnector } from '../cloud/cloud-connector';
import { createFakeAccount } from '../cloud/fake-broker';
import { DeviceConnector } from '../connector/device-connector';
import { createFakeLan } from '../connector/fake-lan';
import { ExtensionManager } from '../extensions/ext-manager';
import { subscribeHost } from '../extensions/host-events';
import type { DeviceItem } from '../list/device-item';
import { ANDROID_USB_ADDRESSES } from '../list/usb-addresses';
import { ConnectionManager } from './connection-manager';
import { DeviceManager } from './device-manager';

/** A machine on the LAN, controlled by a test. */
export class FakeMachine {
  isPluggedIn = true;
  /** Whether its button must be pressed before it lets an app in. */
  needsButton = false;
  /** Refuses every app. */
  isBusy = false;
  /** The cloud id of the device whose key alone it accepts. */
  owner: string | undefined;
  /** Which protocol it speaks on the LAN. Through the cloud it is always the new one. */
  isNewProtocol = true;
  /** How long it takes to let an app in. */
  delay = 0;
  /**
   * The latest channel made; `unplug` reports the loss to this one alone.
   */
  connector: ProtocolConnector | undefined;
  /**
   * Counts the connectors made, including those that are refused later.
   */
  connects = 0;
  /**
   * Each connector remembers this count from its creation and is dead once the count has moved on.
   */
  private losses = 0;

  constructor(
    readonly extId: string,
    readonly sn: string,
  ) {}

  /**
   * The state changes before the close is reported, so a handler that looks for the machine at
   * once already finds it gone.
   */
  unplug(): void {
    this.isPluggedIn = false;
    this.losses++;
    this.connector?.handleClose({ code: 1006, reason: 'lost' });
  }

  createConnector(
    address: string,
    { interactiveAuth, device }: Pick<LanConnectorOptions, 'interactiveAuth' | 'device'> = {},
  ): ProtocolConnector {
    // Example: a channel made at count 0 stays dead after one `unplug`, even when `isPluggedIn` is
    // set back to true, while a new channel made at count 1 works.
    const { losses } = this;
    const connector = createFakeLan(address, {
      // A channel that was lost stays dead when the machine is back.
      isPluggedIn: () => this.isPluggedIn && losses === this.losses,
      admit: async () => {
        // The refusals below are checked after this wait, so a test can still change them while
        // the app is waiting.
        if (this.delay) await new Promise((resolve) => setTimeout(resolve, this.delay));
        if (this.isBusy) throw new AuthBlockedError(address, 503);
        const isKnown = !this.owner || this.owner === device?.deviceId;
        // `interactiveAuth` stands for a user who can press the button. It doesn't help with a
        // machine that belongs to another device id.
        if (!isKnown || (this.needsButton && !interactiveAuth)) throw new AuthBlockedError(address, 406);
      },
      getInfo: () => ({ extId: this.extId, snCode: this.sn, ip: address }),
      isNewProtocol: this.isNewProtocol,
    });
    this.connector = connector;
    this.connects++;
    return connector;
  }
}

/** An extension that does what all extensions do when their device comes or goes, and logs it. */
class FakeExt extends EventEmitter<ExtEventArgs> {
  readonly orders = new Orders();
  readonly deviceErrorManager = { forget: vi.fn() };
  connected = false;
  hasJob = false;
  useNewProtocol = false;
  connector?: ExtConnector;
  device?: DeviceLink;
  private readonly info: DeviceInfo = {};

  constructor(
    readonly id: string,
    private readonly world: {
      log: string[];
      readDevice(): Promise<void>;
      readMore(): Promise<void>;
      /** Settles when everything is stopped that must not go on at a machine that the user leaves. */
      unattended?: Promise<unknown>;
    },
  ) {
    super();
  }

  get instanceId(): string {
    return buildInstanceId(this.id, this.info.snCode);
  }
  /**
   * Turns false as soon as the connection ends, even if `hasJob` stays true, so work must be noted
   * before `onDisconnect`.
   */
  get isInProcessing(): boolean {
    return this.connected && this.hasJob;
  }
  get deviceInfo(): DeviceInfo {
    return this.info;
  }
  /**
   * Merges instead of replacing: a change of `connectIdentity` alone keeps the serial number, and
   * with it the instance id. Listeners get a copy.
   */
  set deviceInfo(info: DeviceInfo) {
    Object.assign(this.info, info);
    this.emit('UPDATE_DEVICE_INFO', { ...this.info, instanceId: this.instanceId });
  }

  setUiAppContext(): void {}
  getProtocolConfig(): [] {
    return [];
  }
  async init(link: DeviceLink): Promise<void> {
    this.note(this.useNewProtocol ? 'init' : 'init by the old protocol');
    // Set before the read, as the session takes an extension without a link for a lost one.
    this.device = link;
    // Some machines have the field in their record, but don't name their id in the account there.
    this.deviceInfo = { deviceId: '' };
    try {
      await this.world.readDevice();
    } catch (error) {
      // Without a link, the next late start runs `init` again. An extension that was already
      // connected keeps its link.
      if (!this.connected) this.device = undefined;
      throw error;
    }
  }
  async initDeviceInfo(): Promise<void> {
    this.note('read anew');
    await this.world.readMore();
  }
  async onConnected(): Promise<void> {
    // A repeated call logs nothing new but still reads more.
    if (!this.connected) {
      this.connected = true;
      this.note('connected');
      const { isLocalConnected: localConnected, isCloudConnected: cloudConnected } = this.connector!;
      // Written past the setter, so no update is announced. The session compares these flags with
      // the connector after the start, to find channels that changed during `readMore`.
      Object.assign(this.info, { localConnected, cloudConnected });
    }
    await this.world.readMore();
  }
  onDisconnect(): void {
    this.connected = false;
    this.device = undefined;
    // The serial number survives the merge, so the entry below still names the machine.
    this.deviceInfo = { connected: false };
    this.note('gone');
  }
  onConnectStatusChange(local: boolean, cloud: boolean): void {
    // A channel alone is not enough: with `local` true but no link from `init`, the extension
    // stays unconnected.
    this.connected = (local || cloud) && this.device !== undefined;
    Object.assign(this.info, { localConnected: local, cloudConnected: cloud });
  }
  onActive(): void {
    this.note('active');
  }
  onInactivate(): void {
    this.note('inactive');
  }
  endFrameAndRuns(): Promise<unknown> | undefined {
    return this.world.unattended;
  }
  private note(event: string): void {
    // The id stands in until a serial number is known, so entries read like "QB7 init" or "SN1
    // init".
    this.world.log.push(`${this.info.snCode ?? this.id} ${event}`);
  }
}

const registry: ExtConfig[] = [
  { name: '', extId: 'LR330', versionId: '', workspaceId: '', tagName: '' },
  { name: '', extId: 'LR310', versionId: '', workspaceId: '', tagName: 'Sablo', alias: ['Sablo', 'QB7'] },
];
/** The extension of this model goes by another id than its registry entry. */
const EXTENSION_IDS: Record<string, string> = { LR310: 'QB7' };

/** The device layer between machines, a cloud and extensions that a test controls. Needs fake timers. */
export async function createWorld(machines: Record<string, FakeMachine>) {
  const world = {
    log: [] as string[],
    readDevice: async () => {},
    readMore: async () => {},
    unattended: undefined as Promise<unknown> | undefined,
    // Finds a plugged-in machine by serial number at an address other than the last one and the
    // USB ones, or gives undefined.
    findAddress: async (serialNumber: string, last: string) =>
      Object.keys(machines).find(
        (ip) =>
          ![last, ...ANDROID_USB_ADDRESSES].includes(ip) &&
          machines[ip]!.sn === serialNumber &&
          machines[ip]!.isPluggedIn,
      ),
  };
  // Ids follow the order of the map, starting at "1".
  const rows = Object.entries(machines).map(
    ([ip, { extId, sn }], index) =>
      ({ id: `${index + 1}`, ip, sn, deviceCode: extId, isOnline: false, isBind: true }) as DeviceItem,
  );
  const list = {
    allDevices: rows as readonly DeviceItem[],
    aoaIp: '',
    aoaPort: 28900,
    usbIp: '',
    usbDeviceInfo: undefined as DeviceInfo | undefined,
    checkUSBDevice: async () => list.usbIp !== '',
    // Puts the full rows back, so a list that a test has shortened is whole again after a refresh.
    listBoundDevices: async () => {
      list.allDevices = rows;
    },
  };
  // The account comes before the managers that it asks. The arrow functions look them up only when
  // called; reading `connections` or `manager` right here would throw.
  const { account, cloud } = createFakeAccount({
    getMqttConnection: (id) => connections.getMqttConnection(id),
    getAllMqttConnections: () => connections.getAllMqttConnections(),
    isAtOwnJob: (id) => manager.isAtOwnJob(id),
    findStrays: () => manager.findStrays(),
    forgetDevice: (id) => manager.forgetDevice(id),
  });
  const connections = new ConnectionManager({
    createDeviceConnector: (deviceItem, channels, intent) =>
      new DeviceConnector(
        { deviceItem },
        {
          channels,
          account,
          intent,
          isReachable: async (address) => machines[address]?.isPluggedIn === true,
          isMqttOnlyDebug: () => false,
        },
      ),
    createMqttConnector: (device) => createCloudConnector(device, account, { send: vi.fn() }),
    // Unlike `isReachable`, this throws for an address without a machine.
    createProtocolConnector: (address, options) => machines[address]!.createConnector(address, options),
    detectNewProtocol: async () => true,
    oldDeviceHttp: { getInfo: async () => undefined, getDeviceLogs: async () => undefined },
    // Looked up at each call, so a test can replace `world.findAddress` later.
    findAddress: (serialNumber, last) => world.findAddress(serialNumber, last),
    findRow: (id) => list.allDevices.find((row) => row.id === id),
    usbLink: list,
  });
  const extensions = new ExtensionManager({
    // Copies, so that changed entries don't leak into the next world.
    readExtConfigs: () => registry.map((config) => ({ ...config, indexPath: config.extId })),
    importExtension: async (extId) => ({
      Ext: function Ext() {
        // An object returned from a constructor function replaces the new one, so `new Ext` gives
        // a `FakeExt`. An arrow function could not be called with `new`.
        return new FakeExt(EXTENSION_IDS[extId] ?? extId, world);
      } as unknown as ExtConstructor,
    }),
    createContexts: async () => ({ appContext: {}, deviceContext: {} }) as never,
    addMessages() {},
    subscribe: (ext) =>
      subscribeHost(ext, {
        currentInstanceId: () => manager.currentInstanceId.value,
        updateCurrentData: (data, instanceId) => manager.updateCurrentData(data, instanceId),
        distributeExtensionMessage() {},
      }),
  });
  const storage = createFakeStorage();
  const manager: DeviceManager = new DeviceManager({
    connections,
    extensions,
    devices: list,
    scanner: { wifiList: async () => [], stopWifiList: async () => {} },
    storage: () => storage,
    account,
    onCurrentLost: () => world.log.push('current lost'),
    bindProjectData: (ext: Ext) => world.log.push(`${ext.deviceInfo.snCode} has the project`),
    restoreTask() {},
  });

  cloud.bound = rows;
  await account.startConnect();
  // The link is there only once `startConnect` has run.
  await cloud.links[0]!.accept();

  // The spread shares the log array but copies the functions: replace `readDevice` or `readMore`
  // on the nested `world`, as extensions don't see a change made on the outer object.
  return {
    ...world,
    world,
    list,
    rows,
    cloud,
    connections,
    extensions,
    manager,
    storage,
    setCloud(isOnline: boolean, row = rows[0]!) {
      const notice = { type: 'request', url: '/v1/cloud/device/online', data: { isOnline } };
      // Speaks through the newest link, in case the account has connected again.
      cloud.links.at(-1)!.say(row.id, notice);
    },
    // Empties the array in place, so extensions go on writing to the same one and each call gives
    // only the entries since the last.
    takeLog: () => world.log.splice(0),
    tap: (row = rows[0]!) => manager.connectExt(row),
    // Even 0 lets pending promises and timers that are due run.
    wait: (ms = 0) => vi.advanceTimersByTimeAsync(ms),
  };
}
