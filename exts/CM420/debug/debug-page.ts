import type { DebugValues } from '@/ui/dev-kit/debug-action';
import type { CallHistory } from '@/ui/dev-kit/use-call-history';
import type { Cm420Ext } from '../device/cm420-ext';
import type { ActionMaker } from './action-maker';

/** What the groups of the debug page need. */
export interface GavroDebugPage {
  ext: Cm420Ext;
  history: CallHistory;
  values: DebugValues;
  make: ActionMaker;
}
