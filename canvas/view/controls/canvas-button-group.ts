/*
 * Lays out a set of buttons in a row or column and, unless they are separate, draws one background
 * behind them with dividing lines. The constructor first merges the group's style into each
 * button's options, then places the buttons, hides their own backgrounds and evens out the widths
 * of a column. `renderContent` comes last, because it takes its measures from the finished
 * buttons.
 */
import { Container, Graphics } from 'pixi.js';
import { CanvasButton, type CanvasButtonOptions, type ControlStyle } from './canvas-button';
import { CONTROL_ALPHA, ControlDirection, getThemeConfig } from './control-theme';

export interface CanvasButtonGroupOptions extends ControlStyle {
  x?: number;
  y?: number;
  /** Without a value, the buttons keep their own state. */
  disabled?: boolean | null;
  orientation?: ControlDirection;
  /** The space between separate buttons. */
  space?: number;
  /** Gives each button its own background. */
  separate?: boolean;
  buttons: CanvasButtonOptions[];
}

/**
 * Options that buttons take over from their group: those in the first list if their own value is empty or 0, the others only
 * if they have none.
 */
const COMMON = [
  'theme',
  'padding',
  'iconPosition',
  'fill',
  'fillActive',
  'stroke',
  'strokeActive',
  'fillAlpha',
  'fillActiveAlpha',
  'textStyle',
  'textActiveStyle',
] as const;
const COMMON_UNLESS_GIVEN = [
  'strokeWidth',
  'strokeAlpha',
  'strokeActiveWidth',
  'strokeActiveAlpha',
  'radius',
] as const;

/**
 * The inherited values are spread last, so they replace the button's own. With a group padding of
 * 4 and radius of 6, a button with 0 for both gets padding 4 but keeps radius 0. A name that
 * neither side sets ends up undefined, which `CanvasButton` drops in favour of its theme.
 */
function inheritStyle(button: CanvasButtonOptions, group: ControlStyle): CanvasButtonOptions {
  const inherited: Record<string, unknown> = {};
  for (const name of COMMON) inherited[name] = button[name] || group[name];
  for (const name of COMMON_UNLESS_GIVEN) inherited[name] = button[name] ?? group[name];
  return { ...button, ...inherited };
}

/** Buttons in a row or column with a common background. */
export class CanvasButtonGroup extends Container {
  readonly buttons: CanvasButton[];
  private readonly background = new Graphics({ eventMode: 'none' });
  private readonly isVertical: boolean;
  private isGroupDisabled = false;

  constructor(private readonly options: CanvasButtonGroupOptions) {
    super({ x: options.x ?? 0, y: options.y ?? 0 });
    this.isVertical = options.orientation === ControlDirection.VERTICAL;
    this.buttons = options.buttons.map((button) => new CanvasButton(inheritStyle(button, options)));
    this.addChild(this.background, ...this.buttons);
    this.place();
    if (typeof options.disabled === 'boolean') this.isDisabled = options.disabled;
    if (!options.separate) for (const button of this.buttons) button.hide();
    // Must follow `hide`, which renders each button again and so sets its width back to that of
    // its content.
    if (this.isVertical) {
      // The leading 0 keeps an empty group from getting a width of -Infinity.
      const widest = Math.max(0, ...this.buttons.map(({ buttonWidth }) => buttonWidth));
      for (const button of this.buttons) button.widen(widest);
    }
    this.renderContent();
  }

  private place(): void {
    const { separate = false, space = 0 } = this.options;
    let offset = 0;
    for (const button of this.buttons) {
      button.position.set(this.isVertical ? 0 : offset, this.isVertical ? offset : 0);
      // `space` counts only for separate buttons; joined ones touch, as they share a background.
      offset += (this.isVertical ? button.buttonHeight : button.buttonWidth) + (separate ? space : 0);
    }
  }

  get isDisabled(): boolean {
    return this.isGroupDisabled;
  }

  /**
   * Overwrites the state of each button, including one that was disabled by its own options.
   */
  set isDisabled(isDisabled: boolean) {
    this.isGroupDisabled = isDisabled;
    for (const button of this.buttons) button.isDisabled = isDisabled;
  }

  /** Draws the common background, and a line before every button except the first. */
  renderContent(): void {
    const { background, buttons, isVertical, options } = this;
    // Cleared before the early return, so nothing old stays visible.
    background.clear();
    const last = buttons.at(-1);
    if (options.separate || !last) return;
    const theme = getThemeConfig(options.theme);
    const { fill = theme.fill, fillAlpha = theme.fillAlpha, radius = theme.radius } = options;
    const { stroke: color = theme.stroke, strokeWidth = theme.strokeWidth } = options;
    const { strokeAlpha = theme.strokeAlpha } = options;
    // Along the group's direction, the far edge of the last button is the total length. Buttons 28
    // and 30 wide in a row give 28 + 30 = 58.
    const width = isVertical ? last.buttonWidth : last.x + last.buttonWidth;
    const height = isVertical
      ? last.y + last.buttonHeight
      : Math.max(...buttons.map(({ buttonHeight }) => buttonHeight));
    background
      .roundRect(0, 0, width, height, radius)
      .fill({ color: fill, alpha: fillAlpha })
      .stroke({ width: strokeWidth, color, alpha: strokeAlpha });
    for (const { x, y, buttonWidth, buttonHeight } of buttons.slice(1)) {
      background.moveTo(x, y).lineTo(isVertical ? x + buttonWidth : x, isVertical ? y : y + buttonHeight);
    }
    // The dividing lines have half the border's opacity. A single button has none, so there is no
    // path to stroke.
    if (buttons.length > 1) background.stroke({ width: strokeWidth, color, alpha: strokeAlpha / 2 });
  }

  show(): void {
    this.alpha = CONTROL_ALPHA.full;
  }

  /**
   * Fades the whole group, buttons included, through the container's alpha and leaves `visible` as
   * it is.
   */
  hide(): void {
    this.alpha = CONTROL_ALPHA.min;
  }
}
