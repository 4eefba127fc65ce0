import type { TooltipOptions } from '../../floating/tooltip/tooltip-directive';

export interface ShareOption {
  name: string;
  /** The name of an icon, or the address of an image. */
  icon?: string;
  className?: string;
  /** Only changes the look: a tap is still reported. */
  disabled?: boolean;
  tooltipOptions?: TooltipOptions;
}

const ROW_LENGTH = 5;

export function shareRows(options: readonly ShareOption[]): ShareOption[][] {
  return Array.from({ length: Math.ceil(options.length / ROW_LENGTH) }, (_, row) =>
    options.slice(row * ROW_LENGTH, (row + 1) * ROW_LENGTH),
  );
}
