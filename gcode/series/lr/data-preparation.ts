import type { GcodeGenerator } from '../../generator';
import { GeneratorLogger } from '../../generator-logger';
import type { CanvasDeviceData, DisplayProcessing, ParameterRecord } from '../../job/types';
import { DataPreStrategy } from '../../strategies/data-preparation';
import type { LrGcodeConfig } from './config';

export class LrDataPreStrategy extends DataPreStrategy<GcodeGenerator<LrGcodeConfig>> {
  override createDataParser(): void {
    super.createDataParser();
    const { config, dataParser } = this.generator;
    dataParser.transformCurrentForGk = config.withBurningLight;
  }

  override parseData(): void {
    const { ctx } = this.generator;
    ctx.deviceData = transformDeviceData(ctx.deviceData);
    super.parseData();
  }
}

/** Reliefs are burnt differently from what the canvas shows. */
export function hasReliefElements({ mode, displays }: CanvasDeviceData): boolean {
  if (mode !== 'RELIEF_PROCESS') return false;
  return [...displays.values()].some(
    ({ processIgnore, processingType }) => processIgnore === false && processingType === 'RELIEF',
  );
}

/** Decides how images are engraved, before displays are compared and grouped. */
export function transformDeviceData(deviceData: CanvasDeviceData): CanvasDeviceData {
  GeneratorLogger.info('transformDeviceData execute');
  const displays = [...deviceData.displays].map(([id, display]) => [id, transformDisplay(display)] as const);
  return { ...deviceData, displays: new Map(displays) };
}

/**
 * Only photos can be engraved in dots. Other elements may still have this setting, if they were once selected together with
 * photos, and would be burnt twice as deep.
 */
const RASTER_TYPES = ['FILL_VECTOR_ENGRAVING', 'BITMAP_ENGRAVING', 'RELIEF', 'INTAGLIO'];

function transformDisplay(shown: DisplayProcessing): DisplayProcessing {
  const { processingType: type, data } = shown;
  const display = type === 'RELIEF' ? { ...shown, keepAlpha: true } : shown;
  if (!RASTER_TYPES.includes(type)) return display;
  const set = data[type];
  const chosen = set?.materialType === 'official' && set.parameter.official ? 'official' : 'customize';
  const parameters = set?.parameter[chosen];
  if (!parameters) throw new Error(`A display has no ${chosen} parameters for ${type}.`);
  const parameter = { [chosen]: normalizeRasterParameter(parameters, type) };
  return { ...display, data: { [type]: { ...set, parameter } } };
}

/** In dot mode the density, in lines per cm, follows from the resolution. */
export function normalizeRasterParameter(
  parameters: ParameterRecord,
  processingType: string,
): ParameterRecord {
  const bitmapEngraveMode = processingType === 'BITMAP_ENGRAVING' ? parameters.bitmapEngraveMode : 'normal';
  const density =
    bitmapEngraveMode === 'dot' ? Number((Number(parameters.dpi) / 2.54).toFixed(1)) : parameters.density;
  return { ...parameters, bitmapEngraveMode, density };
}
