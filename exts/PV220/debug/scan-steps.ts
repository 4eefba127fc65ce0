/*
 * Splits the capture of a plate into steps that can be run one at a time, from the availability
 * check to the finished picture. The detected plate is kept in `plate`, and the scan mode follows
 * from it; the double measurement, the scan and the writing of the configuration throw until that
 * mode is known. Both measuring steps leave their result in `lastHeight`, which is returned with
 * the steps. Whatever moves the head runs through `runMove`, so it can't start while another move
 * is under way.
 */
import { type Ref, ref } from 'vue';
import { isPalletInstalled } from '../checks/plates';
import type { UvPrinterExt } from '../device/uv-printer-ext';
import { SCAN_MOVE_SPEED } from '../model/open-constants';
import { DEFAULT_OUTPUT_PATH } from '../scan/config-manager';
import { CisProcessMode, CisScanMode } from '../scan/scan-modes';
import { type PlateChoice, palletLabels, scanEntryOf } from './plate-choice';
import { runMove } from './run-move';
import { done, failed, type Step } from './use-steps';

export interface ScanStep extends Step {
  /** The name of this step on a desktop. */
  desktop: string;
  /**
   * The chain of calls behind the step, as plain text. Nothing ties it to `run`, so change both
   * together.
   */
  calls: string;
  /**
   * Tells beforehand that the step doesn't fit the present plate. `run` has to check for itself
   * all the same, as the plate may change.
   */
  isRefused?(): boolean;
}

export interface LastHeight {
  z_coord: number;
  sta: number;
}

const POSITION_DELAY = 500;

/** The single steps of a capture of the plate. */
export function useScanSteps(
  ext: UvPrinterExt,
  plate: PlateChoice,
): { steps: ScanStep[]; lastHeight: Ref<LastHeight | undefined> } {
  const { cisScanManager: manager, deviceControl } = ext;
  const lastHeight = ref<LastHeight>();
  const { LARGE_BOARD } = CisScanMode;

  const steps: Omit<ScanStep, 'index'>[] = [
    {
      id: 'deviceAvail',
      title: '设备可用性校验',
      note: 'DeviceAction.SCAN',
      desktop: 'isDeviceAvailable',
      calls: 'deviceControl.isDeviceAvailable',
      async run() {
        if (deviceControl.isDeviceAvailable('scan')) return done('设备空闲，可扫描');
        return failed(`设备不可用：action=scan，当前 status=${ext.deviceInfo.currentStatus || '--'}`);
      },
    },
    {
      id: 'boardDetect',
      title: '底板检测 + 自动推导 scanMode',
      note: 'getCurrentPallet → updateScanMode',
      desktop: 'checkBoardDetection',
      calls: 'getCurrentPallet → checkBoardDetection → cisScanManager.updateScanMode',
      async run() {
        const pallet = await ext.getCurrentPallet();
        // Has to come before the next line, as `scanMode` is computed from this value and would
        // otherwise still belong to the previous plate. BIG and DTG both lead to LARGE_BOARD,
        // UNKNOWN to no mode.
        plate.pallet.value = pallet;
        const [name, mode] = [`pallet=${palletLabels[pallet]}`, plate.scanMode.value];
        if (!mode) return failed(`未检测到有效底板（${name}），请先安装大/小底板`);
        // The manager's mode is updated only after this second check. `plate` keeps the detected
        // plate even if the check fails.
        if (!(await isPalletInstalled(ext))) return failed(`${name}，但 checkBoardDetection 未通过`);
        await manager.updateScanMode(mode);
        return done(`${name} → scanMode=${mode}（已落盘 cisParaConfig.json）`);
      },
    },
    {
      id: 'laserMeasure',
      title: '激光测距（独立能力验证）',
      note: 'scanStart z-measure → z_coord',
      desktop: 'scanZAxisLiftHeight',
      calls: 'deviceControl.scanZAxisLiftHeight',
      run: () =>
        runMove(ext, async (signal) => {
          const found = await deviceControl.scanZAxisLiftHeight(undefined, false, undefined, { signal });
          // Leaves `lastHeight` as it was, so an earlier height survives a failed measurement
          // here, unlike in the double measurement.
          if (!found) return failed('激光测距失败：scanZAxisLiftHeight 返回 null');
          const { z_coord, sta, is_detect } = found;
          lastHeight.value = { z_coord, sta };
          return done(`z_coord=${z_coord}, sta=${sta}, is_detect=${is_detect}`);
        }),
    },
    {
      id: 'cleanDir',
      title: '清理 input / output 目录',
      note: 'getBoardBgImg 头部防脏',
      desktop: 'getBoardBgImg',
      calls: 'cisScanManager.clearInputPath → clearOutputPath',
      async run() {
        // Pictures of an earlier run could otherwise be mixed with the new ones, or an old result
        // be taken for the new one.
        await manager.clearInputPath();
        await manager.clearOutputPath();
        return done(`已清理 ${ext.cisScanResPath}/input/ 与 output/`);
      },
    },
    {
      id: 'boardZero',
      title: '底板机械寻零检测',
      note: 'checkBoardZeroDetection',
      desktop: 'checkBoardZeroDetection',
      calls: 'deviceControl.checkBoardZeroDetection',
      run: () =>
        runMove(ext, async () => {
          // Success means just that the call didn't throw; its findings have to be looked up in
          // the log.
          await deviceControl.checkBoardZeroDetection();
          return done('寻零检查已完成（见日志）');
        }),
    },
    {
      id: 'doubleMeasure',
      title: '大底板双测高（仅 BIG 底板）',
      note: '小底板自动跳过',
      desktop: 'performBoardHeightMeasurementOnly',
      calls: 'scanEngine.performHeightMeasurementOnly → performAxisMove → performHeightMeasurementOnly',
      isRefused: () => plate.scanMode.value !== LARGE_BOARD,
      async run() {
        const mode = plate.requireMode();
        if (mode !== LARGE_BOARD) return failed(`当前底板为 ${mode}，仅大底板需要双测高`);
        // Cleared first, so that a failed or stopped measurement doesn't leave an older height
        // that looks current.
        lastHeight.value = undefined;
        // The same signal goes to the manager's task, so an abort reaches the measurement as well
        // as the stop in `runMove`.
        const [first, second] = await runMove(ext, (signal) =>
          manager.runTask(() => manager.measureBothPlaces(scanEntryOf(mode).movePos), signal),
        );
        // The second place counts: heights of 12 and 14 leave 14. This step reads no `sta`, so 0
        // is filled in.
        lastHeight.value = { z_coord: second.z_coord, sta: 0 };
        return done(`双测高完成：first=${first.z_coord} second=${second.z_coord}`);
      },
    },
    {
      id: 'multiScan',
      title: '多点扫描循环',
      note: 'move + measure + z-to-scan + scanXPlane + saveScanImage',
      desktop: 'processBoardScanByMode',
      calls: 'scanEngine.performMultiPositionScan',
      async run() {
        // Asked for outside `runMove`, so an unknown plate ends the step before anything moves.
        const scanMode = plate.requireMode();
        // These are the built-in positions; a calibration stored in the printer isn't used here.
        const { movePos, scanPara } = scanEntryOf(scanMode);
        const engine = manager.getScanEngine();
        const imagePathPrefix = engine.getImagePathPrefix();
        const scan = {
          ...{ positions: movePos, scanMode, scanParams: engine.buildScanParams(scanPara), imagePathPrefix },
          ...{ positionDelay: POSITION_DELAY, moveSpeed: SCAN_MOVE_SPEED },
        };
        const answer = await runMove(ext, (signal) =>
          manager.runTask(() => engine.performMultiPositionScan(scan), signal),
        );
        // The engine reports a failure in its answer, so it has to be turned into a failed step
        // here.
        return answer.success
          ? done(`多点扫描成功（mode=${scanMode}，输出前缀：${imagePathPrefix}）`)
          : failed(`多点扫描失败：${answer.error || 'unknown'}`);
      },
    },
    {
      id: 'updateConfig',
      title: '写 cisParaConfig + ensureOutputDir',
      note: 'processMode=IMG_STITCHING + outputPath=result.jpeg',
      desktop: 'updateConfigs',
      calls: 'cisScanManager.updateConfigs → configManager.ensureOutputDir',
      async run() {
        const scanMode = plate.requireMode();
        const processMode = CisProcessMode.IMG_STITCHING;
        // The same path constant appears in the message of the last step, which tells where the
        // result picture lies.
        await manager.updateConfigs({ processMode, scanMode, outputPath: DEFAULT_OUTPUT_PATH });
        await manager.getConfigManager().ensureOutputDir();
        const text = `processMode=IMG_STITCHING scanMode=${scanMode} outputPath=${DEFAULT_OUTPUT_PATH}`;
        return done(`已写 cisParaConfig.json：${text}`);
      },
    },
    {
      id: 'algoResult',
      title: '算法合成 + 读结果图',
      note: 'ext.zqm.dtfCisGetResultSync → output/result.jpeg',
      desktop: 'processAlgorithmResult',
      calls: 'cisScanManager.processAlgorithmResult',
      async run() {
        const picture = await manager.processAlgorithmResult();
        if (!picture) return failed('算法返回空（outputPath 可能是目录）');
        return done(`算法成功，结果图 ${picture.size} 字节（${ext.cisScanResPath}/${DEFAULT_OUTPUT_PATH}）`);
      },
    },
  ];
  // The index comes from the position, so the first step is S1 and the ninth S9. The error text of
  // `requireMode` names the plate detection as S2, so that step has to stay second or the text
  // must change with it.
  return { steps: steps.map((step, at) => ({ ...step, index: `S${at + 1}` })), lastHeight };
}
