import type { CloudDevice, CloudDevices, DeviceRequestEnvelope } from '../cloud/devices';
import type { CloudUser } from '../cloud/state';
import type { Machine, Report } from './machine';
import { newCallsOf } from './new-calls';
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
  BOARDS: '/boards/alarm',
  ACCESSORIES: '/parts/status',
};

export function topicOf({ ways }: Machine, { module, type }: Report): string | undefined {
  if (type === 'MODE_CHANGE' && module === 'STATUS_CONTROLLER') return '/work/mode';
  return ways.topics?.[module] ?? TOPICS[module];
}

/** The machine's last reports, as the cloud keeps them. */
export const lastReportsOf = (machine: Machine) =>
  machine.ways.lastReports?.() ?? {
    '/device/info': { info: machineInfo(machine) },
    '/device/status': { info: runningStatus(machine) },
    '/device/config': { info: readConfigs(machine) },
    '/machine_lock/status': { type: machine.switches.keyInserted ? 'CLOSE' : 'OPEN' },
  };

/** A request as the cloud passes it on. */
export const askByCloud = (
  machine: Machine,
  { method, path, params, data }: Omit<DeviceRequestEnvelope, 'deviceID' | 'transactionId'>,
) => runCall(machine, newCallsOf(machine), { method, path: path.replace(/^\/v1\//, '/'), params, data });

function describe(machine: Machine) {
  const { model, name, address } = machine;
  return {
    domain: address,
    deviceCode: model.deviceCode,
    deviceName: name,
    sn: model.sn,
    firmwareVersion: machine.firmware.version,
    wifi: 'Workshop',
    attribute: lastReportsOf(machine),
  };
}

/** Binds a machine to its owner's account and keeps it in the cloud while its switch says so. */
export function joinCloud(machine: Machine, devices: CloudDevices, owner: CloudUser): void {
  const { cloudId: id, sn } = machine.model;
  const device: CloudDevice = {
    id,
    describe: () => describe(machine),
    request: (envelope) => askByCloud(machine, envelope),
  };
  const join = () => {
    // The owner may have unbound the machine from the app, or somebody else have bound it.
    if (!devices.has(id)) devices.bind(device, owner);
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
    const { frameOf } = machine.ways;
    if (frameOf) {
      const own = frameOf(data);
      if (own) devices.forward(id, { type: 'request', method: 'REPORT', version: '2.0', data: own });
      return;
    }
    const url = topicOf(machine, data);
    if (url) devices.forward(id, { type: 'request', method: 'REPORT', url, data });
  });
}
