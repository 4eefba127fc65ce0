import { createLogger } from '@/main/bridge/logger';
import { QoApi } from '@/main/services/facade';

/** The app that this page runs in: the machine app, or the design app. */
export type HostType = 'kws' | 'vyx';

const HOSTS: readonly [prefix: string, type: HostType][] = [
  ['orvel-', 'kws'],
  ['vyx-', 'vyx'],
];

const logger = createLogger('[宿主识别]');
let known: HostType | undefined;

/** Undefined when the native app doesn't answer. The next call asks again. */
export async function getHostType(): Promise<HostType | undefined> {
  if (known) return known;
  try {
    // Asked twice at once: if the only answer were lost, a new printer would seem to be set up already. Asking again later
    // would delay the connection.
    const contentId = await Promise.any([QoApi.appContentId(), QoApi.appContentId()]);
    known = HOSTS.find(([prefix]) => contentId.startsWith(prefix))?.[1];
  } catch (error) {
    logger.warn('appContentId 获取失败，宿主类型走兜底', error);
  }
  return known;
}
