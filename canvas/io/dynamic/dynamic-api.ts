import { AsyncQueue } from '@/common/queue';
import type { CanvasContext } from '../../core/canvas-context';
import type { Display } from '../../displays/display';
import {
  type DrawingParts,
  type DynamicDisplay,
  formerAttributes,
  replaceContent,
  updateDynamicDisplays,
} from './dynamic-displays';
import { type AdjustOptions, adjustDisplay } from './fit-displays';

/** Templates whose pictures, texts and drawings are replaced by the host. */
export function dynamicApi(context: CanvasContext) {
  /** If two pictures come for one place, the last one stays, even if it is loaded first. */
  const updates = new AsyncQueue();
  const parts: DrawingParts = new Map();
  return {
    getBatchDisplayAttr: (id: string) => formerAttributes(context, id),
    updateDynamicDisplay: (
      items: readonly DynamicDisplay[],
      options?: { isNeedRefreshZOrder?: boolean; isNeedRecord?: boolean },
    ) => updates.pushAsync(() => updateDynamicDisplays(context, parts, items, options)),
    replaceDisplay: (displays: Display[], item: DynamicDisplay) => replaceContent(context, displays, item),
    adjustDisplay: (displays: readonly Display[], options: AdjustOptions): void =>
      adjustDisplay(context.view, displays, options),
  };
}
