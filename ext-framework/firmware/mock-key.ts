/** Keys of the page's storage by which tests replace the real values. */
export const MockKey = {
  AppVer: 'mockAppVersion',
  /** Serial number of the firmware package query. */
  DeviceId: 'mockUpdateDeviceId',
  FirmwareVer: 'mockFirmwareVersion',
  ExtVer: 'mockExtVersion',
  /** The version of the downloaded language pack. */
  l10nVer: 'mockL10nVersion',
} as const;
