export { FennowMaxExt as Ext } from './device/fennow-max-ext';
export { decideLaserPowerValue } from './parameters';
