import type { Container } from 'pixi.js';
import type { Bounds } from '../../geometry/types';
import type { CanvasButtonOptions } from '../../view/controls/canvas-button';
import { CanvasButtonGroup, type CanvasButtonGroupOptions } from '../../view/controls/canvas-button-group';
import { GroupAlign } from '../../view/controls/control-theme';

/** The host's settings for the crop tool. The toolbar is shown only if both buttons are defined. */
export interface CutterConfig {
  confirm?: Partial<CanvasButtonOptions>;
  cancel?: Partial<CanvasButtonOptions>;
  groupConfig?: Partial<CanvasButtonGroupOptions> & { margin?: number; align?: GroupAlign };
  /** Shows a box around the whole picture as soon as the tool is chosen. */
  showDefaultArea?: boolean;
}

const STYLE = {
  padding: 0,
  strokeWidth: 0,
  strokeActiveWidth: 0,
  stroke: 9610137,
  strokeAlpha: 0.3,
} as const;
const BUTTON = { iconSize: 24, padding: 2 } as const;

export function createCropToolbar(
  { confirm, cancel, groupConfig }: CutterConfig,
  actions: { confirm(): void; cancel(): void },
): CanvasButtonGroup | undefined {
  if (!confirm || !cancel) return undefined;
  const button = (name: 'confirm' | 'cancel', options: Partial<CanvasButtonOptions>) => ({
    iconSize: BUTTON.iconSize,
    ...options,
    icon: options.icon ?? name,
    iconHover: options.iconHover ?? `${name}_hover`,
    action: () => actions[name](),
    padding: BUTTON.padding,
  });
  const buttons = [button('cancel', cancel), button('confirm', confirm)];
  return new CanvasButtonGroup({ ...groupConfig, ...STYLE, buttons });
}

/** Places the toolbar below the crop box, which is given in screen coordinates. */
export function placeCropToolbar(
  toolbar: Container,
  box: Bounds,
  options: CutterConfig['groupConfig'] = {},
): void {
  const { margin = 0, align = GroupAlign.END } = options;
  const { width } = toolbar;
  const x = { start: box.minX, center: (box.minX + box.maxX - width) / 2, end: box.maxX - width }[align];
  toolbar.position.set(x, box.maxY + margin);
}
