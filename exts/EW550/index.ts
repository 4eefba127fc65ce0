export { Ew550Ext as Ext } from './ew550-ext';
