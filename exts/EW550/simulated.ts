/*
 * Builds a simulated press: `pressWays` makes the state and the request handlers of one machine,
 * and `simulated` lists the model with it. The handlers share one `status`, which changes only
 * through `setStatus`, so each change also sends its notice. Settings and materials are written
 * first and announced afterwards. The upgrade and the calibration report back through callbacks,
 * and when they end, `rest` derives the status from the switches.
 */
import { pickFields } from '@/common/plain-data';
import { MACHINES_PORT } from '@/sim/machines/control-server';
import type { Machine } from '@/sim/machines/machine';
import { leaveOff, machineInfo } from '@/sim/machines/operations';
import { createCalibration } from '@/sim/machines/press/calibration';
import { createFont } from '@/sim/machines/press/font';
import { createMaterials } from '@/sim/machines/press/materials';
import { createUpgrade } from '@/sim/machines/press/upgrade';
import { command, MachineRefusal } from '@/sim/machines/request';
import type { MachineWays, SimulatedModel } from '@/sim/machines/simulated-model';
import type { UpgradeProgress } from '../cloud-reports/cloud-frames';
import type { MachineSettings } from './ew550-ext';
import type { Ew550Status } from './work-status';

/** How long the press takes after its sign-in until its first reports, and until it accepts orders, in ms. */
const BACK_MS = 300;
const BOOT_MS = 1500;

function pressWays(machine: Machine): MachineWays {
  const switches = {
    pressing: false,
    overheated: false,
    fontBusy: false,
    fontReportLost: false,
    distanceNotFound: false,
  };
  const settings: MachineSettings = { language: 'EN', temperatureUnit: 'C', paramChangeConfirm: false };
  let status: Ew550Status = { workStatus: 'P_IDLE' };
  // Replaces the status as a whole, so the `upgrade` of an earlier state is gone unless `next`
  // carries it. It is stored before the notice, so a reader during the notice sees the new state.
  const setStatus = (next: Ew550Status) => {
    status = next;
    machine.notice('PRESS', 'STATUS', status);
  };
  // An overheated press outranks a pressing one: with both switches on, P_WORKING is worked out
  // first and then replaced by P_ERROR.
  const rest = () => {
    const workStatus = switches.pressing ? 'P_WORKING' : 'P_IDLE';
    setStatus({ workStatus: switches.overheated ? 'P_ERROR' : workStatus });
  };
  /** While it is busy, the press refuses every order. */
  function assertFree(): void {
    // P_BOOT and P_ERROR are refused too, as only P_IDLE passes.
    if (status.workStatus !== 'P_IDLE') throw new MachineRefusal(503, `the press is at ${status.workStatus}`);
  }
  const readInfo = () => ({ ...machineInfo(machine), ...settings });
  const tellInfo = () => machine.notice('MACHINE_INFO', 'VALUE_CHANGE', readInfo());
  const materials = createMaterials(machine);
  const tellMaterials = () => machine.notice('DEVICE_CONFIG', 'VALUE_CHANGE', materials.read());
  const font = createFont(machine, switches);
  // A call without progress means the end. It goes to `rest` and not straight to P_IDLE, so a
  // press that overheated meanwhile shows P_ERROR.
  const upgrade = createUpgrade(machine, (progress?: UpgradeProgress) =>
    progress ? setStatus({ workStatus: 'P_UPGRADE', upgrade: progress }) : rest(),
  );
  const calibration = createCalibration({
    switches,
    // A function, as `status` is reassigned; a plain value would stay at the first P_IDLE.
    state: () => status.workStatus,
    leaveOff: (end) => leaveOff(machine, end),
    tell: (step) => machine.notice('VACUUM_DISTANCE', 'STEP', step),
    setTesting: (isTesting) => (isTesting ? setStatus({ workStatus: 'P_TESTING' }) : rest()),
  });

  // Kept so that the next power switch can cancel a pending boot; an old timer would otherwise end
  // the new boot too early, or wake a press that is off.
  let booting: NodeJS.Timeout | undefined;

  const describe = () =>
    structuredClone({
      '/device/info': { info: readInfo() },
      '/device/status': { info: status },
      '/device/config': { info: materials.read() },
    });
  // Renewed at a report only while the cloud is on, so during an outage it keeps the older state.
  // `describe` clones, so later changes don't reach it.
  let heard: ReturnType<typeof describe> | undefined;
  const tellAll = () => {
    tellInfo();
    tellMaterials();
    setStatus(status);
  };
  machine.on('report', () => {
    if (machine.isOn('cloud')) heard = describe();
  });

  return {
    /** The cloud keeps the last reports of the press. After a restart the press sends them all again, a moment later. */
    lastReports: () => (heard ??= describe()),
    info: {
      // The press only shows its address on its own screen.
      ip: undefined,
      get firmware() {
        const { version } = machine.firmware;
        return { package_version: version, version: { masterApp: version } };
      },
      materialFontSize: 32,
      fontSizeLatched: false,
    },
    configs: materials.initial(),
    switches,
    status: () => status,
    // The aborts come before P_BOOT: if one of them ended through `rest`, it would overwrite the
    // boot state. Without power the press stays at P_BOOT, as no timer is set.
    onSwitch(name) {
      if (name === 'pressing') rest();
      if (name === 'power') {
        calibration.abort();
        upgrade.abort();
        clearTimeout(booting);
        setStatus({ workStatus: 'P_BOOT' });
        if (machine.switches.power) booting = setTimeout(rest, BOOT_MS);
      }
      // After power on, these reports at 300 ms still say P_BOOT; `rest` follows at 1500 ms.
      if (name === 'power' || name === 'cloud') setTimeout(tellAll, BACK_MS);
      if (name !== 'overheated') return;
      const info = { code: 'P_OVERHEAT', isRaised: switches.overheated };
      machine.report({ level: 'error', module: 'PRESS_ALARM', type: 'ALARM', info });
      rest();
    },
    topics: {
      PRESS: '/device/status',
      PRESS_ALARM: '/device/alarm',
      FONT: '/device/font',
      VACUUM_DISTANCE: '/device/vacuum-distance-calibration',
    },
    hasOwnCallsOnly: true,
    calls: {
      new: {
        ...font.calls,
        'POST /device/machineInfo': () => ({ info: readInfo() }),
        'PUT /device/machineInfo': command((_, { data }) => {
          if (data.deviceName) machine.name = data.deviceName;
          Object.assign(settings, pickFields(data, Object.keys(settings)));
          tellInfo();
          return {};
        }),
        'POST /device/configs': () => materials.read(),
        'PUT /device/configs': command((_, { data: { fontSeq, ...write } }) => {
          // Both checks come before the write, so a refused order leaves the materials as they
          // were. `fontSeq` is split off and is not written with them.
          assertFree();
          font.check(fontSeq);
          materials.write(write);
          tellMaterials();
          return {};
        }),
        'POST /update/firmware': command((_, { data }) => {
          // A further start during an upgrade gets past this check, where `assertFree` alone would
          // answer 503.
          if (status.workStatus !== 'P_UPGRADE') assertFree();
          upgrade.start(data.url);
        }),
        'POST /device/vacuum-distance-calibration': command((_, { data }) => calibration.take(data)),
        'POST /device/log': () => {
          // Only the digits at the end change: an address ending in .57 becomes one ending in .1.
          const room = machine.address.replace(/\d+$/, '1');
          const url = `http://${room}:${MACHINES_PORT}/machines/${machine.model.sn}/press-log.json`;
          return { info: { url } };
        },
        'POST /device/reset-factory': command(() => {
          assertFree();
          Object.assign(machine.configs, materials.initial());
          font.reset();
          tellMaterials();
          return { info: { result: 'success' } };
        }),
      },
    },
  };
}

/**
 * `createWays` is handed over uncalled. Each call makes its own switches, settings and status, so
 * machines don't share them.
 */
export const simulated: SimulatedModel[] = [
  {
    name: 'EW550',
    deviceCode: 'EW550',
    sn: 'EW550SIM0010',
    cloudId: '880010',
    firmware: '1.0.12',
    createWays: pressWays,
  },
];
