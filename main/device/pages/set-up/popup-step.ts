/** The screens of the popup. "Back" goes to the screen with the next lower number. */
export const ConfigWifiPopupStep = {
  NOT_OPEN_GPS_STEP: 0,
  NOT_OPEN_BLUETOOTH_STEP: 1,
  NOT_LOCATION_PERMISSION_STEP: 2,
  NOT_BLUETOOTH_PERMISSION_STEP: 3,
  DEVICE_PAIRING_ERROR_STEP: 4,
  CONFIG_WIFI_ERROR_STEP: 5,
  BIND_ACCOUNT_ERROR_STEP: 6,
  START_BLUETOOTH_CONNECT_STEP: 7,
  DEVICE_PAIRING_STEP: 8,
  SELECT_WIFI_STEP: 9,
  PASSWORD_INPUT_STEP: 10,
  BIND_WIFI_STEP: 11,
  BIND_ACCOUNT_STEP: 12,
  DONE_STEP: 13,
  SELECT_DEVICE_STEP: 14,
  START_BLE_CONFIG_REQUEST_STEP: 15,
  /** Has no screen: if a machine refuses the request, it is asked again. */
  BLE_CONFIG_REQUEST_FAILED_STEP: 16,
} as const;
export type ConfigWifiPopupStep = Exclude<
  (typeof ConfigWifiPopupStep)[keyof typeof ConfigWifiPopupStep],
  typeof ConfigWifiPopupStep.BLE_CONFIG_REQUEST_FAILED_STEP
>;
