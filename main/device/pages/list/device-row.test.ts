import { expect, test } from 'vitest';
import type { DeviceItem } from '../../list/device-item';
import { nameInList } from './device-row';

test('of machines that look the same in the list each shows the end of its serial number', () => {
  const machine = (deviceCode: string, deviceName: string, sn: string) =>
    ({ deviceCode, deviceName, sn }) as DeviceItem;
  const machines = [
    machine('LR360', 'Tarvo', 'LR360A0001'),
    machine('LR360', 'Tarvo', 'LR360A0002'),
    machine('LR360', 'Workshop', 'LR360A0003'),
    machine('LR380', 'Tarvo', 'LR380A0004'),
  ];
  const names = machines.map((item) => nameInList(item, machines));
  expect(names).toEqual(['Tarvo (0001)', 'Tarvo (0002)', 'Workshop', 'Tarvo']);
});
