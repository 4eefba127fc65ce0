import { expect, test, vi } from 'vitest';
import { QoApi } from '@/main/services/facade';
import { getHostType } from './host-type';

test('one lost answer leaves the design app what it is', async () => {
  const ask = vi.spyOn(QoApi, 'appContentId').mockRejectedValueOnce(new Error('timeout'));
  ask.mockResolvedValue('vyx-mobile');
  expect(await getHostType()).toBe('vyx');
  ask.mockRestore();
});
