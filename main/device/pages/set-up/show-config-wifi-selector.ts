/*
 * Closes the editor page, then imports the set-up popup on demand and mounts it in the app's own
 * Vue context. The caller gets no promise: it can learn of a success through `onSuccess`, which is
 * handed on to the popup.
 */
import { createLogger } from '@/main/bridge/logger';
import { appManager } from '@/main/shell/app/app-manager';
import { closeEditorPage } from '@/main/shell/app/multi-web-view';
import { mountPopup } from '@/ui/foundation/mount-popup';

const logger = createLogger('[ConfigWifi]');

/** Lets the user set up a new machine. */
export function showConfigWifiSelector({ onSuccess }: { onSuccess?: () => void } = {}): void {
  closeEditorPage();
  // A failed import or mount ends here as a log entry.
  void openPopup(onSuccess).catch((error) => logger.error('the set-up could not be loaded', error));
}

async function openPopup(onSuccess?: () => void): Promise<void> {
  const { appContext } = appManager;
  if (!appContext) {
    logger.error('appManager.appContext is not set');
    return;
  }
  const { default: ConfigWifiModel } = await import('./ConfigWifiModel.vue');
  mountPopup(
    ConfigWifiModel,
    { modelValue: true, onSuccess },
    { appContext, containerId: 'config-wifi-model' },
  );
}
