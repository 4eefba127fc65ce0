import type { CloudDevice, CloudDevices } from '../cloud/devices';
import type { CloudUser } from '../cloud/state';
import type { Machine, Report } from './machine';
import { newCalls } from './new-calls';
import { machineInfo, readConfigs, runningStatus } from './operations';
import { runCall } from './request';

/** Under which topic the cloud passes a module's reports on. */
const TOPICS: Record<string, string> = {
  STATUS_CONTROLLER: '/device/status',
  WORK_RESULT: '/work/result',
  DEVICE_CONFIG: '/device/config',
  MACHINE_INFO: '/device/info',
  MACHINE_LOCK: '/machine_lock/status',
  GAP: '/gap/status',
  LASER_HEAD: '/laser_head/value',
  CAMERA: '/camera/alarm',
  BOARDS: '/boards/alarm',
  MOTOR_DRIVER: '/u_axis/alarm',
  MOTOR_ALL: '/z_axis/alarm',
  GYRO_SENSOR: '/gyro/alarm',
  FIRE_RECOGNITION: '/fire/alarm',
};

function topicOf({ module, type }: Report): string | undefined {
  return type === 'MODE_CHANGE' && module === 'STATUS_CONTROLLER' ? '/work/mode' : TOPICS[module];
}

function describe(machine: Machine) {
  const { model, name, address, switches } = machine;
  return {
    domain: address,
    deviceCode: model.deviceCode,
    deviceName: name,
    sn: model.sn,
    firmwareVersion: model.firmware,
    wifi: 'Workshop',
    attribute: {
      '/device/info': { info: machineInfo(machine) },
      '/device/status': { info: runningStatus(machine) },
      '/device/config': { info: readConfigs(machine) },
      '/machine_lock/status': { type: switches.keyInserted ? 'CLOSE' : 'OPEN' },
    },
  };
}

/** Binds a machine to its owner's account and keeps it in the cloud while its switch says so. */
export function joinCloud(machine: Machine, devices: CloudDevices, owner: CloudUser): void {
  const { cloudId: id, sn } = machine.model;
  const device: CloudDevice = {
    id,
    describe: () => describe(machine),
    request: ({ method, path, params, data }) =>
      runCall(machine, newCalls, { method, path: path.replace(/^\/v1\//, '/'), params, data }),
  };
  const join = () => {
    // The owner may have unbound the machine from the app.
    if (!devices.find(owner, id)) devices.bind(device, owner);
    devices.setOnline(id, true);
  };
  join();
  devices.keepToken(owner, { deviceId: id, sn, permanentToken: machine.admission.setUp(owner.uuid) });
  machine.on('switched', (name) => {
    if (name !== 'cloud' && name !== 'power') return;
    if (machine.isOn('cloud')) join();
    else devices.setOnline(id, false);
  });
  machine.on('report', (data) => {
    const url = topicOf(data);
    if (url) devices.forward(id, { type: 'request', method: 'REPORT', url, data });
  });
}
