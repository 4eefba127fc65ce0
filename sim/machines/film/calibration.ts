import { readFile, writeFile } from 'node:fs/promises';
import { promisify } from 'node:util';
import { gzip } from 'node:zlib';
import { writeTar } from '../../phone/archives';
import type { Machine } from '../machine';
import { command, type MachineCalls } from '../request';

const PICTURES = 'caliPic.tar.gz';
const MARKS = 'marks.json';

/** For each step: the notice that the pattern is on film and photographed, and how far off its marks are. */
const patterns: Record<string, { notice: string; marks: Record<string, number> }> = {
  CamCali: { notice: 'CALI_CAM_FINISHED', marks: { X: 0.12, Y: -0.05 } },
  nozzle: { notice: 'CALI_NOZ_FINISHED', marks: {} },
  StepCali: { notice: 'CALI_STEP_DIR_FINISHED', marks: { stepper: 0.998 } },
  WhiteYCali: { notice: 'CALI_WHITE_YDIR_FINISHED', marks: { dirY: 0.1 } },
  PhysCali: { notice: 'CALI_PHYS_FINISHED', marks: { phyLeft: 3, phyRight: 5 } },
  XDirCali: { notice: 'CALI_XDIR_FINISHED', marks: { colorC: 2, colorW: -1 } },
};

/** The printer's share of the calibration of its heads. The app's algorithm kit reads the marks in its pictures. */
export function simulateCalibration(machine: Machine, assertReady = () => {}) {
  const switches = {
    /** How many cleanings the nozzles need until they are free. */
    blockedNozzles: 0,
  };
  let isRunning = false;
  let timer: NodeJS.Timeout | undefined;

  function begin(): object {
    if (!isRunning) assertReady();
    isRunning = true;
    return {};
  }

  /** The last order counts. The first one begins a calibration, too. */
  function order(notice: string, carryOut: () => unknown) {
    begin();
    clearTimeout(timer);
    timer = setTimeout(async () => {
      await carryOut();
      machine.notice('CALIBRATE', notice, {});
    }, machine.times.job / 25);
    return {};
  }

  /** No two printers are assembled alike. */
  function marksOf(marks: Record<string, number>) {
    const share = Number(/\d+$/.exec(machine.model.sn)?.[0] ?? 0) / 1000;
    return Object.fromEntries(Object.entries(marks).map(([name, value]) => [name, value * (1 + share)]));
  }

  async function photograph(marks: object) {
    const [picture, tar, archive] = [MARKS, 'caliPic.tar', PICTURES].map((name) =>
      machine.files.path(3, name),
    );
    await writeFile(picture!, JSON.stringify(marks));
    await writeTar([{ name: MARKS, file: picture! }], tar!);
    await writeFile(archive!, await promisify(gzip)(await readFile(tar!)));
  }

  function end() {
    clearTimeout(timer);
    isRunning = false;
  }

  const calls: MachineCalls = {
    'POST /calibration/start': command(begin),
    'POST /calibration/print': command((_, { data }) => {
      const pattern = patterns[data.action];
      if (!pattern) return {};
      return order(pattern.notice, () =>
        photograph({ ...marksOf(pattern.marks), isBlocked: switches.blockedNozzles > 0 }),
      );
    }),
    'POST /calibration/update': command((_, { data: { action, value } }) => {
      const known = machine.configs.printerCali as object | undefined;
      machine.configs.printerCali = { ...known, [action]: value };
      return {};
    }),
    'POST /calibration/complete': command(() => {
      end();
      return {};
    }),
  };

  return {
    calls,
    switches,
    get isRunning() {
      return isRunning;
    },
    /** A cleaning of the heads that belongs to the calibration. */
    clean: () =>
      order('CALI_CLEAN_HEAD_END', () => {
        switches.blockedNozzles = Math.max(0, switches.blockedNozzles - 1);
      }),
    /** Somebody has opened the lid, or the printer can't go on. */
    interrupt() {
      if (!isRunning) return;
      end();
      machine.notice('CALIBRATE', 'CALI_STOPPED', {});
    },
  };
}
