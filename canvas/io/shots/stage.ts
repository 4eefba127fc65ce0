import { Container } from 'pixi.js';
import type { CanvasContext } from '../../core/canvas-context';
import type { Display } from '../../displays/display';
import { getDisplaysBounds } from '../../displays/display-bounds';
import { createDisplayFn } from '../../displays/factory';
import { applyWorldMatrix, matrixIn, setTransformFromMatrix } from '../../displays/transforms';
import { matrixOf, scaling, translation } from '../../geometry/matrix';
import { boundsToRect } from '../../geometry/rects';
import type { Matrix } from '../../geometry/types';
import { colorToNumber } from '../../paint/color-number';
import type { DisplayPatch } from '../../vocab/display-json';
import { DisplayType } from '../../vocab/display-types';
import { flattenOutputElements } from '../output-displays';

/** How the displays of a picture look, where that is otherwise than on the canvas. */
export interface Look {
  /** Every shape has this colour. */
  tintColor?: number;
  /** Every shape is filled. */
  forceFill?: boolean;
  /** Each display is mirrored about its own centre: "x", "y" or "xy". */
  flipEach?: string;
  /** Every outline shows, however thin it is. */
  ensureOnePxWidth?: boolean;
  /** Also what is hidden on the canvas. */
  showHidden?: boolean;
}

/** What a picture is painted from: displays side by side, in the world's coordinates. */
export interface Stage {
  content: Container;
  /** Everything is on the canvas again as it was. */
  close(): void;
}

type Highlighted = Display & { highlightBound?(): void };

/** A new display that looks the same, drawn as finely as its new place asks for; one with a look is for a picture. */
export function copyDisplay({ scene }: CanvasContext, display: Display, look?: Look): Display | undefined {
  const record = scene.record(display, { texture: true });
  const { offsetX: x, offsetY: y } = record;
  const patch: DisplayPatch = { ...record, x, y, viewType: display.viewType, enableFill: display.enableFill };
  if (look && (look.tintColor !== undefined || record.layerColor)) {
    // The canvas shows pale layers darker than they are.
    const color = look.tintColor ?? colorToNumber(record.layerColor);
    Object.assign(patch, { layerColor: '', lineColor: color, fillColor: color });
  }
  if (look?.forceFill) Object.assign(patch, { isFill: true, enableFill: true });
  return createDisplayFn(display.type, patch);
}

export const toHex = (color: number) => `#${color.toString(16).padStart(6, '0')}`;

interface Part {
  display: Display;
  copy?: Display;
  /** Mirrors what the part belongs to. */
  flip?: Matrix;
  isShown: boolean;
}

/**
 * Puts copies of the displays onto a stage, scaled to pixels. Pictures come themselves, since a copy would need their
 * memory again: so the stage has to be closed before anybody else sees the canvas.
 */
export async function prepareStage(
  context: CanvasContext,
  displays: readonly Display[],
  scale: number,
  look: Look = {},
): Promise<() => Stage> {
  const { flipEach, showHidden = false } = look;
  const parts = displays.flatMap((whole): Part[] => {
    const flip = flipEach ? mirror(whole, flipEach, context.view) : undefined;
    return flattenOutputElements([whole]).map((display) => ({
      display,
      copy: display.type === DisplayType.BITMAP ? undefined : copyDisplay(context, display, look),
      flip,
      isShown: showHidden || whole.visible,
    }));
  });
  const content = new Container({ scale });
  parts.forEach(({ copy, flip, isShown }, order) => {
    if (!copy) return;
    if (flip) applyWorldMatrix(copy, flip);
    copy.visible = isShown;
    copy.zOrder = order;
    content.addChild(copy);
    if (look.ensureOnePxWidth) (copy as Highlighted).highlightBound?.();
  });
  try {
    await Promise.all(parts.map(({ display, copy = display }) => copy.asyncRenderComputeTask()));
    // Last, since photos take their time.
    await context.surface.whenPaintable();
  } catch (error) {
    content.destroy({ children: true });
    throw error;
  }

  return () => {
    // The frame around a picture under the pointer is no part of it.
    context.hover.clear();
    const borrowed = parts.flatMap((part, order) =>
      part.copy || part.display.destroyed ? [] : borrow(context, part, order),
    );
    for (const { node } of borrowed) content.addChild(node);
    return {
      content,
      close() {
        for (const { giveBack } of borrowed.reverse()) giveBack();
        content.destroy({ children: true });
      },
    };
  };
}

/** Moves a display into a frame that shows it where it was, and back to its place among its neighbours. */
function borrow({ view }: CanvasContext, { display, flip, isShown }: Part, order: number) {
  const { parent, visible, renderable } = display;
  const index = parent?.getChildIndex(display) ?? 0;
  const node = new Container({ zIndex: order });
  if (parent) setTransformFromMatrix(node, matrixIn(parent, view));
  if (flip) applyWorldMatrix(node, flip);
  node.addChild(display);
  // One whose copies are tried out isn't drawn on the canvas, and is part of the design all the same.
  Object.assign(display, { visible: isShown, renderable: true });
  return {
    node,
    giveBack() {
      Object.assign(display, { visible, renderable });
      if (parent) parent.addChildAt(display, index);
      else display.removeFromParent();
    },
  };
}

function mirror(display: Display, flip: string, world: Container): Matrix {
  const { x, y, width, height } = boundsToRect(getDisplaysBounds([display], world));
  const centre = { x: x + width / 2, y: y + height / 2 };
  const turn = scaling(flip.includes('x') ? -1 : 1, flip.includes('y') ? -1 : 1);
  return matrixOf(translation(-centre.x, -centre.y), turn, translation(centre.x, centre.y));
}
