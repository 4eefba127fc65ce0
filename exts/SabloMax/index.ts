export { SabloMaxExt as Ext } from '../laser/device/sablo-max-ext';
