import { expect, test } from 'vitest';
import { mapAllDeviceInfo, mapMachineInfo } from './answers';

test('the cloud tells the addresses of the machine as the machine does', () => {
  const info = {
    firmware: { package_version: '40.41.018' },
    ip: { 'wlan0-ip': '10.0.0.7', 'usb0-ip': '', 'eth0-0-ip': '' },
  };
  const addresses = { ip: '10.0.0.7', usbIp: '', ethIp: '' };
  expect(mapMachineInfo('fennow')(info)).toMatchObject(addresses);
  const copy = { attribute: { '/device/info': { info } } };
  expect(mapAllDeviceInfo('fennow')(copy).deviceInfo).toMatchObject(addresses);
});

test('firmware without a version of the whole has that of its laser service', () => {
  const info = { firmware: { zerore_d3_uradirazedaz: '40.41.018' } };
  expect(mapMachineInfo('fennow')(info).version).toBe('40.41.018');
});
