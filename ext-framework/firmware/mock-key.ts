/** Keys of the page's storage under which a test puts other values than the real ones. */
export const MockKey = {
  AppVer: 'mockAppVersion',
  /** Serial number of the firmware package query. */
  DeviceId: 'mockUpdateDeviceId',
  FirmwareVer: 'mockFirmwareVersion',
  ExtVer: 'mockExtVersion',
  /** Of the downloaded language pack. */
  l10nVer: 'mockL10nVersion',
} as const;
