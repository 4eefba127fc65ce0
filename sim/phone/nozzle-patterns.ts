/*
 * Draws a needle-break chart for each nozzle asset name and stores it in two folders, one for each
 * kind of printer. The names come from the app's own function, and the head to draw is read back
 * out of the name.
 */
import { drawChart, needleBreakChart } from '@/exts/PV220/charts/charts';
import { UvSku } from '@/exts/PV220/model/hardware';
import { NozzlePlate, nozzleAssetZipName } from '@/exts/PV220/model/nozzle-assets';
import { APP_FOLDER, type PhoneFiles } from './files';

/**
 * A set, so that combinations which share a name are drawn once.
 */
const names = new Set(
  Object.values(NozzlePlate).flatMap((plate) =>
    Object.values(UvSku).flatMap((sku) => [1, 2].map((head) => nozzleAssetZipName(sku, head, plate))),
  ),
);

/** The patterns by which the UV printer's heads are inspected, for printers with and without a grating. */
export async function writeNozzlePatterns(files: PhoneFiles): Promise<void> {
  const folders = { 'nozzle-inspection': false, 'nozzle-inspection-gratingless': true };
  for (const [folder, isGratingless] of Object.entries(folders)) {
    for (const name of names) {
      // Takes the word between the last hyphen and the ending: `-uv1.zip` gives `uv1`, and a name
      // of another form gives an empty head.
      const [, head = ''] = /-(\w+)\.zip$/.exec(name) ?? [];
      const pattern = drawChart(needleBreakChart(head as 'uv1', 1), { isGratingless });
      await files.write(`${APP_FOLDER}/${folder}/${name}`, new Uint8Array(await pattern.arrayBuffer()));
    }
  }
}
