import { strFromU8, unzipSync } from 'fflate';
import { expect, test } from 'vitest';
import { drawChart } from './charts';

interface ChartElement {
  printPos: { x: number; y: number };
  layerInkTypes: string[];
}

test.each([
  ['dual-head-x-axis', 'y'],
  ['dual-head-y-axis', 'x'],
] as const)('%s has a scale by each head', async (name, across) => {
  const files = unzipSync(new Uint8Array(await drawChart(name).arrayBuffer()));
  const { uv } = JSON.parse(strFromU8(files['prn_param.json']!)) as { uv: { elements: ChartElement[] } };
  const scales = new Set(uv.elements.map((line) => `${line.printPos[across]}: ${line.layerInkTypes}`));
  // Only the second head has fluorescent ink.
  expect([...scales]).toEqual([expect.stringMatching(/ C$/), expect.stringMatching(/ VR$/)]);
});
