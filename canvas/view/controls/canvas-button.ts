/*
 * Shows a button made of an icon, a label or both, and turns a press and release on it into an
 * action. Style values come from the theme, overridden by the options, and are kept in one object
 * that `show` and `hide` change later. Changes of the active or hover state run `renderContent`,
 * which picks the icon, measures the parts, sets the button's size and ends with `draw` for the
 * background. Disabling only changes opacity and event handling. The button owns its icons and its
 * text and destroys them with itself.
 */
import { Container, type FederatedPointerEvent, Graphics, Text, type TextStyleOptions } from 'pixi.js';
import type { Size } from '../../geometry/types';
import { ControlIcon, type IconSource, iconToSprite } from './control-icon';
import { ButtonType, CONTROL_ALPHA, ControlShape, getThemeConfig, IconPosition } from './control-theme';

export interface ControlStyle {
  theme?: string;
  padding?: number;
  radius?: number;
  iconPosition?: IconPosition;
  fill?: number;
  fillAlpha?: number;
  fillActive?: number;
  fillActiveAlpha?: number;
  stroke?: number;
  strokeWidth?: number;
  strokeAlpha?: number;
  strokeActive?: number;
  strokeActiveWidth?: number;
  strokeActiveAlpha?: number;
  textStyle?: TextStyleOptions;
  textActiveStyle?: TextStyleOptions;
}

export interface CanvasButtonOptions extends ControlStyle {
  label?: string | null;
  x?: number;
  y?: number;
  shape?: ControlShape;
  icon?: IconSource;
  iconHover?: IconSource;
  iconActive?: IconSource;
  iconActiveHover?: IconSource;
  iconSize?: number;
  disabled?: boolean;
  active?: boolean;
  visible?: boolean;
  action?: ((event: FederatedPointerEvent) => void) | null;
  type?: ButtonType;
}

const ICON_SIZE = 20;

/**
 * Removes undefined entries, since spreading them would wipe out the theme's values. Values such
 * as 0 and null stay.
 */
const given = <T extends object>(options: T): Partial<T> =>
  Object.fromEntries(Object.entries(options).filter(([, value]) => value !== undefined)) as Partial<T>;

/** A button in the scene, which moves and scales with its parent. */
export class CanvasButton extends Container {
  buttonWidth = 0;
  buttonHeight = 0;
  isClickDown = false;
  private readonly layout = new Graphics();
  private readonly content = new Container({ eventMode: 'none' });
  private readonly text: Text | null;
  private readonly iconSize: number;
  private readonly icons: Record<'inactive' | 'hover' | 'active' | 'activeHover', Container | undefined>;
  private readonly style;
  private buttonActive = false;
  private isButtonHover = false;
  private isButtonDisabled = false;

  constructor(private readonly options: CanvasButtonOptions = {}) {
    super({ eventMode: 'static', cursor: 'pointer', visible: options.visible ?? true });
    // A fresh object, so later changes of the alphas touch neither the options nor the theme.
    this.style = { ...getThemeConfig(options.theme), ...given(options) };
    const { label } = options;
    this.text = label ? new Text({ text: label, style: this.style.textStyle }) : null;
    // An icon beside a label is as high as the text, unless a size is given.
    this.iconSize = options.iconSize ?? this.text?.height ?? ICON_SIZE;
    this.icons = this.makeIcons();
    this.addChild(this.layout, this.content);
    this.on('pointerover', () => this.setHover(true));
    this.on('pointerout', () => this.setHover(false));
    this.on('pointerdown', (event) => {
      // Keeps the press from reaching the containers above, which would otherwise get it as well.
      event.stopPropagation();
      this.isClickDown = true;
    });
    this.on('pointerup', this.click, this);
    // A press that moves off the button is cancelled.
    this.on('pointerupoutside', this.disarm, this);
    this.on('pointercancel', this.disarm, this);
    // This setter does the first render, so the style, the text and the icons have to exist by
    // now.
    this.isActive = options.active ?? false;
    this.isDisabled = options.disabled ?? false;
    this.position.set(options.x ?? 0, options.y ?? 0);
  }

  /**
   * States without an icon of their own share the container of a simpler state: hover falls back
   * to inactive, active to inactive, and active hover to active. With `iconActive` alone, that
   * icon serves all four. A shared container avoids loading the same picture twice.
   */
  private makeIcons(): CanvasButton['icons'] {
    const { iconActive, icon = iconActive, iconHover, iconActiveHover } = this.options;
    const make = (source?: IconSource) => (source ? iconToSprite(source, this.iconSize) : undefined);
    const own = (source: IconSource | undefined, common: Container | undefined) =>
      source === undefined || source === icon ? common : make(source);
    const inactive = make(icon);
    const active = own(iconActive, inactive);
    return { inactive, hover: own(iconHover, inactive), active, activeHover: own(iconActiveHover, active) };
  }

  get isActive(): boolean {
    return this.buttonActive;
  }

  /**
   * Redraws but doesn't call the action, so code can set the state without causing a click.
   */
  set isActive(isActive: boolean) {
    this.buttonActive = isActive;
    this.renderContent();
  }

  get isHover(): boolean {
    return this.isButtonHover;
  }

  set isHover(isHover: boolean) {
    this.setHover(isHover);
  }

  private setHover(isHover: boolean): void {
    this.isButtonHover = isHover;
    this.renderContent();
  }

  get isDisabled(): boolean {
    return this.isButtonDisabled;
  }

  /**
   * Also drops a press in progress, so a release after enabling the button again does nothing. The
   * opacity goes to the two inner containers, which leaves the alpha of the button itself free for
   * others.
   */
  set isDisabled(isDisabled: boolean) {
    this.isButtonDisabled = isDisabled;
    this.eventMode = isDisabled ? 'none' : 'static';
    this.disarm();
    const alpha = isDisabled ? CONTROL_ALPHA.half : CONTROL_ALPHA.full;
    this.layout.alpha = alpha;
    this.content.alpha = alpha;
  }

  private disarm(): void {
    this.isClickDown = false;
  }

  /**
   * Counts only if the press began on this button and wasn't cancelled. The press is cleared and a
   * checkbox switched before the action runs, so the action already sees the new `isActive`.
   */
  private click(event: FederatedPointerEvent): void {
    if (!this.isClickDown) return;
    this.disarm();
    if (this.options.type === ButtonType.CHECKBOX) this.isActive = !this.isActive;
    if (typeof this.options.action === 'function') this.options.action(event);
  }

  private get icon(): Container | undefined {
    const { inactive, hover, active, activeHover } = this.icons;
    if (this.buttonActive) return this.isButtonHover ? activeHover : active;
    return this.isButtonHover ? hover : inactive;
  }

  /** While a picture is loading, its later size is used. */
  private sizeOf(icon: Container): Size {
    // Only loaded pictures take `iconSize`. A container given as the icon keeps its own measured
    // size.
    const isPicture = icon instanceof ControlIcon;
    return {
      width: isPicture ? this.iconSize : icon.width,
      height: isPicture ? this.iconSize : icon.height,
    };
  }

  /**
   * Computes the size anew from the parts on display, so `buttonWidth` and `buttonHeight` may
   * differ between states whose icons or text styles differ.
   */
  renderContent(): void {
    const { content, icon, text } = this;
    const { padding, textStyle, textActiveStyle } = this.style;
    // Only detached, not destroyed, as the icons and the text are used again in later renders.
    content.removeChildren();
    const iconSize = icon && this.sizeOf(icon);
    const textStyleNow = this.buttonActive ? textActiveStyle : textStyle;
    // Set before the text is measured below, because the style decides its width and height.
    if (text && textStyleNow) text.style = textStyleNow;

    const parts: [Container, Size][] = [];
    if (icon && iconSize) parts.push([icon, iconSize]);
    if (text) parts.push([text, { width: text.width, height: text.height }]);
    if (this.style.iconPosition === IconPosition.RIGHT) parts.reverse();
    const isEmpty = parts.length === 0;
    // Padding goes before, between and after the parts: an icon of 20 and a text of 40 with
    // padding 2 give 2 + 22 + 42 = 66. A button without parts has no size at all.
    const width = isEmpty ? 0 : parts.reduce((sum, [, size]) => sum + size.width + padding, padding);
    // An icon decides the height even if the text is higher; the text counts only when it stands
    // alone.
    const height = isEmpty ? 0 : (iconSize ?? parts[0]![1]).height + 2 * padding;
    const isSquare = icon && !text;
    // A button with only an icon becomes a square of the longer side. An icon of 10 by 20 with
    // padding 2 gives 14 by 24, so 24 by 24.
    this.buttonWidth = isSquare ? Math.max(width, height) : width;
    this.buttonHeight = isSquare ? Math.max(width, height) : height;

    // Shares out the room gained by the square: in that example x is (24 - 14) / 2 + 2 = 7, which
    // centres the icon.
    let x = (this.buttonWidth - width) / 2 + padding;
    for (const [part, size] of parts) {
      part.position.set(x, (this.buttonHeight - size.height) / 2);
      content.addChild(part);
      x += size.width + padding;
    }
    this.draw();
  }

  draw(): void {
    const { buttonWidth: width, buttonHeight: height, style } = this;
    const [fill, stroke] = this.buttonActive
      ? [
          { color: style.fillActive, alpha: style.fillActiveAlpha },
          { width: style.strokeActiveWidth, color: style.strokeActive, alpha: style.strokeActiveAlpha },
        ]
      : [
          { color: style.fill, alpha: style.fillAlpha },
          { width: style.strokeWidth, color: style.stroke, alpha: style.strokeAlpha },
        ];
    this.layout.clear();
    // An empty button leaves the cleared background blank instead of showing a bare border.
    if (width === 0) return;
    if (this.options.shape === ControlShape.ELLIPSE) {
      this.layout.ellipse(width / 2, height / 2, width / 2, height / 2);
    } else {
      this.layout.roundRect(0, 0, width, height, style.radius);
    }
    this.layout.fill(fill).stroke(stroke);
  }

  /**
   * Replaces the alphas for both states in the style; the earlier values aren't kept, so `show`
   * goes to full opacity and not back to those of the options.
   */
  private setAlphas(alpha: number): void {
    const alphas = { fillAlpha: alpha, fillActiveAlpha: alpha, strokeAlpha: alpha, strokeActiveAlpha: alpha };
    Object.assign(this.style, alphas);
    this.renderContent();
  }

  show(): void {
    this.setAlphas(CONTROL_ALPHA.full);
  }

  /** Hides the button's background, so that the group's can be seen. The button can still be pressed. */
  hide(): void {
    this.setAlphas(CONTROL_ALPHA.min);
  }

  /** Used for a column of buttons with the same width. */
  widen(width: number): void {
    // Centres the content in the wider button, 1 pixel further right when 28 becomes 30. The old
    // width is needed here, so it is overwritten only afterwards.
    this.content.x = (width - this.buttonWidth) / 2;
    this.buttonWidth = width;
    this.draw();
  }

  /**
   * A container shared by several states comes up more than once in the loop, hence the check for
   * `destroyed`. Icons passed in as containers are destroyed too, so the caller can't use them for
   * anything else afterwards.
   */
  override destroy(): void {
    // Parts that aren't shown at the moment are no children, so they are destroyed here.
    for (const part of [...Object.values(this.icons), this.text]) if (part && !part.destroyed) part.destroy();
    super.destroy({ children: true });
  }
}
