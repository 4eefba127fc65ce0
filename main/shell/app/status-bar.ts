import { QoApi } from '@/main/services/facade';

const QUIET_MS = 200;
let timer: ReturnType<typeof setTimeout> | undefined;

/** Sets the colour of the phone's status bar. If there are several calls in a short time, only the last one is sent. */
export function setStatusBar(color = '#ffffff', flag?: boolean): void {
  clearTimeout(timer);
  timer = setTimeout(() => void QoApi.app.setStatusBar(color, flag).catch(() => undefined), QUIET_MS);
}
