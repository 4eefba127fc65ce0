/*
 * Decides from the printer's reported mode whether an order may be given now, and keeps the helper
 * that wakes a sleeping printer. The action and the mode together look up a message key: a key
 * means busy, no key means free. isDeviceAvailable goes through the exceptions first and may end
 * in a toast, while resolveActionBlockReason looks at the key alone and just hands the reason
 * back.
 */
import { ownEntry } from '@/common/records';
import { createWaker } from '../../printer-core/wake';
import { isSwitchedOff, readSwitch } from '../checks/developer-switches';
import { isAsleep } from '../checks/sleeping';
import { uvBusyMessages } from '../model/busy-messages';
import { UvDeviceAction } from '../model/device-actions';
import { PrinterState } from './printer-state';

const prints: readonly unknown[] = [UvDeviceAction.PRINT, UvDeviceAction.BATCH_PRINT];

function ignoredActions(): unknown[] {
  // The switch holds a JSON list such as ["clean"]; a bare word like clean fails to parse and so
  // ignores nothing.
  try {
    const actions = JSON.parse(readSwitch('IGNORE_OCCUPIED_ACTIONS') || '[]');
    return Array.isArray(actions) ? actions : [];
  } catch {
    return [];
  }
}

/** Whether a UV printer can take an order now. */
export abstract class PrinterChecks extends PrinterState {
  readonly wake = createWaker({
    // A lost one doesn't wake any more.
    isAsleep: () => !this.isDeviceDisconnected() && isAsleep(this),
    requestWakeup: () => this.apis!.deviceWakeup(),
    logger: this.createLogger('[pv220][wake]'),
  });

  isDeviceAvailable({ action }: { action?: UvDeviceAction } = {}): boolean {
    if (this.isDeviceDisconnected()) return false;
    // The app's own measurements and calibrations keep the printer busy themselves.
    const isInSession = this.inMeasureSession || this.inCalibrationSession;
    // Prints are still checked during a session; a call without an action passes.
    if (isInSession && !prints.includes(action)) return true;
    if (!action || isSwitchedOff('IGNORE_OCCUPIED') || ignoredActions().includes(action)) return true;
    return this.validateDeviceStatus(action);
  }

  private busyKeyOf(action: UvDeviceAction): string | undefined {
    // A mode that isn't listed for the action gives no key, so an unknown mode counts as free.
    return ownEntry(uvBusyMessages[action], this.deviceInfo.currentDeviceMode ?? '');
  }

  validateDeviceStatus(action: UvDeviceAction): boolean {
    const key = this.busyKeyOf(action);
    if (!key) return true;
    const { currentDeviceMode } = this.deviceInfo;
    this.logInfo('validateDeviceStatus, not allowed', { action, currentDeviceMode, key });
    if (!this.isKwsService) {
      const message = this.formatMsg(key);
      const toast = { icon: 'info', message, wordBreak: 'break-word' };
      this.ui.showOvdToast(toast);
    }
    return false;
  }

  resolveActionBlockReason(action: UvDeviceAction): string | null {
    const key = this.busyKeyOf(action);
    // When no text comes back the key itself does, so a block isn't mistaken for null.
    return key ? this.formatMsg(key) || key : null;
  }

  isCanUpgradeFirmware(): boolean {
    return this.isDeviceAvailable({ action: 'upgrade' });
  }
}
