import { noticeSleep } from '@/common/sleep-watch';
import {
  type ApiEntry,
  activityOf,
  type DeviceApis,
  type DeviceRequest,
  operationOf,
} from '../../contract/device-api';
import { ORDER_LAPSED } from '../../contract/orders';
import type { DeviceExtBase } from '../base/device-ext-base';
import { CommonError, raiseCommonError } from '../checks/common-error';
import { isHeadWork } from './turns';

type OrderingExt = Pick<
  DeviceExtBase,
  'turns' | 'orders' | 'once' | 'off' | 'isHeadAtJob' | 'formatMsg' | 'firstAnswers'
>;

/** While the phone slept, somebody may have put his hand into the machine. */
function assertMoveWanted(ext: OrderingExt): void {
  const { orders, turns } = ext;
  const wasOpen = orders.isOpen;
  noticeSleep();
  const hasLapsed = wasOpen && !orders.isOpen;
  if (hasLapsed || turns.haveMovesLapsed) orders.refuseLapsed(() => ext.formatMsg(ORDER_LAPSED));
}

/** The requests of a connection. Those that make the machine do something have to wait for their turn, or are refused. */
export function takeTurns(ext: OrderingExt, apis: DeviceApis, table: readonly ApiEntry[] = []): DeviceApis {
  // If two entries have the same name, the later one counts.
  const activities = new Map(table.map(({ name, does }) => [name, does]));
  const ordered = [...activities].flatMap(([name, does]) => {
    const send = operationOf(apis, name);
    if (!does || !send) return [];
    const operation = async (request: DeviceRequest = {}) => {
      const activity = activityOf({ does }, request);
      // With the method "info", only the address is asked for.
      if (!activity || activity === 'heat' || request.method === 'info') return send(request);
      if (activity === 'make' || isHeadWork(activity)) ext.firstAnswers.assertComplete();
      if (isHeadWork(activity)) assertMoveWanted(ext);
      // Another phone may have begun a job since this was checked, even between two steps of a run.
      if (isHeadWork(activity) && ext.isHeadAtJob) raiseCommonError(CommonError.BUSY);
      const turn = ext.turns.isAt(activity) ? undefined : ext.turns.begin(activity);
      ext.turns.noteOrder(activity);
      if (!turn) return send(request);
      // When the connection is lost, the request may never end.
      ext.once('disconnect', turn.end);
      try {
        return await send(request);
      } finally {
        ext.off('disconnect', turn.end);
        turn.end();
      }
    };
    return [[name, operation] as const];
  });
  return { ...apis, ...Object.fromEntries(ordered) };
}
