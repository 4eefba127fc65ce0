import { createLogger } from '@/main/bridge/logger';
import { DEVICE_DOMAIN } from '@/main/settings';

const logger = createLogger('[domain2ip]');

/** The LAN address that a machine's host name contains; any other host is returned unchanged. */
export function domain2ip(host: string): string | null {
  if (!host.includes(DEVICE_DOMAIN)) return host;
  try {
    const label = host.replace(`.${DEVICE_DOMAIN}`, '');
    if (label.length !== 8) throw new Error('Invalid domain format');
    if (!/^[\da-f]+$/i.test(label)) throw new Error('Invalid hexadecimal characters');
    return label
      .match(/../g)!
      .map((octet) => Number.parseInt(octet, 16))
      .join('.');
  } catch (error) {
    logger.error('domain2ip conversion error:', error);
    return null;
  }
}
