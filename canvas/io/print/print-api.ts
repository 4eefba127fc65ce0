/*
 * Gives a canvas context its print export and logs how many milliseconds it took; an export that
 * fails rejects before the log line, so no time is logged for it.
 */
import { createTaggedLogger } from '@/common/log';
import type { CanvasContext } from '../../core/canvas-context';
import { exportPrintImg, type PrintImageOptions } from './print-image';

const log = createTaggedLogger('[Time]');

/** The design for printers. */
export function printApi(context: CanvasContext) {
  const { services } = context;
  return {
    async exportPrintImg(options?: PrintImageOptions) {
      const started = services.now();
      const result = await exportPrintImg(context, options);
      log.info('exportPrintImg', Math.round(services.now() - started), 'ms');
      return result;
    },
  };
}
