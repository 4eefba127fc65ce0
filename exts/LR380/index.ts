export { LR380Ext as Ext } from './lr380-ext';
