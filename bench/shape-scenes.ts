import {
  autoDetectRenderer,
  Container,
  Graphics,
  GraphicsPath,
  type Renderer,
  type WebGLRenderer,
} from 'pixi.js';
import { createDisplayFn } from '@/canvas/displays/all-displays';
import type { Point } from '@/canvas/geometry/types';

/** The size of a work area. */
const SIDE = 300;
const COLORS = [0xd00000, 0x3a86ff, 0x2a9d8f, 0x6a4c93];

/** Closed shapes of eight curves, strewn over the work area: round ones and crescents in turn. */
export function smoothShapes(count: number): string[] {
  return Array.from({ length: count }, (_, index) => {
    const centre = { x: (index * 37) % SIDE, y: (index * 101) % SIDE };
    const reach = 4 + (index % 7);
    const points = Array.from({ length: 8 }, (_, at) => {
      const isInner = index % 2 === 1 && at >= 4;
      // A crescent runs out along its outer side and back along its inner one.
      const angle = index % 2 === 0 ? (at * Math.PI) / 4 : (isInner ? 7 - at : at) * 1.3;
      const radius = isInner ? 0.6 * reach : reach * (1 + ((index + 3 * at) % 5) / 20);
      return { x: centre.x + radius * Math.cos(angle), y: centre.y + radius * Math.sin(angle) };
    });
    return smoothPath(points);
  });
}

function smoothPath(points: Point[]): string {
  const at = (index: number) => points[(index + points.length) % points.length]!;
  const curves = points.map((from, index) => {
    const to = at(index + 1);
    const [before, after] = [at(index - 1), at(index + 2)];
    const leaving = `${from.x + (to.x - before.x) / 6} ${from.y + (to.y - before.y) / 6}`;
    const arriving = `${to.x - (after.x - from.x) / 6} ${to.y - (after.y - from.y) / 6}`;
    return `C${leaving} ${arriving} ${to.x} ${to.y}`;
  });
  return `M${at(0).x} ${at(0).y}${curves.join('')}Z`;
}

const colorOf = (index: number) => COLORS[index % COLORS.length]!;
/** Lasers mostly draw lines, so only every fourth hundred of shapes is filled. */
const isFilled = (index: number) => Math.floor(index / 100) % 4 === 3;

/**
 * Makes Pixi draw curves as accurately as the canvas, to a fiftieth of a millimetre. By default it would be half a
 * millimetre off.
 */
export function createRenderer(): Promise<Renderer> {
  return autoDetectRenderer({ width: 400, height: 400, preference: 'webgl', bezierSmoothness: 0.98 });
}

/**
 * Without a graphics card the processor does the drawing, and drawing that is still to be done would count as script time of
 * the next case.
 */
export function skipDrawing(renderer: Renderer): void {
  const { gl } = renderer as WebGLRenderer;
  const nothing = () => {};
  Object.assign(gl, {
    clear: nothing,
    drawElements: nothing,
    drawArrays: nothing,
    drawElementsInstanced: nothing,
    drawArraysInstanced: nothing,
  });
}

/** The paths as a page would draw them that does nothing else. */
export function bareShapes(texts: string[]): Container {
  const world = new Container({ isRenderGroup: true });
  for (const [index, text] of texts.entries()) {
    const shape = new Graphics().path(new GraphicsPath(text));
    if (isFilled(index)) shape.fill(0xffffff);
    else shape.stroke({ color: 0xffffff, pixelLine: true });
    shape.tint = colorOf(index);
    world.addChild(shape);
  }
  return world;
}

/** The same shapes as a project stores them. */
export function shapeRecords(texts: string[]) {
  return texts.map((dPath, index) => {
    const layerColor = `#${colorOf(index).toString(16).padStart(6, '0')}`;
    return {
      id: `shape-${index}`,
      groupTag: `group-${index}`,
      type: 'PATH',
      x: 0,
      y: 0,
      angle: 0,
      scale: { x: 1, y: 1 },
      skew: { x: 0, y: 0 },
      pivot: { x: 0, y: 0 },
      zOrder: 0,
      layerTag: layerColor,
      layerColor,
      visible: true,
      isFill: isFilled(index),
      enableFill: true,
      fillRule: 'nonzero' as const,
      dPath,
      fill: { paintType: 'color' as const, visible: false, color: 0, alpha: 1 },
      stroke: {
        paintType: 'color' as const,
        visible: true,
        color: 0,
        alpha: 1,
        width: 1,
        cap: 'butt' as const,
        join: 'miter' as const,
        miterLimit: 4,
        alignment: 0.5,
      },
    };
  });
}

export function displayShapes(texts: string[]): Container {
  const displays = shapeRecords(texts).map((record) => createDisplayFn(record.type, record)!);
  return new Container({ isRenderGroup: true, children: displays });
}
