export { LR330Ext as Ext } from './lr330-ext';
