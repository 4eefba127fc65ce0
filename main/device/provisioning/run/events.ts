// The requests of a client to the provisioning view model.

export class ResetStateEvent {
  /**
   * Without an argument the flag is true, so a caller has to pass false to opt out.
   */
  constructor(readonly isNeedResetPermission = true) {}
}

/**
 * Events without fields have the same shape for TypeScript, which accepts one in place of another,
 * so only their class tells them apart.
 */
export class CheckPermissionEvent {}

export class ScanAndConnectDeviceEvent {
  constructor(readonly deviceType: string) {}
}

export class ScanDeviceEvent {}

export class StopScanDeviceEvent {}

export class ConnectDeviceEvent {
  /**
   * The name is optional because a device may be found without one.
   */
  constructor(
    readonly uuid: string,
    readonly name?: string,
  ) {}
}

export class DisconnectDeviceEvent {}

export class SendBleDisconnectCommandEvent {}

export class StartBleConfigWifiEvent {}

export class GetWifiListEvent {}

export class SetWifiEvent {
  /**
   * For an open network the password is left out and becomes the empty text, not undefined.
   */
  constructor(
    readonly wifiName: string,
    readonly password = '',
  ) {}
}

export class BindDeviceEvent {}

export class RefreshDeviceTokenEvent {
  constructor(readonly deviceId: string) {}
}

export class UnBindDeviceEvent {
  constructor(readonly deviceId: string) {}
}

export class GetBindDeviceListEvent {}

export class GetRememberPasswordEvent {
  constructor(readonly wifiName: string) {}
}

export class SetRememberPasswordEvent {
  constructor(readonly rememberPassword: boolean) {}
}

export class OpenGpsServiceSettingsPageEvent {}

export class OpenBluetoothSettingsPageEvent {}

export class OpenAppPermissionSettingsPageEvent {}
