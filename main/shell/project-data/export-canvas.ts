import { copyData } from '@/common/plain-data';
import { MaterialType } from '@/ext-framework/contract/planning';
import { entriesOf, valuesInEffect } from './processing-entry';
import type { CanvasRecord, ExportedCanvas } from './project-types';

function exportForm({ mode, data }: CanvasRecord): Pick<ExportedCanvas, 'mode' | 'data'> {
  return { mode, data: { [mode]: copyData(data) } };
}

function exportDisplays({ displays }: CanvasRecord): ExportedCanvas['displays'] {
  return new Map(Object.entries(copyData(displays)));
}

/** A canvas in the form of stored projects. */
export function exportCanvas(record: CanvasRecord): ExportedCanvas {
  return { ...exportForm(record), displays: exportDisplays(record) };
}

/**
 * A canvas as jobs are made from it. Most readers ask for the mode alone, and do it often, so the displays
 * are copied when they are first read.
 */
export function exportForJob(record: CanvasRecord): ExportedCanvas {
  let displays: ExportedCanvas['displays'] | undefined;
  return {
    ...exportForm(record),
    get displays() {
      displays ??= finishForJob(record.mode, exportDisplays(record));
      return displays;
    },
  };
}

function finishForJob(
  mode: CanvasRecord['mode'],
  displays: ExportedCanvas['displays'],
): ExportedCanvas['displays'] {
  for (const [, entry] of [...displays.values()].flatMap(entriesOf)) {
    // The official plan was named ahead, but its values have not come.
    if (!entry.parameter?.official && entry.materialType === MaterialType.OFFICIAL) {
      entry.materialType = MaterialType.CUSTOMIZE;
    }
    // A feeder moves the material on: there is no second pass.
    if (mode === 'LASER_CONVEYOR_FEEDER') valuesInEffect(entry).repeat = 1;
  }
  return displays;
}
