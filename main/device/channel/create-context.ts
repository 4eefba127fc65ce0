/*
 * Gives the parts of a connection a narrow view of their connector, its transport and its codec.
 * State is exposed through getters, because plain properties would freeze the values of the moment
 * at which the context is made.
 */
import type { ConnectorContext } from '../wire/connector-context';
import type { ConnectorParts, ProtocolConnector } from './protocol-connector';

export function createContext(
  connector: ProtocolConnector,
  { transport, codec }: ConnectorParts,
): ConnectorContext {
  return {
    get ip() {
      return connector.ip;
    },
    get interactiveAuth() {
      return connector.config.interactiveAuth === true;
    },
    get device() {
      return connector.config.device;
    },
    get deviceInfo() {
      return connector.deviceInfo;
    },
    get isOpen() {
      return transport.isOpen;
    },
    get isConnected() {
      return connector.isConnected;
    },
    get heardAt() {
      return connector.heardAt;
    },
    get isLinkBusy() {
      return connector.fileManager?.isLinkBusy === true;
    },
    rawSend: (data) => transport.send(data),
    // The session token has to go into the record before encoding, since the codec's output is
    // what goes over the socket.
    sendFrame: (record) => transport.send(codec.encode(connector.withSessionToken(record))),
    request: (entry, args) => connector.request(entry, args),
    getInfo: () => connector.getInfo(),
    disconnect: (reason) => connector.disconnect(reason),
    setSessionToken: (token) => connector.setSessionToken(token),
    logger: connector.logger,
  };
}
