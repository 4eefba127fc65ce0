/*
 * Describes the calls to the phone's order and task stores, each with a limit of five seconds. The
 * params functions shape the arguments before they are sent, mainly by turning leading ids into
 * text, so callers may hold an id as a number or as text.
 */
import { call, nativeClient } from '../native-client';

type Id = string | number;
type Values = [...values: unknown[]];

/** These stores use text as keys, so the first `count` values are sent as text. */
const asText =
  (count: number) =>
  (...values: unknown[]) =>
    values.map((value, at) => (at < count ? String(value) : value));

/**
 * Converts the first argument only: (7, 2, 20) becomes ["7", 2, 20], so later numbers keep their
 * type.
 */
const byId = { params: asText(1) };
/**
 * For calls with two leading keys: (7, 12, 3) becomes ["7", "12", 3]. Using it where the second
 * value must stay a number would change what the phone receives.
 */
const byTwoIds = { params: asText(2) };

/**
 * An entry's own name is the native method, unless `method` gives another. updateOrderId converts
 * three values, as its third one is an id as well.
 */
const orderCalls = {
  getOrdersByPage: call<(id: Id, ...rest: Values) => unknown>(5000, byId),
  getOrderInfo: call<(a: Id, b: Id) => unknown>(5000, byTwoIds),
  getOrderJsonData: call<(a: Id, b: Id) => unknown>(5000, byTwoIds),
  deleteOrder: call<(a: Id, b: Id) => unknown>(5000, byTwoIds),
  updateOrderJsonData: call<(a: Id, b: Id, json: unknown) => unknown>(5000, byTwoIds),
  insertOrder: call<(a: Id, b: Id, order: unknown) => unknown>(5000, byTwoIds),
  updateOrderStatus: call<(a: Id, b: Id, status: unknown) => unknown>(5000, byTwoIds),
  updateOrderUploadStatus: call<(a: Id, b: Id, status: unknown) => unknown>(5000, byTwoIds),
  updateOrderArchiveStatus: call<(a: Id, b: Id, status: unknown) => unknown>(5000, byTwoIds),
  getOrdersByStatus: call<(id: Id, b: unknown, c: unknown, d: unknown) => unknown>(5000, byId),
  updateOrderId: call<(a: Id, b: Id, c: Id) => unknown>(5000, { params: asText(3) }),
  getOrdersByUploadStatus: call<(id: Id, isUploaded: unknown) => unknown>(5000, byId),
  getOffLineOrderList: call<(id: Id) => unknown>(5000, {
    method: 'getOrdersByUploadStatus',
    // The same native method as getOrdersByUploadStatus, with the second value fixed: id 7 is sent
    // as ["7", false]. This function takes the place of byId, so it has to convert the id itself.
    params: (id) => [String(id), false],
  }),
  insertProcessRecord: call<(a: Id, b: Id, c: unknown, d: unknown, e: unknown) => unknown>(5000, byTwoIds),
  getUnUploadProcessRecordCount: call<(id: Id) => unknown>(5000, byId),
  cleanOrders: call<(id: Id) => unknown>(5000, byId),
  getUnUploadProcessRecordByPage: call<(id: Id, b: unknown, c: unknown) => unknown>(5000, byId),
  updateProcessRecordUploadStatusBatch: call<(list: unknown[]) => unknown>(5000),
};

export const OrderDatabaseClient = nativeClient('order_database', orderCalls);

/**
 * The status is sent as text too, both in getByStatus and in updateStatus, where (7, 1) becomes
 * ["7", "1"].
 */
const taskCalls = {
  save: call<(task: unknown) => unknown>(5000),
  getAll: call(5000),
  deleteAll: call(5000),
  clearAllMinimizedStatus: call(5000),
  getById: call<(id: Id) => unknown>(5000, byId),
  getByStatus: call<(status: Id) => unknown>(5000, byId),
  getByDeviceName: call<(name: string) => unknown>(5000, byId),
  getBySnCode: call<(snCode: string) => unknown>(5000, byId),
  delete: call<(id: Id) => unknown>(5000, byId),
  getByOrderId: call<(orderId: Id) => unknown>(5000, byId),
  deleteByOrderId: call<(orderId: Id) => unknown>(5000, byId),
  minimizeTask: call<(id: Id) => unknown>(5000, byId),
  clearMinimizedStatus: call<(id: Id) => unknown>(5000, byId),
  updateStatus: call<(id: Id, status: Id) => unknown>(5000, byTwoIds),
  updateTime: call<(id: Id, b: unknown, c: unknown) => unknown>(5000, byId),
  getMinimizedTask: call<(id?: Id) => unknown>(5000, {
    // Without an id the list stays empty. byId would turn an undefined id into the text
    // "undefined". A given id keeps its type here.
    params: (id) => (id === undefined ? [] : [id]),
    onFailure: () => null,
  }),
};

/** The phone's store of processing tasks. */
export const ProcessTaskClient = nativeClient('process_task', taskCalls);
