import type { ServerResponse } from 'node:http';
import { screenPage } from './screen-page';
import type { Notice } from './service';

interface AuthState {
  ip: string;
  sn?: string;
  deviceId?: string;
  state: string;
  timeoutSec?: number;
}

interface DeviceRow {
  id: string;
  deviceName: string;
}

/** The last word of the page under a name, and when it came. */
function latest<T>(notices: readonly Notice[], name: string): { payload: T; time: number } | undefined {
  const notice = notices.findLast(({ value }) => (value as { name?: string } | undefined)?.name === name);
  return notice && { payload: (notice.value as { payload: T }).payload, time: notice.time };
}

/** What a machine asks of the user, or how it has ended. */
function buttonPrompt(notices: readonly Notice[]) {
  const auth = latest<AuthState>(notices, 'deviceAuthState');
  if (!auth) return null;
  const { ip, sn, deviceId, state, timeoutSec = 0 } = auth.payload;
  const row = latest<DeviceRow[]>(notices, 'onlineDeviceList')?.payload.find(({ id }) => id === deviceId);
  const secondsLeft = Math.max(0, Math.ceil(timeoutSec - (Date.now() - auth.time) / 1000));
  return { device: row?.deviceName || sn || ip, state, secondsLeft, time: auth.time };
}

/** Answers requests for the phone's own screen, on which only native prompts appear; tells whether it was one. */
export function showScreen(notices: readonly Notice[], path: string, response: ServerResponse): boolean {
  if (path === '/') {
    response.writeHead(200, { 'Content-Type': 'text/html; charset=utf-8' }).end(screenPage);
  } else if (path === '/prompt') {
    response
      .writeHead(200, { 'Content-Type': 'application/json' })
      .end(JSON.stringify(buttonPrompt(notices)));
  } else {
    return false;
  }
  return true;
}
