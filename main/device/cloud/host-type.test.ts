/*
 * Lets the first of the two simultaneous questions fail and expects the prefix of the other answer
 * to decide the type.
 */
import { expect, test, vi } from 'vitest';
import { QoApi } from '@/main/services/facade';
import { getHostType } from './host-type';

test('the design app is recognised, though the phone’s first answer is lost', async () => {
  const ask = vi.spyOn(QoApi, 'appContentId').mockRejectedValueOnce(new Error('timeout'));
  ask.mockResolvedValue('vyx-mobile');
  expect(await getHostType()).toBe('vyx');
  ask.mockRestore();
});
