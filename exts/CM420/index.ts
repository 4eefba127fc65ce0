export { Cm420Ext as Ext } from './device/cm420-ext';
