/*
 * Unpacks the archive that `drawChart` makes and checks the places and ink layers written in it,
 * so drawing and packing are tested together.
 */
import { strFromU8, unzipSync } from 'fflate';
import { expect, test } from 'vitest';
import { drawChart, needleBreakChart } from './charts';

interface ChartElement {
  printPos: { x: number; y: number };
  layerInkTypes: string[];
}
type Part = { elements: ChartElement[] };

async function read(name: string) {
  const files = unzipSync(new Uint8Array(await drawChart(name).arrayBuffer()));
  return JSON.parse(strFromU8(files['prn_param.json']!)) as { processingMode: string; uv: Part; dtf?: Part };
}

test.each([
  ['dual-head-x-axis', 'y'],
  ['dual-head-y-axis', 'x'],
] as const)('%s has a scale by each head', async (name, across) => {
  const { uv } = await read(name);
  // All ticks of a scale share one coordinate across the axis, so the 42 lines shrink to two
  // entries: for the x axis "202: C", as K goes into layer C, and "210: VR".
  const scales = new Set(uv.elements.map((line) => `${line.printPos[across]}: ${line.layerInkTypes}`));
  // Only the second head has fluorescent ink.
  expect([...scales]).toEqual([expect.stringMatching(/ C$/), expect.stringMatching(/ VR$/)]);
});

test.each(['uv2', 'dtg'] as const)(
  'no line of another head or try fills the gaps in a pattern of %s',
  async (second) => {
    const places: string[] = [];
    for (const position of [1, 2, 3]) {
      for (const head of ['uv1', second] as const) {
        const { uv, dtf, processingMode } = await read(needleBreakChart(head, position));
        // The garment head has the colours of the first one.
        expect(processingMode).toBe(head === 'dtg' ? 'DTF_PRINT' : 'UV_PRINT');
        // A garment chart has its elements under `dtf` and no `uv` at all.
        places.push(...(dtf ?? uv).elements.map(({ printPos: { x, y } }) => `${x}, ${y}`));
      }
    }
    // A start point used twice would make the set smaller than the list.
    expect(new Set(places).size).toBe(places.length);
  },
);
