import { applyDisplayJSON } from '../../core/apply-display';
import { buildDisplays } from '../../core/build-displays';
import type { CanvasContext } from '../../core/canvas-context';
import { createDisplayFn } from '../../displays/factory';
import { TextDisplay } from '../../displays/text/text-display';
import { findAttributes } from '../../history/redraw';
import { DisplayType } from '../../vocab/display-types';
import type { TextEditOptions } from './text-edit-config';

/** The text to edit. `add` is set if it has to be added to the design first. */
interface EditedText {
  text: TextDisplay;
  add?(): void;
}

const isText = (display: unknown): display is TextDisplay => display instanceof TextDisplay;

/** Finds the text to edit. A text that was left blank has been removed, so undo and redo restore it from the history. */
export function findEditedText(context: CanvasContext, options: TextEditOptions): EditedText | undefined {
  const { target } = options;
  const found = typeof target === 'string' ? context.scene.find(target) : target;
  if (found) return isText(found) ? { text: found } : undefined;
  const known = typeof target === 'string' ? recallText(context, target) : undefined;
  return known ?? createText(context, options);
}

function recallText(context: CanvasContext, id: string): EditedText | undefined {
  const record = findAttributes(context.history.stack, id);
  if (!record) return undefined;
  const [text] = buildDisplays(context, { displayJSONs: [record], createNewGroupTag: false });
  if (!isText(text)) return undefined;
  const add = () => {
    const options = { autoSelected: false, ignoreUpdateZOrder: true, formHistory: true };
    context.scene.add([text], options);
    applyDisplayJSON(text, record, context.view);
  };
  return { text, add };
}

/** Makes a text with the corner of its box at the point. */
function createText(
  { scene, view }: CanvasContext,
  { target, type, globalPoint, targetJSON }: TextEditOptions,
): EditedText | undefined {
  // Undo may lead back to an edit whose text was removed by another step.
  if (type !== 'create' && !globalPoint && !targetJSON) return undefined;
  const { x, y, ...own } = targetJSON ?? {};
  const text = createDisplayFn(DisplayType.TEXT, own);
  if (!isText(text)) return undefined;
  if (typeof target === 'string') text.id = target;
  const corner = view.toWorld(globalPoint ?? { x: 0, y: 0 });
  const add = () => {
    scene.add([text], { autoSelected: false });
    text.placeAt({ x: x ?? corner.x, y: y ?? corner.y }, view);
  };
  return { text, add };
}
