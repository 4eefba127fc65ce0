import { createLogger } from '@/main/bridge/logger';
import { QoApi } from '@/main/services/facade';

/** The app around this page: the machine app, or the design app. */
export type HostType = 'kws' | 'vyx';

const HOSTS: readonly [prefix: string, type: HostType][] = [
  ['orvel-', 'kws'],
  ['vyx-', 'vyx'],
];

const logger = createLogger('[宿主识别]');
let known: HostType | undefined;

/** Nothing when the native app does not tell; it is asked again the next time. */
export async function getHostType(): Promise<HostType | undefined> {
  if (known) return known;
  try {
    // For one lost answer a new printer would pass for one that is set up. A second question later would hold up who connects.
    const contentId = await Promise.any([QoApi.appContentId(), QoApi.appContentId()]);
    known = HOSTS.find(([prefix]) => contentId.startsWith(prefix))?.[1];
  } catch (error) {
    logger.warn('appContentId 获取失败，宿主类型走兜底', error);
  }
  return known;
}
