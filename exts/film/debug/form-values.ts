/*
 * Provides the print settings for trials with prepared files. `loadFixturePrnParam` puts the
 * stored parameters into one variable shared by the whole module; `debugFormValues` turns them
 * back into settings, or starts from the film defaults if nothing was loaded. In both cases the
 * resolution chosen for the model and the default colour profile are laid over the result.
 */
import { isRecord, type PlainRecord } from '@/common/records';
import type { FileHelper } from '@/ext-framework/contract/file-service';
import { StripPosition } from '../../printer-core/side-strips';
import type { FilmPrinter } from '../film-printer';
import { DEFAULT_PROFILE, DpiMode } from '../rip-files/colour-profiles';
import { PrintFile } from '../rip-files/file-names';
import type { DeviceModeData } from '../rip-files/print-settings';
import { FilmMaterial, FRAME, filmDefaultPrintParams } from '../tables/print-defaults';

/** The parameters of the prepared files with which a developer tries a print. */
let fixturePrnParam: PlainRecord | undefined;
/**
 * Hands out the stored object itself, not a copy, so a change made by a caller would reach the
 * next settings too.
 */
export const getFixturePrnParam = () => fixturePrnParam;

/**
 * Also the list of valid stored values: `getDebugDpi` accepts nothing that isn't in it.
 */
export const debugIccDpiOptions: { value: DpiMode; label: string }[] = [
  { value: '720_600_4', label: '720×600 · 4 pass' },
  { value: '720_900_6', label: '720×900 · 6 pass' },
  { value: '720_1200_8', label: '720×1200 · 8 pass' },
  { value: '720_1800_12', label: '720×1800 · 12 pass' },
];

type Storing = Pick<FilmPrinter, 'id' | 'storage'>;
/**
 * PV210 gives 'pv210.processDebug.iccDpi', so a choice for one model doesn't affect another.
 */
const dpiKey = ({ id }: Storing) => `${id.toLowerCase()}.processDebug.iccDpi`;

export function getDebugDpi(ext: Storing): DpiMode {
  // The stored value may be anything, so it is only compared with the options and never returned
  // itself. No match leads to DPI5.
  const stored = ext.storage.get<unknown>(dpiKey(ext), '');
  return debugIccDpiOptions.find(({ value }) => value === stored)?.value ?? DpiMode.DPI5;
}

export const setDebugDpi = (ext: Storing, dpi: DpiMode) => ext.storage.set(dpiKey(ext), dpi);

/** Nothing when the folder has no readable ones: then the last ones stay. */
export async function loadFixturePrnParam(
  files: Pick<FileHelper, 'read2JSON'>,
  folder: string,
): Promise<PlainRecord | undefined> {
  const path = `${folder.replace(/\/+$/, '')}/${PrintFile.PARAMS}`;
  // A read that fails is treated like a file with unusable contents: both return undefined before
  // the shared variable is touched.
  const params = await files.read2JSON(path).catch(() => undefined);
  if (!isRecord(params)) return undefined;
  fixturePrnParam = params;
  return params;
}
export { loadFixturePrnParam as readPrnParam };

/** The print settings while the files come from the debug page. */
export function debugFormValues(ext: Storing): DeviceModeData {
  const params: DeviceModeData = fixturePrnParam
    ? printParamsFromPrnParam(fixturePrnParam)
    : { ...filmDefaultPrintParams.LASER_PLANE, material: FilmMaterial.OFFICIAL };
  // These two come after the spread so that they win over what the parameters say.
  return { ...params, dpiAndPassNum: getDebugDpi(ext), optionalIccFileName: DEFAULT_PROFILE };
}

export function stripPositionFromFlags(strips: unknown): StripPosition {
  if (!Array.isArray(strips) || strips.length < 2) return StripPosition.none;
  // Anything above zero counts as a strip, so flags and widths both work: [1, 0] is left and [0,
  // 5] is right.
  const [left, right] = strips.map((width) => width > 0);
  if (left && right) return StripPosition.bilateral;
  if (left) return StripPosition.left;
  return right ? StripPosition.right : StripPosition.none;
}

/**
 * Gives an empty record for an absent group, so its fields read as undefined and take their
 * defaults instead of throwing.
 */
const part = (value: unknown): PlainRecord => (isRecord(value) ? value : {});
/**
 * Zero, empty text and anything that isn't a number give the fallback. Use it only where a stored
 * 0 means "not set" or where the fallback is 0 as well.
 */
const toNumber = (value: unknown, fallback: number) => Number(value) || fallback;

/** The settings that lead to these parameters. */
export function printParamsFromPrnParam(param: PlainRecord): DeviceModeData {
  const precision = part(param.printingPrecision);
  const data = part(param.printDataPara);
  // Without a list both inks are undefined and become 1 and 0.75 below. An ink volume of 0 is
  // kept, since `??` replaces only null and undefined.
  const [colorInk, whiteInk] = Array.isArray(data.multipleInk) ? data.multipleInk : [];
  const xPrecision = toNumber(precision.x, 720);
  const yPrecision = toNumber(precision.y, 1200);
  const passNum = toNumber(data.printPassNum, 8);
  // The film defaults fill in whatever isn't listed here. Switches and names use `??`, so a stored
  // `false` for `imagePrinting` survives, while null turns into true.
  return {
    ...filmDefaultPrintParams.LASER_PLANE,
    xPrecision,
    yPrecision,
    passNum,
    dpiAndPassNum: [xPrecision, yPrecision, passNum].join('_'),
    whiteInkLayer: (param.whiteInkLayer as string | null) ?? 'fill',
    imagePrinting: (param.imagePrinting as boolean | null) ?? true,
    knifeType: (param.knifeType as string | null) ?? 'frame',
    renderingIntent: (param.renderingIntent as string | null) ?? 'PERCEPTION',
    optionalIccFileName: (param.optionalIccFileName as string | null) ?? DEFAULT_PROFILE,
    frameNum: toNumber(part(param.process).printNum, 1),
    feathering: toNumber(data.eclosion, 100),
    whiteInkShrink: toNumber(param.whiteEdgeReduction, 0),
    direction: toNumber(data.printMode, 1),
    colorOfInkVolume: colorInk ?? 1,
    whilehithOfInkVolume: whiteInk ?? 0.75,
    stripPosition: stripPositionFromFlags(param.stripPosition),
    ...{ stripDistance: 8 },
    frameWidth: toNumber(param.maxFrameWidth, FRAME.width),
    material: FilmMaterial.OFFICIAL,
  };
}
