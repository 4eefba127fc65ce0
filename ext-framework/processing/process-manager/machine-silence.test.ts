import { expect, test, vi } from 'vitest';
import { EventEmitter } from '@/common/events';
import { UnansweredError } from '../delivery/job-requests';
import { MachineSilence } from './machine-silence';

test('a machine that has fallen silent without a link is asked as soon as there is one', async () => {
  const ext = Object.assign(new EventEmitter(), { connected: false, logError() {} });
  const ask = vi.fn(async () => undefined);
  const silence = new MachineSilence(ext as never, ask);
  const order = () => Promise.reject(new UnansweredError('lost'));
  await expect(silence.listen(order)).rejects.toThrow();
  expect([silence.isSilent.value, ask.mock.calls.length]).toEqual([true, 0]);
  ext.connected = true;
  ext.emit('connected');
  await vi.waitFor(() => expect(silence.isSilent.value).toBe(false));
});
