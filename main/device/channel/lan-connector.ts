import type { HttpClient } from '@/common/http-client';
import type { Authenticator, DeviceIdentity } from '../wire/connector-context';
import { FrameCodec } from '../wire/frame-codec';
import { RequestHeartbeat, SilenceHeartbeat } from '../wire/heartbeats';
import { JsonCodec } from '../wire/json-codec';
import { SocketRequester } from '../wire/socket-requester';
import type { SocketFactory } from '../wire/web-socket';
import { WebSocketTransport } from '../wire/web-socket-transport';
import { HttpRequester } from './http-requester';
import { NewInfoFetcher } from './new-info-fetcher';
import { OldDeviceHttp, OldInfoFetcher } from './old-info-fetcher';
import { OldRequester } from './old-requester';
import { ProtocolConnector } from './protocol-connector';

const NEW_PROTOCOL_PORT = 28900;
const OLD_PROTOCOL_PORT = 8081;
const MAX_CONNECTION_ID = 1e9;

export interface LanConnectorOptions {
  useNewProtocol: boolean;
  /** The machine is connected by a USB accessory link. */
  aoa?: boolean;
  aoaPort?: number;
  /** The user waits for this connection, so the machine may ask for its button. */
  interactiveAuth?: boolean;
  /** The expected machine, if it is one of the account's. */
  device?: DeviceIdentity;
}

/** What LAN connectors need of the app around them. */
export interface LanEnvironment {
  http: Pick<HttpClient, 'send'>;
  /** Authorises the app with machines of the new protocol. */
  auth: Authenticator;
  createSocket?: SocketFactory;
}

/** The old protocol has no authorisation. */
const openDoor: Authenticator = { authenticate: async () => {} };

export function createLanConnector(
  address: string,
  { useNewProtocol, aoa = false, aoaPort, interactiveAuth = false, device }: LanConnectorOptions,
  { http, auth, createSocket }: LanEnvironment,
): ProtocolConnector {
  const config = { deviceId: address, interactiveAuth, device };
  const httpRequester = new HttpRequester(http);
  if (!useNewProtocol) {
    const requester = new OldRequester(httpRequester);
    return new ProtocolConnector(config, {
      transport: new WebSocketTransport(`ws://${address}:${OLD_PROTOCOL_PORT}`, createSocket),
      codec: new JsonCodec(),
      auth: openDoor,
      heartbeat: new SilenceHeartbeat(),
      requester,
      httpRequester: requester,
      infoFetcher: new OldInfoFetcher(new OldDeviceHttp(http)),
      isNewProtocol: false,
    });
  }
  const host = aoa
    ? `ws://${address}:${aoaPort ?? NEW_PROTOCOL_PORT}`
    : `wss://${address}:${NEW_PROTOCOL_PORT}`;
  // By this id the machine knows which sockets belong to one connection.
  const id = Math.floor(Math.random() * MAX_CONNECTION_ID);
  const streamUrl = (name: string) => `${host}/websocket?id=${id}&function=${name}`;
  return new ProtocolConnector(config, {
    transport: new WebSocketTransport(streamUrl('instruction'), createSocket),
    codec: new FrameCodec(),
    auth,
    heartbeat: new RequestHeartbeat(),
    requester: new SocketRequester(),
    httpRequester,
    infoFetcher: new NewInfoFetcher(),
    isNewProtocol: true,
    enableFileTransfer: true,
    fileStreamUrl: streamUrl('file_stream'),
    createSocket,
  });
}
