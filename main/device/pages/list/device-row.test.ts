import { expect, test } from 'vitest';
import type { DeviceItem } from '../../list/device-item';
import { nameInList, tellApart } from './device-row';

test('of machines that look the same in the list each shows the end of its serial number', () => {
  const machine = (deviceCode: string, deviceName: string, sn: string) =>
    ({ deviceCode, deviceName, sn }) as DeviceItem;
  const machines = [
    machine('LR360', 'Tarvo', 'LR360A0001'),
    machine('LR360', 'Tarvo ', 'LR360A0002'),
    machine('LR360', 'Workshop', 'LR360A0003'),
    machine('LR380', 'Tarvo', 'LR380A0004'),
    machine('LR390', 'UV', 'LR390A0005'),
    machine('LR390-CLASS-4', 'UV', 'LR390A0006'),
  ];
  const names = machines.map((item) => nameInList(item, machines));
  expect(names).toEqual(['Tarvo (0001)', 'Tarvo (0002)', 'Workshop', 'Tarvo', 'UV (0005)', 'UV (0006)']);
  // A text about a machine doesn't show its model, and its name may be newer than the list's.
  const tell = (name: string, snCode: string) => tellApart({ name, snCode }, machines);
  expect([tell('Tarvo', 'LR380A0004'), tell('Workshop', 'LR360A0001')]).toEqual([
    'Tarvo (0004)',
    'Workshop (0001)',
  ]);
  expect(tell('Workshop', 'LR360A0003')).toBe('Workshop');
  // Some firmware sends the serial number as a number. This must not make an alarm fail.
  expect(tellApart({ name: 'Tarvo', snCode: 360_002 as never }, machines)).toBe('Tarvo (0002)');
});
