export { Lr390Ext as Ext } from './lr390-ext';
