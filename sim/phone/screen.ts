import type { ServerResponse } from 'node:http';
import { guidePushes, guideTexts } from './guide';
import { guidePage } from './guide-page';
import { screenPage } from './screen-page';
import { promptTexts } from './screen-texts';
import type { Notice, PhoneContext } from './service';

/** A message from the page to the native screens. */
interface PageNotice {
  name: string;
  payload: unknown;
}

interface AuthState {
  ip: string;
  sn?: string;
  deviceId?: string;
  timeoutSec?: number;
}

interface DeviceRow {
  id: string;
  deviceName: string;
}

/** A message that stays on the screen until the user dismisses it or a newer one comes. */
export interface Prompt {
  tone: string;
  sign: string;
  title: string;
  text: string;
  time: number;
}

function latest(notices: readonly Notice[], isMeant: (name: string) => boolean) {
  const notice = notices.findLast(({ value }) => isMeant((value as PageNotice | undefined)?.name ?? ''));
  return notice && { ...(notice.value as PageNotice), time: notice.time };
}

function deviceNameOf({ ip, sn, deviceId }: AuthState, notices: readonly Notice[]): string {
  const rows = latest(notices, (name) => name === 'onlineDeviceList')?.payload as DeviceRow[] | undefined;
  return rows?.find(({ id }) => id === deviceId)?.deviceName || sn || ip;
}

/** The last message that the native app would show its user. */
function currentPrompt(notices: readonly Notice[]): Prompt | null {
  const notice = latest(notices, (name) => name in promptTexts);
  if (!notice) return null;
  const { field, texts } = promptTexts[notice.name]!;
  const payload = notice.payload as AuthState & Record<string, string>;
  const state = String(payload[field]);
  const [title, text] = texts[state] ?? [state, ''];
  const secondsLeft = Math.ceil((payload.timeoutSec ?? 0) - (Date.now() - notice.time) / 1000);
  return {
    tone: state,
    sign: { waiting: String(Math.max(0, secondsLeft)), success: '✓' }[state] ?? '!',
    // The name is needed, as any machine may stop for safety.
    title: payload.deviceName ? `${payload.deviceName}: ${title}` : title,
    text: text.replace('{device}', deviceNameOf(payload, notices)),
    time: notice.time,
  };
}

/**
 * Answers requests for the phone's own screen, with its settings and native messages. Answers false for any other request.
 */
export function showScreen(
  { notices, network, host }: Pick<PhoneContext, 'notices' | 'network' | 'host'>,
  { pathname, searchParams }: URL,
  response: ServerResponse,
): boolean {
  const sendJson = (value: unknown) =>
    response.writeHead(200, { 'Content-Type': 'application/json' }).end(JSON.stringify(value));
  const sendPage = (page: string) =>
    response.writeHead(200, { 'Content-Type': 'text/html; charset=utf-8' }).end(page);
  if (pathname === '/') {
    sendPage(screenPage);
  } else if (pathname === '/prompt') {
    sendJson(currentPrompt(notices));
  } else if (pathname === '/network') {
    const wifi = searchParams.get('wifi');
    if (wifi !== null) Object.assign(network, { wifi, vpn: Boolean(searchParams.get('vpn')) });
    sendJson(network);
  } else if (pathname === '/host') {
    const contentId = searchParams.get('contentId');
    if (contentId) host.contentId = contentId;
    sendJson(host);
  } else if (pathname === '/guide') {
    sendPage(guidePage);
  } else if (pathname === '/guide/texts') {
    sendJson(guideTexts());
  } else if (pathname === '/guide/pushes') {
    sendJson(guidePushes(notices, Number(searchParams.get('after'))));
  } else {
    return false;
  }
  return true;
}
