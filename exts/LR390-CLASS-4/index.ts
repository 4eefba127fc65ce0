export { Lr390Class4Ext as Ext } from './lr390-class-4-ext';
