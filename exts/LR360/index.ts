/*
 * Passes LR360Ext through the method logger, then exports that same class as `Ext`.
 */
import { classMethodLogger } from '@/ext-framework/core/log/class-method-logger';
import { LR360Ext } from './lr360-ext';

classMethodLogger({ className: 'LR360Ext' })(LR360Ext);

export { LR360Ext as Ext };
