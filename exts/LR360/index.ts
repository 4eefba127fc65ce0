export { LR360Ext as Ext } from './lr360-ext';
