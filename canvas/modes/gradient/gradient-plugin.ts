import type { Container } from 'pixi.js';
import { copyData, isSameData } from '@/common/plain-data';
import type { CanvasContext } from '../../core/canvas-context';
import type { CanvasPlugin } from '../../core/canvas-plugin';
import type { ChannelMessage } from '../../core/channels';
import { KGraphic, withoutZeroSide } from '../../displays/k-graphic';
import type { Size } from '../../geometry/types';
import { colorToNumber } from '../../paint/color-number';
import { endsOfGradient, initialEnds, placeGradient } from '../../paint/gradient-placement';
import type { Gradient, Paint } from '../../vocab/display-style';
import { DisplayType, GradientType, PaintType } from '../../vocab/display-types';
import { type ColorStop, GradientEditor } from './gradient-editor';

type Painted = 'fill' | 'stroke';

/** The displays that can have a gradient. */
export function paintable(displays: readonly unknown[]): KGraphic[] {
  const hasPaint = (display: unknown): display is KGraphic =>
    display instanceof KGraphic && display.type !== DisplayType.BITMAP;
  return displays.filter(hasPaint);
}

const gradientOf = (display: KGraphic, painted: Painted): Gradient | undefined => {
  const paint = display.displayStyle?.[painted];
  return paint?.paintType === PaintType.GRADIENT ? paint.gradient : undefined;
};

/** A stroke is painted after the display's scale, so the scale has to be included. */
function sizeOf(display: KGraphic, painted: Painted): Size {
  const { width, height } = withoutZeroSide(display.getLocalBounds().rectangle);
  if (painted === 'fill') return { width, height };
  return { width: width * Math.abs(display.scale.x), height: height * Math.abs(display.scale.y) };
}

const toStops = ({ stops }: Gradient): ColorStop[] =>
  stops.map(({ color, alpha, offset }) => ({ color, alpha, ratio: offset }));

/**
 * Edits the gradient of the selection. Each drag is one step of the history. The handles follow undo, panels and transforms.
 * The editor closes when something else is selected or another tool is chosen.
 */
export class GradientPlugin implements CanvasPlugin {
  readonly name = 'gradientEditor';
  readonly type = 'build-in';
  readonly editor: GradientEditor;
  private readonly painted: Painted;
  private readonly ids: string;
  /** The paints before a drag, for cancelling it. */
  private before: (Paint | undefined)[] | undefined;
  private cancelFrame: (() => void) | undefined;
  /** The gradient that was painted last. If the display still has it, nothing needs to be updated. */
  private shown: Gradient | undefined;

  constructor(
    private readonly context: CanvasContext,
    displays: KGraphic[],
    isStroke: boolean,
    private readonly onClose: () => void,
  ) {
    this.painted = isStroke ? 'stroke' : 'fill';
    this.ids = displays.map(({ id }) => id).join();
    const known = gradientOf(displays[0]!, this.painted);
    const color = displays[0]!.displayStyle?.[this.painted]?.color ?? 0;
    const fresh = [
      { color, ratio: 0, alpha: 1 },
      { color: 0xffffff, ratio: 1, alpha: 1 },
    ];
    this.editor = new GradientEditor(displays, known ? toStops(known) : fresh, isStroke, context.view);
    if (known) this.read();
    else this.edit(() => this.editor.showEnds(initialEnds(GradientType.LINEAR)));
    this.editor.updateAttachedObj = () => this.paintLater();
    this.editor.onPress = () => this.press();
    this.editor.onRelease = (isCancelled) => this.release(isCancelled);
  }

  initStageDisplay(): Container {
    this.switchHandles(false);
    return this.editor;
  }

  /** Hides the selection's box and the handle that bends texts, as they would be in the way. */
  private switchHandles(isVisible: boolean): void {
    const { plugins, selection } = this.context;
    selection.transformer.visible = isVisible;
    plugins.notify({ eventName: 'TEXT_CURVE_CHANGE_VISIBLE', data: isVisible });
  }

  private get displays(): KGraphic[] {
    return this.editor.attachedDisplayArr;
  }

  /** Changes the gradient from a panel, as one step of the history. */
  edit(change: (editor: GradientEditor) => void): void {
    change(this.editor);
    this.paint();
    this.record();
  }

  private record(): void {
    const { context, displays, painted } = this;
    const attributes = { [painted]: copyData(displays[0]!.displayStyle?.[painted]) };
    context.changes.run({ type: 'update', displays, attributes }, () => {});
  }

  // Dragging.

  private press(): void {
    this.before = this.displays.map(({ displayStyle }) => copyData(displayStyle?.[this.painted]));
  }

  private release(isCancelled: boolean): void {
    const { before, displays, painted } = this;
    this.before = undefined;
    this.stopFrame();
    if (!before) return;
    if (isCancelled) {
      displays.forEach((display, at) => {
        if (!display.destroyed) display.parseJSON({ [painted]: before[at] });
      });
      this.read();
      return;
    }
    this.paint();
    const isSame = displays.every(({ displayStyle }, at) => isSameData(displayStyle?.[painted], before[at]));
    if (!isSame) this.record();
  }

  /** At most once per frame, as painting takes long. */
  private paintLater(): void {
    if (!this.before) return;
    this.cancelFrame ??= this.context.services.nextFrame(() => {
      this.cancelFrame = undefined;
      this.paint();
      this.context.changes.step({ [this.painted]: this.displays[0]!.displayStyle?.[this.painted] });
    });
  }

  private stopFrame(): void {
    this.cancelFrame?.();
    this.cancelFrame = undefined;
  }

  private paint(): void {
    const { configArr, ends } = this.editor;
    const stops = configArr.map(({ color, ratio, alpha = 1 }) => ({
      color: colorToNumber(color),
      alpha,
      offset: ratio,
    }));
    for (const display of this.displays) {
      if (display.destroyed) continue;
      const gradient = { ...placeGradient(ends, sizeOf(display, this.painted)), stops };
      display.parseJSON({ [this.painted]: { paintType: PaintType.GRADIENT, visible: true, gradient } });
    }
    this.shown = gradientOf(this.displays[0]!, this.painted);
  }

  // Changes from elsewhere.

  /** Updates the handles to the present gradient. */
  private read(): void {
    const [display] = this.displays;
    const gradient = display && !display.destroyed ? gradientOf(display, this.painted) : undefined;
    if (!gradient || isSameData(gradient, this.shown)) return;
    this.shown = gradient;
    const { selectedStop } = this.editor;
    this.editor.setStops(toStops(gradient));
    this.editor.selectStop(selectedStop);
    this.editor.showEnds(endsOfGradient(gradient, sizeOf(display!, this.painted)));
  }

  onTransformerChange(): void {
    if (!this.before) this.read();
  }

  /** Checked in the next frame: undo empties the selection for a moment, and may replace the displays. */
  onTransformerSelect(): void {
    this.editor.cancel();
    this.cancelFrame ??= this.context.services.nextFrame(() => {
      this.cancelFrame = undefined;
      this.follow();
    });
  }

  private follow(): void {
    const displays = paintable(this.context.selection.displays);
    const isSame = displays.map(({ id }) => id).join() === this.ids;
    if (!isSame || !gradientOf(displays[0]!, this.painted)) {
      this.onClose();
      return;
    }
    this.displays.splice(0, this.displays.length, ...displays);
    for (const display of displays) display.scaleLine = this.editor;
    this.read();
  }

  onMessage({ eventName }: ChannelMessage): void {
    if (eventName === 'SUB_EDIT_MODE_CHANGED' || eventName === 'EDIT_MODE_CHANGED') this.onClose();
  }

  destroy(): void {
    this.editor.cancel();
    this.stopFrame();
    for (const display of this.displays) if (display.scaleLine === this.editor) display.scaleLine = undefined;
    this.switchHandles(true);
  }
}
