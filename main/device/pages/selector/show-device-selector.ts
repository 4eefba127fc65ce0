import { createLogger } from '@/main/bridge/logger';
import { appManager } from '@/main/shell/app/app-manager';
import { mountPopup } from '@/ui/foundation/mount-popup';
import { isAutoProcess } from './is-auto-process';

const logger = createLogger('[SelectDevice]');

export interface DeviceSelectorOptions {
  isShowInPopUp?: boolean;
  /**
   * If a machine of one of these extensions is connected, the user is not asked. For the diagnosis these are the device
   * codes to choose from.
   */
  extId?: readonly string[];
  /** The user chooses the machine for the connection diagnosis. */
  isSelectDevice?: boolean;
  isSmartPaper?: boolean;
  /** The user wants another machine than the connected one. */
  isSwitchDevice?: boolean;
  onSuccess?: () => void;
  onClose?: () => void;
  onCancel?: () => void;
}

/** Lets the user choose a machine, and connects it. */
export function showDeviceSelector(options: DeviceSelectorOptions = {}): void {
  const { extId, isSelectDevice, isSwitchDevice, onSuccess } = options;
  if (!isSelectDevice && !isSwitchDevice && isAutoProcess(extId)) onSuccess?.();
  else void openSelector(options).catch((error) => logger.error('the selector could not be loaded', error));
}

/** Tells the caller of the open selector that it was cancelled, because a new selector takes its place. */
let cancelFormer: (() => void) | undefined;

async function openSelector(options: DeviceSelectorOptions): Promise<void> {
  const { isShowInPopUp, extId, isSelectDevice, isSmartPaper, onSuccess } = options;
  const deviceCodes = isSelectDevice ? extId : undefined;
  const { default: SelectDevice } = await import('./SelectDevice.vue');
  const end = (tell?: () => void) => () => {
    if (cancelFormer === onCancel) cancelFormer = undefined;
    tell?.();
  };
  const onClose = end(options.onClose);
  const onCancel = end(options.onCancel);
  cancelFormer?.();
  cancelFormer = onCancel;
  mountPopup(
    SelectDevice,
    { show: true, isShowInPopUp, deviceCodes, isSelectDevice, isSmartPaper, onSuccess, onClose, onCancel },
    { appContext: appManager.appContext ?? null, containerId: 'select-device' },
  );
}
