import type { KeyInput, PointerInput } from '../core/pointer-input';
import type { Point } from '../geometry/types';
import { KCanvas } from '../k-canvas';
import type { DisplayJSON, DisplayPatch } from '../vocab/display-json';
import type { ToolMode } from '../vocab/tools';
import '../displays/all-displays';

type Hand = Partial<Pick<PointerInput, 'pointerId' | 'pointerType' | 'button' | 'shiftKey' | 'ctrlKey'>>;

const WORLD = { worldWidth: 388, worldHeight: 300 };

/**
 * A canvas with simulated input, which works in Node and in a page: `driver.tool('RECT').press(0, 0).move(20, 9).release()`.
 * Points are in millimetres of the world. Frames only run on request, and ids are numbers.
 */
export class CanvasDriver {
  readonly canvas: KCanvas;
  private readonly frames = new Set<() => void>();
  private hand: Required<Hand> = {
    pointerId: 1,
    pointerType: 'mouse',
    button: 0,
    shiftKey: false,
    ctrlKey: false,
  };
  private at: Point = { x: 0, y: 0 };
  private lastId = 0;

  constructor(
    options: Partial<ConstructorParameters<typeof KCanvas>[0]> = {},
    /** To be replaced for canvases that exchange records, as their ids must differ. */
    newId = () => `id-${++this.lastId}`,
  ) {
    this.canvas = new KCanvas(
      { appConfig: { width: 1000, height: 800 }, viewportConfig: WORLD, ...options },
      {
        now: () => 0,
        newId,
        nextFrame: (callback) => {
          this.frames.add(callback);
          return () => this.frames.delete(callback);
        },
      },
    );
  }

  load(records: DisplayPatch[]): this {
    this.canvas.addDisplayToContainerByJSON(records, { fromProjectInit: true, createNewGroupTag: false });
    this.canvas.recordOperationLog(this.canvas.getViewportDisplayObjects(), { needRecord: false });
    return this;
  }

  tool(mode: ToolMode): this {
    this.canvas.updateEditMode(mode);
    return this;
  }

  /** Options for the next presses. */
  with(hand: Hand): this {
    this.hand = { ...this.hand, ...hand };
    return this;
  }

  press(x: number, y: number): this {
    return this.send('down', { x, y });
  }

  move(x: number, y: number): this {
    return this.send('move', { x, y });
  }

  release(): this {
    return this.send('up', this.at);
  }

  cancel(): this {
    return this.send('cancel', this.at);
  }

  tap(x: number, y: number): this {
    return this.press(x, y).release();
  }

  key(key: KeyInput['key']): this {
    this.canvas.input.handleKey({ key });
    return this;
  }

  /** Runs everything that waits for the next frame. */
  frame(): this {
    const due = [...this.frames];
    this.frames.clear();
    for (const callback of due) callback();
    return this;
  }

  private send(phase: PointerInput['phase'], world: Point): this {
    this.at = world;
    const { canvas, hand } = this;
    const source = { nativeEvent: hand } as unknown as PointerInput['source'];
    canvas.pointers.handle(
      { phase, altKey: false, metaKey: false, ...hand, source },
      canvas.viewport.toScreen(world),
    );
    return this;
  }

  /** The design as it would be saved, from the bottom up. */
  records(): DisplayJSON[] {
    return this.canvas.getMultiDisplayJSON('all').sort((one, other) => one.zOrder - other.zOrder);
  }

  destroy(): void {
    this.canvas.destroy();
  }
}
