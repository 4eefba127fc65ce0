import type { DeviceApis } from '@/ext-framework/contract/device-api';

/** The requests of this line of machines; the tables beside say what each is. */
type FennowRequest =
  | 'connectInfo'
  | 'getAttitude'
  | 'getOffset'
  | 'getProcessHeadType'
  | 'getSnCode'
  | 'getStatus'
  | 'getValueZ'
  | 'isHomingZ'
  | 'isResetInterrupt'
  | 'measure'
  | 'moveHead'
  | 'processing'
  | 'resetOrigin'
  | 'setOffset'
  | 'setToolType'
  | 'uploadFrameGcode'
  | 'uploadGcode'
  | 'writeSnCode';

export type FennowApis = DeviceApis<FennowRequest>;
