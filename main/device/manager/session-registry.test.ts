import { expect, test } from 'vitest';
import type { Ext } from '@/ext-framework/contract/ext';
import { type ConnectStatus, SessionRegistry } from './session-registry';

const ext = (instanceId: string) => ({ instanceId }) as Ext;
const status: ConnectStatus = {
  id: '',
  ip: '',
  connected: true,
  localConnected: true,
  cloudConnected: false,
};

test('forgets a device by its cloud id and keeps the one whose id ends alike', () => {
  const registry = new SessionRegistry();
  registry.register('10.0.0.5-42', ext('A:1'));
  registry.register('10.0.0.5-142', ext('B:1'));
  registry.updateStatus('A:1', status);
  registry.removeByDeviceId(' ');
  registry.removeByDeviceId('42');
  expect([...registry.connectedExts.keys()]).toEqual(['10.0.0.5-142']);
  expect(registry.connectStatus).toEqual({});
});

test('a device that has moved is found at its old and its new address, and registered once', () => {
  const registry = new SessionRegistry();
  const moved = ext('A:1');
  registry.register('10.0.0.5-42', moved);
  expect(registry.find('10.0.0.6-42')).toBe(moved);
  registry.register('10.0.0.6-42', moved);
  expect(registry.connectedExts.size).toBe(1);
  expect(registry.find('10.0.0.6-')).toBeUndefined();
});

test('a device that is lost after it has moved is also removed at its old address', () => {
  const registry = new SessionRegistry();
  const moved = ext('A:1');
  registry.register('10.0.0.5-42', moved);
  registry.remove('10.0.0.6-42', moved);
  expect(registry.connectedExts.size).toBe(0);
});

test('keeps one status for each device, whether its serial number was known or not', () => {
  const registry = new SessionRegistry();
  registry.updateStatus('A', status);
  registry.updateStatus('A:1', { ...status, connected: false });
  registry.updateStatus('A:2', status);
  expect(Object.keys(registry.connectStatus)).toEqual(['A:1', 'A:2']);
  expect(registry.latestConnectStatus).toEqual(status);
});
