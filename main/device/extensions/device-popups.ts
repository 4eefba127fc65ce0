/** Popups of the device pages that code without a page opens. */
export interface DevicePopups {
  showDeviceSelector(options?: object): void;
  openFeedbackPopup(options?: object): void;
}

let installed: DevicePopups | undefined;

export function installDevicePopups(popups: DevicePopups): void {
  installed = popups;
}

export function devicePopups(): DevicePopups {
  if (!installed) throw new Error('the device popups are not installed');
  return installed;
}
