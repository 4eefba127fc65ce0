/*
 * Loads up to 700 SVG icons into a canvas and compares four renderings of each with the picture
 * that the browser draws from the same source. An icon first goes into canvas `a`, whose project
 * JSON is then imported into `b`, so the ways that use `b` also test saving and loading. Both
 * canvases serve for all icons and are emptied before each one. An icon that differs by more than
 * 0.02 in its worst way, or that throws, adds a line to the report.
 */
import { test } from 'vitest';
import { removeInvalidDisplays, reparentDisplay } from '../displays/display-tree';
import { KCanvas, canvasReady } from '../index';
import { loadSvg } from '../io/svg/load-svg';
import { parseSvg } from '../io/svg/outside-uses';
import { leavesOf } from '../io/svg/svg-scene';
import { differenceOf } from '../io/svg/testing/compare-look';
import icons from './zz-canvas-icons.json';

const paper = (w: number, h: number) => {
  const canvas = Object.assign(document.createElement('canvas'), { width: w, height: h });
  const context = canvas.getContext('2d', { willReadFrequently: true })!;
  // Both pictures lie on white, so transparent parts are compared as white.
  context.fillStyle = 'white';
  context.fillRect(0, 0, w, h);
  return { canvas, context };
};

async function browser(source: Element, view: number[], w: number, h: number) {
  const sized = source.cloneNode(true) as Element;
  // With `none`, the view box fills the whole picture. The default would keep its proportions and
  // centre it, which could shift the icon.
  for (const [n, v] of Object.entries({ width: w, height: h, viewBox: view.join(' '), preserveAspectRatio: 'none' }))
    sized.setAttribute(n, String(v));
  const image = new Image(w, h);
  image.src = URL.createObjectURL(new Blob([new XMLSerializer().serializeToString(sized)], { type: 'image/svg+xml' }));
  await image.decode();
  const { canvas, context } = paper(w, h);
  context.drawImage(image, 0, 0, w, h);
  URL.revokeObjectURL(image.src);
  return canvas;
}

test('icons', async () => {
  await canvasReady;
  const make = async () => {
    const canvas = new KCanvas({
      appConfig: { view: document.createElement('canvas'), width: 300, height: 300, resolution: 1 },
      viewportConfig: { worldWidth: 300, worldHeight: 300 },
    });
    await canvas.ready;
    canvas.updateDisplayConfig({ viewType: 'print' });
    return canvas;
  };
  const a = await make();
  const b = await make();
  const out: string[] = [];
  let done = 0;
  for (const file of (icons as string[]).slice(0, 700)) {
    try {
      const text = await (await fetch(`/${file}`)).text();
      const source = parseSvg(text);
      // Copied before loading, so nothing that `loadSvg` does to the source can reach the
      // browser's picture.
      const keep = source.cloneNode(true) as Element;
      const { result } = await loadSvg({ source });
      a.removeElements('all');
      b.removeElements('all');
      // Undo the move to the corner.
      result!.position.set(0, 0);
      const displays = removeInvalidDisplays(leavesOf(result!)).validDisplays;
      a.viewport.displayLayer.addChild(result!);
      // The leaves have to move out of the group first, as it is then destroyed together with its
      // children.
      for (const d of displays) reparentDisplay(d, a.viewport.displayLayer, { insertNear: false, clearEmpty: false });
      result!.destroy({ children: true });
      a.addToDisplayLayer(displays, { autoSelected: false });
      await Promise.all(displays.map((d) => d.asyncRenderComputeTask()));
      b.importCanvasProjectJSON(JSON.parse(JSON.stringify(a.exportCanvasProjectJSON())));
      await Promise.all(b.getViewportDisplayObjects('all').map((d) => d.asyncRenderComputeTask()));
      const size = a.getViewportDisplayObjects('all').length;
      const ways: Record<string, number> = {};
      for (const [name, canvas, mode] of [
        ['canvas', a, 'pixi'],
        ['saved', b, 'pixi'],
        ['print', a, 'svg-canvas'],
        ['svg', b, 'svg'],
      ] as const) {
        // This first shot only tells the size. The next one is scaled so that its longer side has
        // about 256 pixels: a shot of 64 by 32 gets a scale of 4.
        const { width, height } = (await canvas.exportPrintImg({ objShot: { scaleNum: 1, mode: 'pixi' } })).shotRes;
        const scaleNum = 256 / Math.max(width, height);
        const { shotRes: shot } = await canvas.exportPrintImg({ objShot: { scaleNum, mode } });
        const { canvas: picture, x, y } = shot;
        const ours = paper(picture.width, picture.height);
        ours.context.drawImage(picture, 0, 0);
        // The area that the shot shows, in canvas units: at a scale of 4, a width of 256 pixels
        // covers 64 units.
        const view = [x, y, picture.width / shot.scaleNum, picture.height / shot.scaleNum];
        ways[name] = differenceOf(ours.canvas, await browser(keep, view, picture.width, picture.height));
      }
      const worst = Math.max(...Object.values(ways));
      if (worst > 0.02)
        out.push(`${worst.toFixed(3)} ${file} (${size}) ${Object.entries(ways).map(([n, v]) => `${n} ${v.toFixed(3)}`).join(' ')}`);
    } catch (error) {
      // The number stands in the place of a difference, so failures sort before an icon with, say,
      // 0.153.
      out.push(`9.999 ${file} ${String(error).slice(0, 150)}`);
    }
    if (++done % 100 === 0) console.info(`RESULT ${done}`);
  }
  throw new Error(`\n${out.sort().reverse().map((line) => `RESULT ${line}`).join("\n")}\nRESULT ${out.length} of ${done} differ`);
  console.info(`RESULT ${out.length} of ${done} differ`);
}, 1_200_000);
