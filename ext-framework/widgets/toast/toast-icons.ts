/**
 * Turns the icon key of a toast into an icon name and, for the five states such as "error", a
 * fixed colour; close and confirm have none.
 */
export interface ToastIcon {
  name: string;
  color?: string;
}

const TOAST_ICONS: Record<string, ToastIcon> = {
  error: { name: 'msg-error', color: '#F25050' },
  info: { name: 'msg-info', color: '#007AFF' },
  success: { name: 'msg-success', color: '#00c767' },
  warning: { name: 'msg-warning', color: '#FF7C23' },
  loading: { name: 'msg-loading', color: '#FCFCFC' },
  close: { name: 'icon-close' },
  confirm: { name: 'msg-confirm' },
};

/** Any other text is the name of an icon. */
export function toastIcon(key: string): ToastIcon {
  return TOAST_ICONS[key] ?? { name: key };
}
