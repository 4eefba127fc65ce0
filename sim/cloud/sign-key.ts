import { createHmac } from 'node:crypto';

/** The key by which machines know that the cloud has signed a user in. */
export function signKey(userId: string): string {
  return createHmac('sha256', 'simulated cloud').update(userId).digest('hex');
}
