/*
 * Builds a list of steps that check the supplies, move the axes, measure the height and print a
 * nozzle pattern, each started on its own. The steps that move something or print run through
 * `runMove`, which hands them a signal and brings the device state up to date afterwards. The two
 * checks and the reading of the file run without it. Steps share no variables here, but the note
 * of the seventh says that it relies on the height cached by the sixth.
 */
import { uploadPrxFileAndStartPrint } from '../calibration/calibration-print';
import { checkWasteTank } from '../checks/supplies';
import type { UvPrinterExt } from '../device/uv-printer-ext';
import { readNozzleFile } from '../inspection/nozzle-files';
import { PalletKind } from '../model/hardware';
import { Z_ZERO } from '../model/limits';
import { AXIS_MOVE_SPEED } from '../model/open-constants';
import { absoluteMoveAndWait, moveToMeasureXPos } from '../motion/absolute-move';
import { printZAxisLiftHeight, scanZAxisLiftHeight } from '../motion/lift-height';
import { runMove } from './run-move';
import { done, failed, type Step } from './use-steps';

/**
 * The `Record` type makes the compiler demand a text for every kind of plate, so a new kind can't
 * be forgotten here.
 */
const palletTexts: Readonly<Record<PalletKind, string>> = {
  [PalletKind.UNKNOWN]: '未知 / 未安装 (UNKNOWN=0)',
  [PalletKind.BIG]: '大底板 (BIG=1)',
  [PalletKind.SMALL]: '小底板 (SMALL=2)',
  [PalletKind.DTG]: 'DTG 底板 (DTG=3)',
};

/** The single steps of a nozzle inspection, without its checks. */
export const nozzleSteps = (ext: UvPrinterExt, patternFile: () => string): Step[] => [
  {
    id: 'wasteCheck',
    index: '①',
    title: '废墨盒检测',
    async run() {
      // If the tanks can't be read, this doesn't throw: the missing data comes back as the reason
      // `abnormal`.
      const waste = await checkWasteTank(ext);
      return waste.pass ? done('废墨盒正常') : failed(`废墨盒异常：${waste.reason}`);
    },
  },
  {
    id: 'plateCheck',
    index: '②',
    title: '底板状态检测',
    note: 'getPeripheralStatus.pallet',
    async run() {
      const pallet = await ext.getCurrentPallet();
      return { success: pallet !== PalletKind.UNKNOWN, message: palletTexts[pallet] };
    },
  },
  {
    id: 'yzHome',
    index: '③',
    title: '平板 Y + Z 归位',
    note: 'PLATE_HORIZONTAL=y, PLATE_VERTICAL=z；X 轴不归（留给测高）',
    run: () =>
      runMove(ext, async (signal) => {
        // Z is awaited before Y starts, so the two moves never overlap. X stays where it is, as
        // the height measurement takes care of it.
        await absoluteMoveAndWait(ext, { z: Z_ZERO, f: AXIS_MOVE_SPEED.z }, signal);
        await absoluteMoveAndWait(ext, { y: 0, f: AXIS_MOVE_SPEED.y }, signal);
        return done('已归位到 (y=0, z=0)');
      }),
  },
  {
    id: 'zZero',
    index: '④',
    title: 'Z 轴归零',
    note: '测高内部会自动做',
    run: () =>
      runMove(ext, async (signal) => {
        await absoluteMoveAndWait(ext, { z: Z_ZERO, f: AXIS_MOVE_SPEED.z }, signal);
        return done('已归零到 z=0');
      }),
  },
  {
    id: 'measureX',
    index: '⑤',
    title: 'X 轴移到 measureXPos',
    note: '测高内部会自动做',
    run: () =>
      runMove(ext, async (signal) => {
        await moveToMeasureXPos(ext, AXIS_MOVE_SPEED.x, signal);
        return done(`已移到 measureXPos=${ext.deviceInfo.measureXPos ?? '--'}`);
      }),
  },
  {
    id: 'scanMeasure',
    index: '⑥',
    title: 'Z 轴扫描测高',
    note: 'scanStart z-measure → 返回 z_coord',
    run: () =>
      runMove(ext, async (signal) => {
        // The notes of the two steps before say that a measurement does their moves itself. This
        // call passes `skipPrepare`, so don't count on that here.
        const { z_coord, is_detect, sta } = await scanZAxisLiftHeight(ext, { skipPrepare: true, signal });
        return done(`z_coord=${z_coord}, is_detect=${is_detect}, sta=${sta}`);
      }),
  },
  {
    id: 'liftPrint',
    index: '⑦',
    title: 'Z 轴落到打印位',
    note: 'z_coord + zValueOffset，依赖 ⑥ 缓存',
    run: () =>
      runMove(ext, async (signal) => {
        await printZAxisLiftHeight(ext, { signal });
        return done('已落到打印位（z_coord + zValueOffset）');
      }),
  },
  {
    id: 'readFile',
    index: '⑧',
    title: '读取 PRX 资源',
    async run() {
      // The name is asked for when the step runs, not when the list is built, so a choice changed
      // in between takes effect.
      const file = patternFile();
      const { size, type } = await readNozzleFile(ext, file);
      return done(`已读取 ${file}（${size}B, ${type}）`);
    },
  },
  {
    id: 'uploadPrint',
    index: '⑨',
    title: '上传并启动校准打印',
    run: () =>
      runMove(ext, async (signal) => {
        const file = patternFile();
        // The file is read again here, so the eighth step needn't have run before.
        const pattern = await readNozzleFile(ext, file);
        const result = await uploadPrxFileAndStartPrint(ext, pattern, { printNum: 1, signal });
        if (result.success) return done(`已打印 ${file}`);
        // Missing parts are dropped together with their separator: a code "E1" without a detail
        // gives "E1", with one "E1 / detail".
        return failed([result.code, result.detail].filter(Boolean).join(' / '));
      }),
  },
];
