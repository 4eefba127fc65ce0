import { QoApi } from '@/main/services/facade';

const QUIET_MS = 200;
let timer: ReturnType<typeof setTimeout> | undefined;

/** Colours the phone's status bar; of a burst of requests only the last one is sent. */
export function setStatusBar(color = '#ffffff', flag?: boolean): void {
  clearTimeout(timer);
  timer = setTimeout(() => void QoApi.app.setStatusBar(color, flag).catch(() => undefined), QUIET_MS);
}
