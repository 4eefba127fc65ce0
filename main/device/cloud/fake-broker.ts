/*
 * Replaces the cloud and the broker in tests while the account's client itself stays real.
 * `createFakeAccount` returns the client with a `cloud` object; the client reads its fields at
 * each call, so a test can change the user or the device list midway. Each connection the client
 * opens is added to `cloud.links`, where the test accepts it, drops it or speaks through it.
 */
import { vi } from 'vitest';
import type { DeviceItem } from '../list/device-item';
import { AccountMqttClient, type DeviceLayer } from './account-mqtt-client';
import type { BrokerConfig, BrokerHandlers, BrokerLink } from './broker-link';
import type { DeviceRequestEnvelope } from './device-request-envelope';

/** One connection of the client under test, with the broker's side controlled by the test. */
export class FakeLink implements BrokerLink {
  isConnected = false;
  isEnded = false;
  /** Whether the broker answers. */
  isAlive = true;
  readonly filters: string[] = [];

  constructor(
    readonly config: BrokerConfig,
    private readonly handlers: BrokerHandlers,
  ) {}

  /** Accepts the client; resolves when the client has subscribed to its topics. */
  async accept(): Promise<void> {
    this.isConnected = true;
    this.handlers.onConnect();
    // Moves no time, but runs the promise steps that `onConnect` has started, the subscriptions
    // among them.
    await vi.advanceTimersByTimeAsync(0);
  }

  drop(): void {
    this.isConnected = false;
    // An ended link stays silent, as the real one does after removing its listeners.
    if (!this.isEnded) this.handlers.onClose();
  }

  say(deviceId: string, message: unknown, { retain = false } = {}): void {
    // A string goes out as it is, so a test can also send text that is not valid JSON.
    const text = typeof message === 'string' ? message : JSON.stringify(message);
    if (!this.isEnded)
      this.handlers.onMessage(`t/user/down/u/${deviceId}`, new TextEncoder().encode(text), {
        retain,
      } as never);
  }

  async subscribe(filter: string): Promise<void> {
    this.filters.push(filter);
  }

  async unsubscribe(): Promise<void> {
    // A dead broker is a promise that never settles, so a liveness probe can end only by its
    // timeout.
    if (!this.isAlive) await new Promise(() => {});
  }

  end(): void {
    // No `onClose` here: the client ended the link itself and must not take that for a loss.
    this.isConnected = false;
    this.isEnded = true;
  }
}

/** The account's client with a cloud that a test controls. Needs fake timers. */
export function createFakeAccount(devices: Partial<DeviceLayer> = {}) {
  // The functions below refer to `cloud` itself, which works because they run only after it is
  // assigned.
  const cloud = {
    userId: 'anna' as string | undefined,
    hostType: 'kws' as 'kws' | 'vyx',
    bound: [] as Partial<DeviceItem>[] | undefined,
    links: [] as FakeLink[],
    fetchConfig: vi.fn(async (): Promise<BrokerConfig> => {
      const user = cloud.userId ?? '';
      return { url: 'ws://broker', user, password: 'p', topicPrefix: 't' };
    }),
    getUserId: vi.fn(async () => cloud.userId),
    requestDevice: vi.fn(
      async (_: DeviceRequestEnvelope): Promise<unknown> => ({ code: 0, data: { code: 0, data: 'reply' } }),
    ),
    requestAllDeviceInfo: vi.fn(async (): Promise<unknown> => ({ code: 0, data: { attribute: {} } })),
  };
  const account = new AccountMqttClient({
    // Setting `userId` to undefined signs the user out; the next attempt to connect then stops
    // before it fetches a config.
    isSignedIn: async () => cloud.userId !== undefined,
    fetchConfig: cloud.fetchConfig,
    getUserId: cloud.getUserId,
    getHostType: async () => cloud.hostType,
    loadBroker: async () => (config, handlers) => {
      const link = new FakeLink(config, handlers);
      cloud.links.push(link);
      return link;
    },
    requestDevice: cloud.requestDevice,
    requestAllDeviceInfo: cloud.requestAllDeviceInfo,
    devices: {
      // These defaults describe an account without open machine connections; the spread comes
      // last, so a test's own functions replace them.
      getMqttConnection: () => undefined,
      getAllMqttConnections: () => [],
      getUserBindDevices: async () => cloud.bound as DeviceItem[] | undefined,
      isAtOwnJob: () => false,
      findStrays: () => [],
      forgetDevice() {},
      leaveDevice() {},
      ...devices,
    },
  });
  return { account, cloud };
}
