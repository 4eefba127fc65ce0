import type { Logger } from '@/common/log';
import { sleep } from '@/common/timing';
import { withParts } from '@/gcode/job/component-parts';
import { modeDataOf } from '../../printer-core/mode-data';
import { DTG_INSET, INSET_TOLERANCE } from '../model/limits';
import type { UvPrinter } from '../uv-printer';
import type { CanvasDisplay } from './canvas-helper';
import { customizeOf, type DesignChoice, type ElementDisplay, getPrintType } from './element-context';
import { isFilmMode, type UvPrintSettings } from './print-settings';

export type CheckFailReason = 'noElements' | 'paramsNotReady';

export interface DesignRequest {
  ids?: readonly string[];
  appendTempDisplays?: readonly string[];
}

type Canvas = ReadonlyMap<string, CanvasDisplay>;
type Displays = ReadonlyMap<string, ElementDisplay>;
type Faults = 'missingDisplayEntry' | 'processIgnored' | 'unsupportedProcessingType' | 'missingCustomize';

export type ElementReadiness = Record<Faults | 'usable', number> & {
  /** A few of the elements that can't be printed. */
  unusableSamples: { id: string; reason: string }[];
};

const SAMPLES = 5;
const READY_TAG = '[PV220][元素就绪性]';
const shortId = (id: string) => id.slice(0, 8);

function faultOf(display: ElementDisplay | undefined): { fault: Faults; reason: string } | undefined {
  if (!display) return { fault: 'missingDisplayEntry', reason: 'missingDisplayEntry' };
  if (display.processIgnore) return { fault: 'processIgnored', reason: 'processIgnore' };
  const type = display.processingType || 'null';
  const because = (fault: Faults) => ({ fault, reason: `${fault}(${type})` });
  if (!getPrintType(display.processingType)) return because('unsupportedProcessingType');
  return customizeOf(display) ? undefined : because('missingCustomize');
}

/** How many elements can be printed, and what is wrong with the others. */
export function diagnoseElementReadiness(
  canvas: Canvas,
  displays: Displays,
  appendedIds: readonly string[] = [],
): ElementReadiness {
  const readiness: ElementReadiness = {
    missingDisplayEntry: 0,
    processIgnored: 0,
    unsupportedProcessingType: 0,
    missingCustomize: 0,
    usable: 0,
    unusableSamples: [],
  };
  for (const id of canvas.keys()) {
    if (appendedIds.includes(id)) continue;
    const found = faultOf(displays.get(id));
    readiness[found?.fault ?? 'usable']++;
    const { unusableSamples: samples } = readiness;
    if (found && samples.length < SAMPLES) samples.push({ id: shortId(id), reason: found.reason });
  }
  return readiness;
}

/**
 * After a change of machine or frame, the phone calculates the settings anew. It may take this long until it has them for
 * each element.
 */
const REBUILD_MS = 1000;

/** An element without settings isn't printed although it is on the canvas, so the phone is asked once more. */
async function readSettings({ canvasHelper }: UvPrinter, canvas: Canvas, appendedIds: readonly string[]) {
  const settings = await canvasHelper.getProcessingData();
  const told = withParts(canvas.values(), settings.displays);
  const found = diagnoseElementReadiness(canvas, told, appendedIds);
  const { missingDisplayEntry: unknown, unsupportedProcessingType, missingCustomize } = found;
  // A film is one picture, whatever the elements are set to.
  const late = isFilmMode(settings.mode) ? unknown : unknown + unsupportedProcessingType + missingCustomize;
  if (late === 0) return settings;
  await sleep(REBUILD_MS);
  return canvasHelper.getProcessingData();
}

/**
 * Finds out what is to be printed. The native screens may know elements that the project on the disk doesn't have yet, and
 * the other way round.
 */
export async function chooseDesign(
  ext: UvPrinter,
  { ids, appendTempDisplays = [] }: DesignRequest,
): Promise<{ design: DesignChoice; canvas: Canvas; reason?: undefined } | { reason: CheckFailReason }> {
  const logger = ext.createLogger(READY_TAG);
  const canvas = await ext.canvasHelper.getCanvasDataMap(ids);
  if (!canvas.size) {
    logger.warn('画布无可加工元素（磁盘 vyx 的 canvas 解析结果为空）', 'step:noElements');
    return { reason: 'noElements' };
  }
  const { displays: stored, ...entry } = await readSettings(ext, canvas, appendTempDisplays);
  // Set only now: earlier, the phone may not have known the design yet, and told the settings of the last one.
  ext.currentModeData = modeDataOf(entry);
  const told: Displays = withParts(canvas.values(), stored);
  const isAppended = (id: string) => appendTempDisplays.includes(id);
  const displays = new Map(
    [...told].filter(([id, display]) => isAppended(id) || (!display.processIgnore && canvas.has(id))),
  );
  const allIds = [...new Set([...canvas.keys(), ...appendTempDisplays])];
  const chosen = { appendTempDisplays: [...appendTempDisplays], displays };

  if (isFilmMode(ext.currentModeData.mode)) {
    const exportIds = allIds.filter((id) => isAppended(id) || displays.has(id));
    if (!exportIds.length) {
      const text = 'DTF/DTG 无可参与整图导出的元素（画布元素全部被忽略加工或无 display 条目）';
      logger.warn(text, 'step:dtfNoElements');
      return { reason: 'noElements' };
    }
    checkDtgPrintableInset(ext, canvas, exportIds);
    logger.log('step:dtfMode', exportIds.length);
    return { canvas, design: { ...chosen, exportIds } };
  }

  const readiness = diagnoseElementReadiness(canvas, told, appendTempDisplays);
  if (!readiness.usable) {
    const text =
      '画布有元素但元素级加工参数为 0：内存 device JSON 与磁盘 vyx canvas 不同步' +
      '（常见于刚切设备 / 切画幅、加工参数正在重建），本轮出图会产出空切片，主动中止';
    logger.warn(text, 'step:paramsNotReady', readiness);
    return { reason: 'paramsNotReady' };
  }
  logger.log('step:readiness', readiness);
  return { canvas, design: { ...chosen, exportIds: allIds } };
}

/** The plate for garments clamps the edge of the frame. Fails when something of the design lies there. */
export function checkDtgPrintableInset(ext: UvPrinter, canvas: Canvas, ids: readonly string[]): void {
  const { mode, frameWidth, frameHeight }: UvPrintSettings = ext.currentModeData;
  if (mode !== 'DTG_PRINT') return;
  const logger: Logger = ext.createLogger(READY_TAG);
  if (!frameWidth || !frameHeight) {
    logger.warn('画幅尺寸未知，跳过 DTG 内缩越界预检');
    return;
  }
  const start = DTG_INSET - INSET_TOLERANCE;
  const endOf = (size: number) => size - DTG_INSET + INSET_TOLERANCE;
  const outside = ids.filter((id) => {
    const { x, y, width, height } = canvas.get(id) ?? {};
    if (x === undefined || y === undefined || width === undefined || height === undefined) {
      logger.warn('checkDtgPrintableInset.noBBox', shortId(id));
      return false;
    }
    return x < start || y < start || x + width > endOf(frameWidth) || y + height > endOf(frameHeight);
  });
  if (!outside.length) return;
  logger.warn('checkDtgPrintableInset.blocked', { frameWidth, frameHeight }, outside.map(shortId));
  const key = 'device.pv220.object_printing_area';
  ext.showMessage({ key, contentI18nKey: key, type: 'info' });
  const message = 'previewElementCheck failed isAllInMargein';
  throw Object.assign(new Error(message), { code: 'OBJECT_OUT_OF_PRINT_AREA', retryable: false });
}
