import { isOtherMachine } from '@/common/ids';
import type { ProtocolConnector } from '../channel/protocol-connector';
import type { DeviceItem } from '../list/device-item';
import { modelOf } from '../models';
import { DisconnectReason } from '../wire/disconnect';

/** Fails if what answers in the LAN is not the machine of the list's entry, or can't be used there. */
export function admitMachine(connector: ProtocolConnector, { sn, deviceCode }: DeviceItem): void {
  assertSameMachine(connector, sn);
  nameModel(connector, deviceCode);
  assertKnownProtocol(connector);
}

/** The router may have given the address to another machine, which must not get this one's commands. */
function assertSameMachine(connector: ProtocolConnector, sn: string): void {
  if (!isOtherMachine(sn, connector.deviceInfo?.snCode)) return;
  const isInUse = connector.messageHandler !== undefined;
  if (!isInUse) connector.disconnect(DisconnectReason.TransportError);
  throw new Error(`another machine answers at ${connector.ip}`);
}

/** The model decides how reports are read. Not every machine tells it, so the list's entry stands in. */
function nameModel(connector: ProtocolConnector, deviceCode: string): void {
  const { deviceInfo } = connector;
  if (!deviceInfo || deviceInfo.extId) return;
  connector.deviceInfo = { ...deviceInfo, extId: deviceCode };
}

/** Refuses old firmware of models that only know the new protocol. Through the cloud every machine speaks that. */
function assertKnownProtocol(connector: ProtocolConnector): void {
  const { firmware } = modelOf(connector.deviceInfo?.extId) ?? {};
  if (connector.isNewProtocol || !firmware?.hasNewProtocolOnly) return;
  connector.disconnect(DisconnectReason.TransportError);
  throw new Error('its firmware is too old for the LAN');
}
