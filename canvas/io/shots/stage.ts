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

/** How displays look in a picture, if that differs from the canvas. */
export interface Look {
  /** Gives every shape this colour. */
  tintColor?: number;
  /** Fills every shape. */
  forceFill?: boolean;
  /** Mirrors each display about its own centre: "x", "y" or "xy". */
  flipEach?: string;
  /** Makes even the thinnest outline visible. */
  ensureOnePxWidth?: boolean;
  /** Includes displays that are hidden on the canvas. */
  showHidden?: boolean;
}

/** The content of a picture: displays side by side, in world coordinates. */
export interface Stage {
  content: Container;
  /** Puts everything back on the canvas as it was. */
  close(): void;
}

type Highlighted = Display & { highlightBound?(): void };

/** A copy that looks the same, with curves cut for its new place. With a look, the copy is for a picture. */
export function copyDisplay({ scene }: CanvasContext, display: Display, look?: Look): Display | undefined {
  const record = scene.record(display, { texture: true });
  const { offsetX: x, offsetY: y } = record;
  const patch: DisplayPatch = { ...record, x, y, viewType: display.viewType, enableFill: display.enableFill };
  if (look && (look.tintColor !== undefined || record.layerColor)) {
    // The canvas darkens the colours of pale layers. A picture shows the real colour.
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
  /** Mirrors the part together with the display to which it belongs. */
  flip?: Matrix;
  isShown: boolean;
}

/**
 * Puts copies of the displays on a stage, scaled to pixels. Pictures are moved there themselves, as copies would need their
 * memory again. So the stage has to be closed before the canvas is next shown.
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
    // Checked last, as loading photos takes a while.
    await context.surface.whenPaintable();
  } catch (error) {
    content.destroy({ children: true });
    throw error;
  }

  return () => {
    // Removes the frame that highlights the display under the pointer.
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

/**
 * Moves a display into a container that shows it at the same place. `giveBack` returns it to its place among its neighbours.
 */
function borrow({ view }: CanvasContext, { display, flip, isShown }: Part, order: number) {
  const { parent, visible, renderable } = display;
  const index = parent?.getChildIndex(display) ?? 0;
  const node = new Container({ zIndex: order });
  if (parent) setTransformFromMatrix(node, matrixIn(parent, view));
  if (flip) applyWorldMatrix(node, flip);
  node.addChild(display);
  // A display isn't drawn on the canvas while copies of it are previewed, but it still belongs to the design.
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
