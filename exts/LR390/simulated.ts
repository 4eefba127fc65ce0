/*
 * Simulates an LR390 on top of the shared laser simulation, adding an exhaust fan, faults of the
 * UV laser, its files and its own answers. The handlers read one shared switches object, so a
 * flipped switch shows in later answers as well as in the report that onSwitch sends. The list at
 * the end offers the machine with new and with old firmware.
 */
import type { Machine } from '@/sim/machines/machine';
import { peripheral } from '@/sim/machines/operations';
import type { MachineWays, SimulatedModel } from '@/sim/machines/simulated-model';
import { laserWays } from '../laser/simulated';

const lensDelays = () => ['small', 'big'].map((lensType) => ({ lensType, para: { openLaserDelay: 0 } }));

/** An ultraviolet laser that frames with a blue one. `edition` holds the fields that only its edition tells. */
export function lr390Ways(machine: Machine, edition: object = {}): MachineWays {
  const ways = laserWays(machine, { side: 200, camera: { x: 0.8, y: -0.5 }, plane: 6 });
  // Object.assign extends the very object of laserWays instead of copying it, so the shared
  // simulation and the code here keep seeing the same switches.
  const switches = Object.assign(ways.switches!, {
    exhaustFan: true,
    costDown: false,
    uvHot: false,
    uvBroken: false,
  });
  const smokingFan = () => ({ state: switches.exhaustFan ? 'install' : 'uninstall' });
  return {
    ...ways,
    // A getter, so that flipping costDown changes the hardware version from 2 to 1 at the next
    // read. Fields of the edition come last and win.
    get info() {
      return { laserPower: [5], laserType: ['UV'], hardwareVersion: switches.costDown ? 1 : 2, ...edition };
    },
    configs: { ...ways.configs, fillLightBrightFront: 138, fillLightBrightBack: 138, laserOffsetUv: 'X0Y0' },
    files: {
      '3/local_ir.txt': '100 100 0.0\n',
      '3/local_ir_S.json': '{"S":120,"L":35,"F":125}',
      '3/fl_calib_BIG_BLUE.json': '{"rotate":false}',
    },
    switches,
    // Expects the switch to hold its new value already: exhaustFan true is reported as DEVICE_ADD.
    // Switching uvHot off reports nothing, while switching uvBroken off reports the recovery.
    onSwitch(name) {
      ways.onSwitch?.(name);
      const alarm = (type: string) => machine.report({ level: 'error', module: 'LASER_HEAD', type });
      if (name === 'exhaustFan')
        machine.notice('SMOKING_FAN', switches.exhaustFan ? 'DEVICE_ADD' : 'DEVICE_REMOVE');
      if (name === 'uvHot' && switches.uvHot) alarm('TMP_HIGH');
      if (name !== 'uvBroken') return;
      if (switches.uvBroken) alarm('ELEMENT_ABNORMAL');
      else machine.notice('LASER_HEAD', 'ELEMENT_RECOVER');
    },
    calls: {
      new: {
        ...ways.calls?.new,
        'POST /motion_control/paramter': lensDelays,
        'GET /peripheral/param': (_, { params }) =>
          params.type === 'smoking_fan' ? smokingFan() : peripheral(machine, params.type),
        'GET /laser-head/parameter': () => ({ data: { blue_laser_temp: 30 } }),
      },
      old: {
        ...ways.calls?.old,
        'POST /peripheral/motion_control': lensDelays,
        'GET /peripheral/smoking_fan': smokingFan,
      },
    },
  };
}

const lr390: SimulatedModel = {
  name: 'Tarvo Max UV',
  deviceCode: 'LR390-CLASS-1',
  sn: 'LR390SIM0090',
  cloudId: '880090',
  firmware: '40.59.012.00.ht0',
  protocol: 'new',
  lidSensors: ['MCU', 'RK3562'],
  // Passes on the machine alone, so the edition stays empty here.
  createWays: (machine) => lr390Ways(machine),
};

export const simulated: SimulatedModel[] = [
  lr390,
  {
    ...lr390,
    name: 'Tarvo Max UV, old firmware',
    deviceCode: 'LR390',
    sn: 'LR390SIM0091',
    cloudId: '880091',
    firmware: '40.59.007.00.ht0',
    protocol: 'old',
  },
];
