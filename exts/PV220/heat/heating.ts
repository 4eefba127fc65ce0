import type { DeviceRequest } from '@/ext-framework/contract/device-api';
import { CommonError, raiseCommonError } from '@/ext-framework/core/checks/common-error';
import { askByEveryRoad, settleCopies } from '@/ext-framework/processing/delivery/roads';
import { heatingTargetOf } from '../checks/heads';
import { HeadSelector } from '../model/hardware';
import { HEAT_STOP_TARGET } from '../model/limits';
import { HEAT_TARGET_MOST } from '../model/open-constants';
import type { UvPrinter } from '../uv-printer';

const TAG = '[PV220Heating]';
const surroundings = { ambient_temp: 20, has_ambient_temp: false };

function describe(ext: UvPrinter, target_temp1: number, target_temp2: number): DeviceRequest {
  const data = { target_temp1, target_temp2, ...surroundings };
  ext.logInfo(TAG, 'startHeating', data);
  return { data };
}

/** The head that isn't chosen cools down. */
export async function startHeating(ext: UvPrinter, headType = 0, targetOverride?: number): Promise<void> {
  if (targetOverride !== undefined && !(targetOverride >= 0 && targetOverride <= HEAT_TARGET_MOST)) {
    const msg = `a head can't be heated to ${targetOverride} degrees`;
    raiseCommonError({ ...CommonError.OPERATION_FAIL, msg });
  }
  const targetOf = (index: 0 | 1) => targetOverride ?? heatingTargetOf(index, ext.deviceInfo.sku);
  const first = headType === HeadSelector.HEAD2 ? HEAT_STOP_TARGET : targetOf(0);
  const second = headType === HeadSelector.HEAD1 ? HEAT_STOP_TARGET : targetOf(1);
  // A copy of an earlier stop may still be on its way, and would cool the heads again.
  await settleCopies(ext);
  await ext.apis!.startHeating(describe(ext, first, second));
}

/** Also through the cloud while the LAN is silent. */
export const stopHeating = (ext: UvPrinter): Promise<unknown> =>
  askByEveryRoad(ext, 'startHeating', describe(ext, HEAT_STOP_TARGET, HEAT_STOP_TARGET));
