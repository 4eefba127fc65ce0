export { LR310_BRIDGE_ERRORS } from './bridge-errors';
export { Lr310Ext as Ext } from './device/lr310-ext';
