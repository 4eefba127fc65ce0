import { showDialog, showToast } from '@ovd/ui';
import type { ExtUi, ShownMessage } from '@/ext-framework/core/base/ext-ui';

const TIP_KEY = 'keep-alive';

const shown = new Map<string, ShownMessage>();

function show(key: string, toast: Parameters<typeof showToast>[0]): ShownMessage {
  shown.get(key)?.close();
  const message = showToast(toast);
  shown.set(key, message);
  return message;
}

/** Speaks to the user in the toasts and dialogs that the host uses too. */
export const ui: ExtUi = {
  i18nStr: (key) => key,
  showGlobalMessage: ({ key, type, contentI18nKey = '', contentI18nArgs, options }) =>
    show(key, {
      icon: type,
      message: ui.i18nStr(contentI18nKey, contentI18nArgs),
      size: 'large',
      ...options,
    }),
  destroyMessage: ({ key }) => shown.get(key)?.close(),
  showOvdToast: ({ icon, message }) => showToast({ icon, message: ui.i18nStr(message) }),
  showKeepAliveMessage: ({ content = '' }) =>
    void show(TIP_KEY, { message: ui.i18nStr(content), duration: 0 }),
  cleanKeepAliveMessage: () => shown.get(TIP_KEY)?.close(),
  showlastKeepAliveMessageIfExist() {},
  showDeviceErrorModal({ deviceErrorManager }) {
    const { title = '', content = '' } = deviceErrorManager.newDeviceError.value;
    const close = () => deviceErrorManager.closeDeviceErrorModal();
    showDialog({ title: ui.i18nStr(title), message: ui.i18nStr(content) }).then(close, close);
  },
  showNewFirmwareDialog() {},
};
