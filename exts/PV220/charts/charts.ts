import { strToU8, zipSync } from 'fflate';
import { uvFiles } from '../model/files';
import {
  type ChartHead,
  type ChartLine,
  dualHeadLines,
  nozzleLines,
  plateLines,
  printheadLines,
} from './chart-lines';
import { type Ink, inkPixels } from './ink-pixels';

/** The charts for calibrating the printer; lengths in mm. */
const charts: Readonly<Record<string, () => ChartLine[]>> = {
  'printhead-y-axis-cis': printheadLines,
  'small-board-cis': () => plateLines({ width: 330, height: 122 }),
  'large-board-cis': () => plateLines({ width: 330, height: 420 }),
  'dual-head-x-axis': () => dualHeadLines('x'),
  'dual-head-y-axis': () => dualHeadLines('y'),
  ...Object.fromEntries(
    (['uv1', 'uv2', 'dtg'] as const).flatMap((head) =>
      [1, 2, 3].map((position) => [needleBreakChart(head, position), () => nozzleLines(head, position)]),
    ),
  ),
};

/** The pattern of the ink guide: each try has a place of its own on the plate. */
export function needleBreakChart(head: ChartHead, position: number): string {
  return `${head}-position${position}`;
}

export const isChart = (name: string): boolean => Object.hasOwn(charts, name);

/** Without a grating, the printer finds its places by the steps of its motor. */
export function drawChart(name: string, { isGratingless = false } = {}): Blob {
  return packLines(charts[name]!(), isGratingless, name.startsWith('dtg'));
}

/** The layer tells the printer which UV head has an ink. The process colours share one layer. */
const layerOf = (ink: Ink): string => (/^[CMYK]$/.test(ink) ? 'C' : ink);

/** The printer's own form of a print: each line is one pixel of ink, as large as the line. */
function packLines(lines: readonly ChartLine[], isGratingless: boolean, isForGarments: boolean): Blob {
  const used = [...new Set(lines.map(({ ink }) => ink))];
  const elements = lines.map(({ ink, ...printPos }) => ({
    printPos,
    layerInkTypes: [layerOf(ink)],
    reliefPara: { imgName: `${ink}.png` },
  }));
  // A garment head has the colours of the first one: only the mode says which of them prints.
  const order = {
    version: '1.0.0',
    processingMode: isForGarments ? 'DTF_PRINT' : 'UV_PRINT',
    rasterMode: !isGratingless,
    public: { taskType: 'CALIBRATION', onlyWorkDes: false },
    [isForGarments ? 'dtf' : 'uv']: { elements },
  };
  const archive = zipSync({
    [uvFiles.prnParam]: strToU8(JSON.stringify(order)),
    ...Object.fromEntries(used.map((ink) => [`${ink}.png`, inkPixels[ink]])),
  });
  return new Blob([new Uint8Array(archive)], { type: 'application/octet-stream' });
}
