import { guardsOf } from '@/ext-framework/core/checks/guard';
import type { CheckedAction, DataCheckGroup, DeviceCheckKey } from './check-keys';

export const { withCheckKeys, withDeviceChecks, withDataChecks } = guardsOf<
  CheckedAction,
  DataCheckGroup,
  DeviceCheckKey
>();
