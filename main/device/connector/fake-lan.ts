/*
 * Wraps a genuine ProtocolConnector around a transport that is no more than a flag, so that
 * connecting and closing run without a network. Login, device info and the state of the plug come
 * from the caller's callbacks. Messages pass the codec undecoded, the heartbeat does nothing, and
 * requests succeed at once with the address in their data.
 */
import type { DeviceInfo } from '@/ext-framework/contract/device-info';
import { ProtocolConnector } from '../channel/protocol-connector';
import type { ChannelMessage } from '../wire/message-codec';

export interface FakeLanMachine {
  isPluggedIn(): boolean;
  /** Fails when the machine refuses the app. */
  admit(): Promise<void>;
  getInfo(): DeviceInfo;
  isNewProtocol?: boolean;
}

/** The LAN channel to a machine in the hands of a test. */
export function createFakeLan(
  address: string,
  { isPluggedIn, admit, getInfo, isNewProtocol = true }: FakeLanMachine,
): ProtocolConnector {
  let isOpen = false;
  const unused = () => undefined as never;
  const sender = { sendRequest: async () => ({ code: 0, data: `lan ${address}` }) };
  return new ProtocolConnector(
    { deviceId: address },
    {
      transport: {
        // Pulling the plug makes the channel read as closed though nobody has called `close`.
        get isOpen() {
          return isOpen && isPluggedIn();
        },
        async open() {
          isOpen = true;
        },
        close() {
          isOpen = false;
        },
        send: unused,
      },
      codec: { encode: unused, decode: (message) => [message as ChannelMessage] },
      auth: { authenticate: admit },
      heartbeat: { start() {}, stop() {}, notifyMessage() {} },
      requester: sender,
      httpRequester: sender,
      infoFetcher: {
        // Asked anew each time, so a changed serial number shows in the next answer.
        getInfo: async () => getInfo(),
        getDeviceLogs: unused,
        buildRequestBaseUrl: (ip) => `http://${ip}`,
      },
      isNewProtocol,
    },
  );
}
