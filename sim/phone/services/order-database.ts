/*
 * Stores orders and processing records in two lists that are linked by ids alone: no method here
 * changes both. An order is found by user and order id together; one that is not found gives null
 * or false, except that insertOrder adds it. Records start as not uploaded, are read in pages
 * while they wait, and are then marked by their ids.
 */
import type { NativeService, PhoneContext } from '../service';

interface Order {
  userId: string;
  orderId: string;
  json: unknown;
  status?: unknown;
  isUploaded: boolean;
  isArchived: boolean;
}

interface ProcessRecord {
  id: number;
  userId: string;
  orderId: string;
  values: unknown[];
  isUploaded: boolean;
}

/** A page of a list; pages count from 1. */
function page<T>(list: readonly T[], number: number, size: number): T[] {
  // Page 2 of size 20 is slice(20, 40). A page past the end is empty.
  return list.slice((number - 1) * size, number * size);
}

/** Orders and their processing records, by user. The order's own content passes through unchanged. */
export function orderDatabase(phone: PhoneContext): NativeService {
  const orders = phone.store<Order[]>('orders', []);
  const records = phone.store<ProcessRecord[]>('process-records', []);

  const find = (userId: string, orderId: string) =>
    orders.data.find((order) => order.userId === userId && order.orderId === orderId);
  const ofUser = (userId: string) => orders.data.filter((order) => order.userId === userId);
  const waiting = (userId: string) =>
    records.data.filter((record) => record.userId === userId && !record.isUploaded);

  // Merges the values into the order, so fields that they don't name stay as they are. The store
  // is changed only if the order exists, and the result says whether it does.
  function update(userId: string, orderId: string, values: Partial<Order>): boolean {
    const order = find(userId, orderId);
    if (order) orders.change(() => Object.assign(order, values));
    return order !== undefined;
  }

  function remove(matches: (order: Order) => boolean): boolean {
    const kept = orders.data.filter((order) => !matches(order));
    const isFound = kept.length < orders.data.length;
    // Refills the same array with what is kept: if B goes from A, B, C, splice(0, 3, A, C) leaves
    // A and C.
    if (isFound) orders.change((all) => all.splice(0, all.length, ...kept));
    return isFound;
  }

  return {
    insertOrder: ([userId, orderId, json]: [string, string, unknown]) => {
      const order: Order = { userId, orderId, json, isUploaded: false, isArchived: false };
      // An order that exists is overwritten in place. Both flags go back to false, but its status
      // stays, because the new object has no such field.
      if (!update(userId, orderId, order)) orders.change((all) => all.push(order));
      return true;
    },
    getOrderInfo: ([userId, orderId]: [string, string]) => find(userId, orderId) ?? null,
    getOrderJsonData: ([userId, orderId]: [string, string]) => find(userId, orderId)?.json ?? null,
    getOrdersByPage: ([userId, number, size]: [string, number, number]) => page(ofUser(userId), number, size),
    // The status is compared strictly, so 1 doesn't find an order with '1'.
    getOrdersByStatus: ([userId, status, number, size]: [string, unknown, number, number]) =>
      page(
        ofUser(userId).filter((order) => order.status === status),
        number,
        size,
      ),
    getOrdersByUploadStatus: ([userId, isUploaded]: [string, boolean]) =>
      ofUser(userId).filter((order) => order.isUploaded === isUploaded),
    updateOrderJsonData: ([userId, orderId, json]: [string, string, unknown]) =>
      update(userId, orderId, { json }),
    updateOrderStatus: ([userId, orderId, status]: [string, string, unknown]) =>
      update(userId, orderId, { status }),
    updateOrderUploadStatus: ([userId, orderId, isUploaded]: [string, string, boolean]) =>
      update(userId, orderId, { isUploaded }),
    updateOrderArchiveStatus: ([userId, orderId, isArchived]: [string, string, boolean]) =>
      update(userId, orderId, { isArchived }),
    updateOrderId: ([userId, orderId, newId]: [string, string, string]) =>
      update(userId, orderId, { orderId: newId }),
    deleteOrder: ([userId, orderId]: [string, string]) =>
      remove((order) => order.userId === userId && order.orderId === orderId),
    cleanOrders: ([userId]: [string]) => remove((order) => order.userId === userId),

    insertProcessRecord: ([userId, orderId, ...values]: [string, string, ...unknown[]]) => {
      // No method here deletes records, so the last one has the highest id. The first record of an
      // empty store gets 1.
      const id = (records.data.at(-1)?.id ?? 0) + 1;
      records.change((all) => all.push({ id, userId, orderId, values, isUploaded: false }));
      return id;
    },
    getUnUploadProcessRecordCount: ([userId]: [string]) => waiting(userId).length,
    // Marking records as uploaded shifts the pages: of 25 waiting records, page 1 of size 10 holds
    // the first ten, and once these are marked it holds the next ten.
    getUnUploadProcessRecordByPage: ([userId, number, size]: [string, number, number]) =>
      page(waiting(userId), number, size),
    updateProcessRecordUploadStatusBatch: ([ids]: [unknown[]]) => {
      records.change((all) => {
        // Ids are compared as text, so 3 and '3' mark the same record. They count over all users,
        // which is why no user is passed.
        for (const record of all) if (ids.map(String).includes(String(record.id))) record.isUploaded = true;
      });
      return true;
    },
  };
}
