import { hasWhole, replaceWhole } from '@/common/whole-file';
import { filesOf, type PrinterFiles } from '../../printer-core/phone';
import type { UvElementRecord } from '../job/element-record';
import type { FilmElement } from '../job/film-checks';
import { uvFiles } from '../model/files';
import type { PrintingPrinter } from './printing-parts';
import type { TaskOverrides } from './task-queue';
import type { UvTask } from './uv-task';

/** What the printer knows about a job that was interrupted by a power loss. Without an id there is none. */
export interface PowerDownRecord {
  id?: string;
  /** The pass at which the print stopped, and how far that pass had got. */
  powerDownPass?: number;
  powerDownFinishDotCurPass?: number;
}

interface Size {
  x?: number;
  y?: number;
}

/** The share of the print parameters that a job needs to go on. */
export interface PrintParameters {
  processingMode?: string;
  public: {
    continuePassNumber?: number;
    powerDownFinishDotCurPass?: number;
    onlyWorkDes?: boolean;
    boardType?: number;
    [field: string]: unknown;
  };
  printDataPara?: {
    precision?: Size;
    printMode?: number;
    eclosion?: number;
    uvLightPower?: number;
    uvStabilizeDirection?: number;
    isSplit720dpi?: boolean;
    objEffectiveHeight?: number;
  };
  uv?: { elements?: UvElementRecord[] };
  dtf?: {
    imgName?: string;
    whiteLayerImgName?: string;
    retainedWhiteLayerImgName?: string;
    whiteInkLayer?: string;
    canvasWidth?: number;
    canvasHeight?: number;
    maxFrameWidth?: number;
    syncInfo?: { thumbImgName?: string };
    elements?: FilmElement[];
  };
}

const parametersIn = (folder: string) => `${folder}/${uvFiles.prnParam}`;

/** Tells the printer where it has to continue. */
export async function writeContinuation(
  files: PrinterFiles,
  folder: string,
  fields: Partial<PrintParameters['public']>,
): Promise<PrintParameters> {
  const parameters = await files.read2JSON<PrintParameters>(parametersIn(folder));
  const changed = { ...parameters, public: { ...parameters.public, ...fields } };
  await replaceWhole(files, parametersIn(folder), (part) => files.writeJSON(part, changed));
  return changed;
}

export const hasParameters = (ext: PrintingPrinter, folder: string) =>
  hasWhole(filesOf(ext), parametersIn(folder));

const known = (fields: Record<string, unknown>) =>
  Object.fromEntries(Object.entries(fields).filter(([, value]) => value !== undefined));

const nameOf = (path = '') => path.slice(path.lastIndexOf('/') + 1);

/** Puts the interrupted job in place of the open project, which is another one, or none after a restart of the app. */
export function takeUpJob(ext: PrintingPrinter, parameters: PrintParameters, task?: UvTask): void {
  const { public: common, printDataPara: print = {}, uv, dtf } = parameters;
  const { x, y } = print.precision ?? {};
  const { renderingIntent, inkSavingMode, halfToningType, highSpeedPrint, optionalIccFileName } = common;
  ext.currentModeData = known({
    mode: parameters.processingMode,
    frameNum: task?.printNum,
    autoCutMode: task?.autoCutMode,
    meshSize: common.boardType || undefined,
    dpiAndPassNum: x && y ? `${x}_${y}` : undefined,
    direction: print.printMode,
    feathering: print.eclosion,
    curingPower: print.uvLightPower === undefined ? undefined : print.uvLightPower / 10,
    curingDirection: print.uvStabilizeDirection,
    isSplit720dpi: print.isSplit720dpi,
    frameHeight: print.objEffectiveHeight || undefined,
    frameWidth: dtf?.maxFrameWidth,
    whiteInkLayer: dtf?.whiteInkLayer,
    ...{ renderingIntent, inkSavingMode, halfToningType, highSpeedPrint, optionalIccFileName },
  });
  ext.processing.uvElements = uv?.elements ?? [];
  ext.processing.dtfElements = dtf?.elements ?? [];
  if (!dtf) return;
  const imgName = nameOf(dtf.imgName);
  ext.designImageData = {
    imgName,
    imgNameList: [imgName],
    thumbImgName: nameOf(dtf.syncInfo?.thumbImgName),
    whiteLayerImgName: nameOf(dtf.whiteLayerImgName),
    retainedWhiteImgName: nameOf(dtf.retainedWhiteLayerImgName),
    canvasWidth: dtf.canvasWidth ?? 0,
    canvasHeight: dtf.canvasHeight ?? 0,
    ...dtf.elements?.[0]?.printPos,
  };
}

/** What the new task takes over from the interrupted one. */
export const fieldsOf = ({ name, printNum, processingMode, autoCutMode, headType }: UvTask): TaskOverrides =>
  known({ name, printNum, processingMode, autoCutMode, headType });
