import { copyData } from '@/common/plain-data';
import type { ElementDefaults } from '@/ext-framework/contract/ext';
import { MaterialType } from '@/ext-framework/contract/planning';
import type { ProcessingParams } from '@/ext-framework/contract/project-data';
import { DEFAULT_ELEMENT_PARAMETERS } from '@/gcode/default-parameters';
import { entriesOf, valuesInEffect } from './processing-entry';
import type { CanvasRecord, ExportedCanvas } from './project-types';

function exportForm({ mode, data }: CanvasRecord): Pick<ExportedCanvas, 'mode' | 'data'> {
  return { mode, data: { [mode]: copyData(data) } };
}

function exportDisplays({ displays }: CanvasRecord): ExportedCanvas['displays'] {
  return new Map(Object.entries(copyData(displays)));
}

/** A canvas in the format of stored projects. */
export function exportCanvas(record: CanvasRecord): ExportedCanvas {
  return { ...exportForm(record), displays: exportDisplays(record) };
}

/**
 * A canvas in the form from which jobs are made. Most readers need only the mode, and read it often, so the displays are
 * copied only when they are first needed.
 */
export function exportForJob(record: CanvasRecord, getDefaults: () => ElementDefaults): ExportedCanvas {
  let displays: ExportedCanvas['displays'] | undefined;
  return {
    ...exportForm(record),
    get displays() {
      displays ??= finishForJob(record.mode, exportDisplays(record), getDefaults());
      return displays;
    },
  };
}

function finishForJob(
  mode: CanvasRecord['mode'],
  displays: ExportedCanvas['displays'],
  defaults: ElementDefaults,
): ExportedCanvas['displays'] {
  for (const [type, entry] of [...displays.values()].flatMap(entriesOf)) {
    // The official plan was chosen, but its values have not been loaded yet.
    if (!entry.parameter?.official && entry.materialType === MaterialType.OFFICIAL) {
      entry.materialType = MaterialType.CUSTOMIZE;
    }
    dropForeign(valuesInEffect(entry), usualParameters[type], defaults[type]);
    // A feeder moves the material on, so there is no second pass.
    if (mode === 'LASER_CONVEYOR_FEEDER') valuesInEffect(entry).repeat = 1;
  }
  return displays;
}

const usualParameters: Partial<Record<string, { parameter: { customize?: ProcessingParams } }>> =
  DEFAULT_ELEMENT_PARAMETERS;

/**
 * Removes parameters that come from another machine and that the current one doesn't have. The user can't see them, but a
 * photo would be burnt with the other machine's dots instead of the lines that are shown.
 */
function dropForeign(
  values: ProcessingParams,
  usual: (typeof usualParameters)[string],
  own?: ProcessingParams,
): void {
  if (!own) return;
  for (const name of Object.keys(usual?.parameter.customize ?? {})) {
    if (!(name in own)) delete values[name];
  }
}
