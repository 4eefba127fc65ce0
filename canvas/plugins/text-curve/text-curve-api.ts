/*
 * Lets the host reach the curve handle and change its settings. The plugin is looked up at each
 * use, so registering or removing it later takes effect, and without it updates do nothing.
 */
import type { CanvasContext } from '../../core/canvas-context';
import type { TextCurveHandleContainer } from './text-curve-handle-container';
import type { TextCurvePlugin } from './text-curve-plugin';

export function textCurveApi({ plugins }: CanvasContext) {
  const find = () => plugins.find('textCurve') as TextCurvePlugin | undefined;
  return {
    /** Undefined unless the host's options have settings for it. */
    get textCurve(): TextCurveHandleContainer | undefined {
      return find()?.container;
    },
    updateTextCurveConfig(config: { handleEnabled?: boolean }): void {
      find()?.updateConfig(config);
    },
  };
}
