/*
 * Builds a real DeviceConnector between a simulated LAN and a simulated cloud account, and hands
 * it back with the switches that a test flips. The state sits in one `device` object, which the
 * callbacks read when they are called, so a change there shows at the connector's next question.
 * Open channels are kept in one map for each side; an entry leaves its map when its channel
 * reports the disconnect, and the next request then builds a new one. What the connector does
 * lands as text in a single log, in order.
 */
import { vi } from 'vitest';
import { AuthBlockedError } from '../auth/auth-state';
import { ConnectorEvent, type ProtocolConnector } from '../channel/protocol-connector';
import { createCloudConnector } from '../cloud/cloud-connector';
import { createFakeAccount } from '../cloud/fake-broker';
import type { DeviceItem } from '../list/device-item';
import type { ChannelMessage } from '../wire/message-codec';
import { DeviceConnector } from './device-connector';
import { createFakeLan } from './fake-lan';

/** One machine that a test plugs in and out of the LAN and the cloud. Needs fake timers. */
export async function createFakeDevice(item: Partial<DeviceItem> = {}) {
  const deviceItem = { id: '7', ip: '10.0.0.7', deviceCode: 'LR330', sn: 'SN7', ...item } as DeviceItem;
  const cloudConnectors = new Map<string, ProtocolConnector>();
  const { account, cloud } = createFakeAccount({
    getMqttConnection: (id) => cloudConnectors.get(id),
    getAllMqttConnections: () => [...cloudConnectors.values()],
  });
  const device = {
    deviceItem,
    account,
    cloud,
    log: [] as string[],
    lanAddresses: new Set([deviceItem.ip]),
    /** Of the machine that answers on the LAN. */
    serialNumber: 'SN7',
    extId: 'LR330',
    isNewProtocol: true,
    isRefusing: false,
    isPingLost: false,
    isAnswering: false,
    lan: new Map<string, ProtocolConnector>(),
    admit: async () => {},
    // The address goes first, so the transport already reads as closed and the machine as
    // unreachable while the connector handles the loss.
    unplug(address = deviceItem.ip) {
      device.lanAddresses.delete(address);
      device.lan.get(address)?.handleClose({ code: 1006, reason: 'lost' });
    },
    setCloud(isOnline: boolean) {
      const notice = { type: 'request', url: '/v1/cloud/device/online', data: { isOnline } };
      // The newest link carries the notice, so this also works after the account has connected
      // again. There has to be at least one link.
      cloud.links.at(-1)!.say(deviceItem.id, notice);
    },
    report(message: ChannelMessage) {
      // The message is spread last, so a test may replace the type or the method.
      const report = { type: 'request', method: 'REPORT', ...message };
      cloud.links.at(-1)!.say(deviceItem.id, report);
    },
  };

  // The protocol flag is read once, when the channel is built; the other answers are looked up at
  // each call.
  const createLan = (address: string) =>
    createFakeLan(address, {
      isPluggedIn: () => device.lanAddresses.has(address),
      async admit() {
        // The hook runs before the refusal is checked, so a test can hold the login open and
        // change `isRefusing` meanwhile.
        await device.admit();
        if (device.isRefusing) throw new AuthBlockedError(address, 409);
      },
      getInfo: () => ({ extId: device.extId, snCode: device.serialNumber }),
      isNewProtocol: device.isNewProtocol,
    });

  const connector = new DeviceConnector(
    { deviceItem },
    {
      account,
      // A lost ping makes a plugged-in machine look absent, though a channel to it could still be
      // opened.
      isReachable: async (address) => !device.isPingLost && device.lanAddresses.has(address),
      isMqttOnlyDebug: () => false,
      channels: {
        getConnectedConnection: (address) => device.lan.get(address),
        isAnswering: () => device.isAnswering,
        async getOrCreateConnection(address) {
          const known = device.lan.get(address);
          if (known) return known;
          // Logged before the attempt, so a refused login leaves its line too.
          device.log.push(`lan ${address}`);
          const created = createLan(address);
          await created.connect();
          // Stored only once connected: a failed attempt leaves no entry behind, and the next call
          // tries afresh.
          device.lan.set(address, created);
          created.once(ConnectorEvent.DISCONNECTED, () => device.lan.delete(address));
          return created;
        },
        moveDevice(row, newIp) {
          row.ip = newIp;
        },
        getOrCreateMqttConnection(row) {
          const known = cloudConnectors.get(row.id);
          if (known) return known;
          device.log.push('cloud');
          const created = createCloudConnector(row, account, { send: vi.fn() });
          // Unlike the LAN channel, this one is stored at once, and nothing here waits for a
          // connection.
          cloudConnectors.set(row.id, created);
          created.once(ConnectorEvent.MQTT_DISCONNECTED, () => cloudConnectors.delete(row.id));
          return created;
        },
      },
    },
  );
  connector.connectStatusChangeHandler = (local, isCloud) => device.log.push(`status ${local} ${isCloud}`);
  connector.disconnectHandler = ({ reason }) => device.log.push(`gone: ${reason}`);
  connector.onScheduleReconnect = () => device.log.push('reconnect');
  connector.mqttMessageHandler = () => device.log.push('cloud report');

  cloud.bound = [{ ...deviceItem, isOnline: true }];
  await account.startConnect();
  await cloud.links[0]!.accept();
  // The spread copies flags such as `isRefusing` as they are now, so a test must change them on
  // `device`; the log, sets and maps are shared. `takeLog` empties the log in place and returns
  // what had gathered.
  return { ...device, device, connector, takeLog: () => device.log.splice(0) };
}
