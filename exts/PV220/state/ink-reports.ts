/*
 * Takes in what is reported about cartridges and print heads. Both push handlers accept either a
 * complete list, which replaces the known one, or news of a single slot, which is merged into the
 * known list, and they store the result in the device info. The branch they return describes the
 * outcome for the trace. Lists from the cloud take another path: they are only converted here, and
 * storing them is left to the caller.
 */
import { isRecord } from '@/common/records';
import { isTankList, summariseTanks, withInk } from '../api/ink-summary';
import type { InkTank, PrintHead, UvInfo } from '../uv-info';
import type { PushData, UvPrinter } from '../uv-printer';
import { mergeIntoSlot, slotOf } from './slots';
import { type Branch, tracedHandler } from './traced-handler';
import { unwrapTopic } from './unwrap-topic';

const ROADS = ['inkRoad1', 'inkRoad2'] as const;
type Road = (typeof ROADS)[number];

/**
 * The route is the position in ROADS, so 0 or '0' gives inkRoad1 and 1 or '1' gives inkRoad2. Any
 * other value, null and undefined included, matches nothing.
 */
const roadOf = (route: unknown): Road | undefined => ROADS.find((_, at) => String(route) === String(at));

// Cartridges.

const summaryOf = (tanks: unknown) => summariseTanks(isTankList(tanks) ? tanks : []);

export const inkTankStatusHandler = tracedHandler('inkTankStatusHandler', (ext, data) => {
  const { route, tank_id, remain_ml, full_ml, exist, level, inkRoad1, inkRoad2 } = data;
  const roads = { road1: summaryOf(inkRoad1), road2: summaryOf(inkRoad2) };
  const summary = { route, tank_id, remain_ml, full_ml, exist, level, ...roads };
  ext.logInfo('[临时·墨量] ink_tank_status 上报', summary);

  // Complete lists take precedence over route and tank_id. If only one road has a valid list, the
  // other road is left out of the update.
  const appliedKeys = ROADS.filter((road) => isTankList(data[road]));
  if (appliedKeys.length) return replaceTanks(ext, data, appliedKeys);
  if (route !== undefined && tank_id !== undefined) return applyIncrementalInkTank(ext, data);
  return { branch: 'noop', hint: 'expect inkRoad1/inkRoad2 arrays, or route+tank_id for incremental' };
});

function replaceTanks(ext: UvPrinter, data: PushData, appliedKeys: Road[]): Branch {
  const lists = appliedKeys.map((road) => [road, (data[road] as InkTank[]).map((tank) => withInk(tank))]);
  const told: Pick<UvInfo, Road> = Object.fromEntries(lists);
  ext.updateDeviceInfo(told);
  const { inkRoad1, inkRoad2 } = told;
  const lengths = { inkRoad1Len: inkRoad1?.length, inkRoad2Len: inkRoad2?.length };
  return { branch: 'full_arrays', topKeys: Object.keys(data), appliedKeys, ...lengths };
}

function applyIncrementalInkTank(ext: UvPrinter, data: PushData): Branch {
  // Neither list was valid if this point is reached, so both are kept out of the patch. The route
  // and tank_id only address the slot and aren't stored with the tank.
  const { route, tank_id, inkRoad1: _1, inkRoad2: _2, ...patch } = data;
  const roadKey = roadOf(route);
  if (!roadKey) return { branch: 'incremental_skip', reason: 'route_not_0_or_1' };
  const slotIndex = slotOf(tank_id);
  if (slotIndex === undefined) return { branch: 'incremental_skip', reason: 'invalid_tank_id' };
  // Example: route 1 with tank_id '3' fills index 3 of inkRoad2, and on an empty road the slots 0
  // to 2 before it become empty records.
  const tanks = mergeIntoSlot<InkTank>(ext.deviceInfo[roadKey] ?? [], slotIndex, patch);
  // Colour and ink type are worked out after the merge, because a patch such as { level: 1 } has
  // no serial number while the merged tank may have one.
  tanks[slotIndex] = withInk(tanks[slotIndex]!);
  ext.updateDeviceInfo({ [roadKey]: tanks });
  return { branch: 'incremental', roadKey, slotIndex, patchKeys: Object.keys(patch) };
}

// Print heads, one on each road.

/** In reports of a single road, and only there, the two numbers are swapped. */
const singleRoadStates: Readonly<Record<number, number>> = { 1: 2, 2: 1 };

/**
 * A known head keeps its slot wherever it stands in the list. For an unknown one, road 1 gets slot
 * 0 and road 2 gets slot 1.
 */
function slotOfRoad(heads: readonly PrintHead[], road: number): number | undefined {
  const known = heads.findIndex(({ ink_road }) => ink_road === road);
  if (known >= 0) return known;
  return road === 1 || road === 2 ? road - 1 : slotOf(road);
}

function replaceHeads(ext: UvPrinter, branch: string, told: PrintHead[]): Branch {
  // Dropping entries that are no records can shift the rest: [null, { ink_road: 2 }] leaves road 2
  // at index 0. So a slot must be looked up by ink_road before it is derived from the road number.
  const printerHeadParam = told.filter((head) => isRecord(head));
  ext.updateDeviceInfo({ printerHeadParam });
  const workStates = printerHeadParam.map(({ work_state }) => work_state);
  return { branch, length: printerHeadParam.length, workStates };
}

export const inkRoadStatusHandler = tracedHandler<PushData | PrintHead[]>(
  'inkRoadStatusHandler',
  (ext, data) => {
    if (Array.isArray(data)) return replaceHeads(ext, 'full_array_root', data);
    const record = unwrapTopic(data, 'PERIPHERAL_INK_ROAD_STATUS', 'ink_road_status');
    const { printerHeadParam, printer_head_param, road_index, ink_road, ...patch } = record;
    const whole = [printerHeadParam, printer_head_param].find(Array.isArray);
    if (whole) return replaceHeads(ext, 'full_array_param', whole);

    const told = road_index ?? ink_road;
    if (told === undefined || told === null) {
      return { branch: 'noop', hint: 'expect printerHeadParam[] or incremental with road_index/ink_road' };
    }
    const road = Number(told);
    const heads = ext.deviceInfo.printerHeadParam ?? [];
    const slot = Number.isFinite(road) ? slotOfRoad(heads, road) : undefined;
    if (slot === undefined) return { branch: 'incremental_skip', reason: 'invalid_road_index' };
    // The road is stored as a number, since slotOfRoad compares with ===. A stored '2' would not
    // be found by the next report for road 2.
    const head: PrintHead = { ...patch, ink_road: road };
    const { work_state: state } = head;
    // A state outside the table is kept as reported.
    if (state !== undefined) head.work_state = singleRoadStates[state] ?? state;
    const merged = mergeIntoSlot(heads, slot, head);
    ext.updateDeviceInfo({ printerHeadParam: merged });
    const { ink_road: mergedInkRoad, work_state: mergedWorkState } = merged[slot]!;
    const patchKeys = Object.keys(patch);
    return { branch: 'incremental', road_index, slot, patchKeys, mergedInkRoad, mergedWorkState };
  },
);

/** The cloud names roads and tanks in several ways. */
export function readTankLists(told: unknown): Pick<UvInfo, Road> {
  const colored = (tanks: unknown[]) => (tanks as InkTank[]).map((tank) => withInk(tank, {}));
  if (Array.isArray(told)) {
    // A flat list is split by route, and entries with an unknown route fall away. Both roads are
    // returned here, even when empty, whereas the record form below yields only the roads that
    // came as arrays.
    const tanksOf = (road: Road) =>
      colored(told.filter((tank) => isRecord(tank) && roadOf(tank.route) === road));
    return { inkRoad1: tanksOf('inkRoad1'), inkRoad2: tanksOf('inkRoad2') };
  }
  if (!isRecord(told)) return {};
  const road1 = told.inkRoad1 ?? told.ink_road_1;
  const road2 = told.inkRoad2 ?? told.ink_road_2;
  return {
    ...(Array.isArray(road1) && { inkRoad1: colored(road1) }),
    ...(Array.isArray(road2) && { inkRoad2: colored(road2) }),
  };
}
