import type { CanvasView } from '@/canvas/core/canvas-context';
import type { CanvasPlugin, PluginDisplayFactory } from '@/canvas/core/canvas-plugin';

type PluginDisplay = NonNullable<ReturnType<PluginDisplayFactory>>;

export interface AxisIcon {
  icon: { dPath: string; isFill?: boolean; lineColor?: number; fillColor?: number };
  /** In mm. By default, the icon stands beside the work area. */
  x?: number;
  /** The distance from the axis. */
  y?: number;
  width?: number;
  height?: number;
}

const BASE_HEIGHT = 110;
const ICON_DISTANCE = 6;
const LINE_WIDTH = 2;
const GREEN = 2670148;
const ICON_COLOR = 268172;
/** The height at which a cylinder job turns its piece: a line across the canvas, and what lies above it is covered. */
export class CentralAxisPlugin implements CanvasPlugin {
  readonly type = 'device-canvas-plugin';
  viewport?: CanvasView;
  createDisplayFn?: PluginDisplayFactory;
  mask?: PluginDisplay;
  axis?: PluginDisplay;
  axisContainer?: PluginDisplay;
  interactiveIcons: PluginDisplay[] = [];
  /** From the top of the work area, in mm. */
  protected height = 0;
  private options: AxisIcon[] = [];

  constructor(
    readonly name: string,
    /** The opacity of the cover. It has to be above 0 even for an invisible cover, so that it still catches taps. */
    private readonly coverAlpha: number,
  ) {}

  init(viewport: CanvasView): void {
    this.viewport = viewport;
  }

  initStageDisplay(create: PluginDisplayFactory): PluginDisplay | undefined {
    this.createDisplayFn = create;
    this.axisContainer = create('CONTAINER');
    return this.axisContainer;
  }

  initViewportDisplay(create: PluginDisplayFactory): { display: PluginDisplay; targetContainer: string } {
    this.mask = create('CONTAINER')!;
    return { display: this.mask, targetContainer: 'layerBetweenDisplayAndGrid' };
  }

  updateCentralAxis(options: AxisIcon[], { startY = BASE_HEIGHT }: { startY?: number } = {}): void {
    this.options = options;
    this.height = startY;
    this.draw();
  }

  protected draw(): void {
    const { createDisplayFn: create, viewport, mask, axisContainer } = this;
    if (!create || !viewport || !axisContainer || !mask) return;
    for (const part of [...mask.removeChildren(), ...axisContainer.removeChildren()]) {
      part.destroy({ children: true });
    }
    const rect = (name: string, width: number, height: number, color: number, alpha: number) =>
      create('RECT', {
        ...{ name, x: 0, y: 0, width, height, viewType: 'print' },
        fill: { visible: true, color, alpha },
        stroke: { visible: false },
      });
    const cover = rect('AXIS_MASK', viewport.worldWidth, this.height, 0, this.coverAlpha);
    if (cover) mask.addChild(cover);
    this.axis = rect('CENTRAL_AXIS', viewport.screenWidth, LINE_WIDTH, GREEN, 1);
    this.interactiveIcons = this.options.flatMap((option) => this.makeIcon(create, option) ?? []);
    for (const part of [this.axis, ...this.interactiveIcons]) if (part) axisContainer.addChild(part);
    this.follow();
  }

  /** Doesn't make the parts again, so that they can be dragged. */
  protected moveTo(height: number): void {
    this.height = height;
    const [cover] = this.mask?.children ?? [];
    if (cover) cover.height = height;
    this.follow();
  }

  private makeIcon(
    create: PluginDisplayFactory,
    { icon, width, height }: AxisIcon,
  ): PluginDisplay | undefined {
    const { dPath, isFill = true, lineColor = ICON_COLOR, fillColor = ICON_COLOR } = icon;
    const size = { ...(width && { width }), ...(height && { height }) };
    const display = create('PATH', { dPath, isFill, lineColor, fillColor, ...size });
    if (!display) return undefined;
    const bounds = display.getLocalBounds();
    display.pivot.set(bounds.x + bounds.width / 2, bounds.y + bounds.height / 2);
    return display;
  }

  /** Line and icons stay at their place of the design while the view moves. */
  private follow(): void {
    const { viewport, height } = this;
    if (!viewport) return;
    if (this.axis) this.axis.y = viewport.toScreen({ x: 0, y: height }).y;
    this.interactiveIcons.forEach((display, at) => {
      const { x = viewport.worldWidth + ICON_DISTANCE, y = 0 } = this.options[at]!;
      const place = viewport.toScreen({ x, y: height + y });
      display.position.set(place.x, place.y);
    });
  }

  onViewportMove(): void {
    this.follow();
  }
  onViewportScale(): void {
    this.follow();
  }
  resize(): void {
    this.draw();
  }

  /** Where the job starts. */
  get startY(): number {
    return this.height;
  }

  updateCentralAxisStatus(isVisible: boolean): void {
    for (const part of [this.axisContainer, this.mask]) if (part) part.visible = isVisible;
  }

  destroy(): void {
    for (const part of [this.mask, this.axisContainer]) part?.destroy({ children: true });
    this.mask = undefined;
    this.axisContainer = undefined;
    this.axis = undefined;
    this.interactiveIcons = [];
  }
}
