import type { Logger } from '@/common/log';
import { CommonError, raiseCommonError } from '@/ext-framework/core/checks/common-error';
import { warnOnAllScreens } from '@/ext-framework/core/messages/native-warning';
import { offerToEndCalibration } from '../calibration/calibration-mode';
import { updateRoasterInfo } from '../device/readings';
import { hasFilmInWork } from '../film-info';
import type { FilmPrinter } from '../film-printer';
import { isOtherFilm } from '../tables/print-defaults';

const OPEN = 1;

function raiseBusy(ext: FilmPrinter, tip: string): never {
  raiseCommonError({ ...CommonError.BUSY, msg: ext.formatMsg(tip) });
}

/** The user may have just solved the problem, and the printer is only asked from time to time. */
const lookAgain = (ext: FilmPrinter) => ext.taskController.refreshRunningStatus();

const hasOpenLid = ({ deviceInfo }: FilmPrinter) => deviceInfo.gapState?.includes(OPEN);

export async function assertLidsClosed(ext: FilmPrinter): Promise<void> {
  if (hasOpenLid(ext) !== false) await lookAgain(ext);
  if (hasOpenLid(ext)) raiseBusy(ext, ext.getBusyDescTips('BUSY_GAP_OPEN'));
}

export async function assertReady(ext: FilmPrinter, logger: Logger, consequence: string): Promise<void> {
  // The printer may have gone to sleep since the print was sent.
  if (!(await ext.wake())) {
    logger.warn(`设备休眠未唤醒，${consequence}`);
    raiseCommonError(CommonError.DEVICE_SLEEPING);
  }
  if (ext.getBusyTipsForAction('print')) await lookAgain(ext);
  const tip = ext.getBusyTipsForAction('print');
  if (tip) {
    logger.log(`设备忙碌，${consequence}key=`, tip);
    offerToEndCalibration(ext);
    raiseBusy(ext, tip);
  }
  if (!ext.isDeviceStartup) return;
  logger.warn(`设备开机引导中，${consequence}`);
  raiseBusy(ext, 'device.pv210.occupied');
}

/**
 * Asks the printer, as the roaster may have been plugged in without a report. Film that the roaster can't take must not get
 * into it.
 */
async function hasRoaster(ext: FilmPrinter): Promise<boolean> {
  await updateRoasterInfo(ext, ext.deviceInfo.connectedRoaster);
  const { connectedRoaster } = ext.deviceInfo;
  if (connectedRoaster === undefined) raiseCommonError(CommonError.OPERATION_FAIL);
  return connectedRoaster;
}

const OTHER_FILM = 'device.pv210.materials_please_confirm';

/** The roaster takes only the maker's film. It may have been plugged in after the print was sent. */
export async function assertFilmFits(ext: FilmPrinter, logger: Logger, material: unknown): Promise<void> {
  if (!isOtherFilm(material) || !(await hasRoaster(ext))) return;
  logger.log('连烘烤机+非官方材料，中止加工（不传输）');
  raiseBusy(ext, OTHER_FILM);
}

/** Warns if the roaster was switched on while film that it can't take is being printed. */
export async function warnOfRoaster(ext: FilmPrinter): Promise<void> {
  if (!hasFilmInWork(ext.deviceInfo)) return;
  const task = await ext.taskController.getTaskDetail(ext.taskController.firstTaskId);
  if (isOtherFilm(task?.material)) warnOnAllScreens(ext, OTHER_FILM);
}

/** Checks whether the printer can take a job now, before any work is done for it. Answers the film that the job is for. */
export async function assertPrintable(
  ext: FilmPrinter,
  logger: Logger,
  { isAgain = false } = {},
): Promise<number | undefined> {
  if (!ext.connected) raiseCommonError(CommonError.DISCONNECTED);
  if (ext.connector?.isMqttConnected) raiseCommonError(CommonError.CLOUD_ONLY);
  if (!ext.apis?.uploadFile) {
    const msg = ext.formatMsg('device.pv210.upgraded_firmware_version');
    raiseCommonError({ ...CommonError.OPERATION_FAIL, msg });
  }
  const { processUtils } = ext;
  // Read before waiting: while the printer wakes up, the user may open the next design. When the last print is repeated,
  // another design may be open already.
  const material = await (isAgain ? processUtils.folder.readFilm() : processUtils.readPreparedFilm());
  await assertReady(ext, logger, '中止加工（不传输）');
  await assertFilmFits(ext, logger, material);
  return material;
}
