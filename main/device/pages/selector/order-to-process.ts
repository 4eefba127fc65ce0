import { QoApi } from '@/main/services/facade';
import { ModuleService } from '@/main/shell/modules/module-service';

/** Makes the web view load a picture again, as it may have changed at the same address. */
function withTimestamp(url: string, time: number): string {
  return `${url}${url.includes('?') ? '&' : '?'}timestamp=${time}`;
}

export function getOrderFolder(storeId: string, orderId: string): string {
  return `threnwick-order/shop_${storeId}/order_${orderId}`;
}

/**
 * Makes a stored order the current one, and returns the extensions that can process it. Undefined if the order isn't stored.
 */
export async function openOrder(storeId: string, orderId: string): Promise<string[] | undefined> {
  const path = QoApi.fileHelper.getPath(`${getOrderFolder(storeId, orderId)}/orderData.json`);
  const text = await QoApi.fileHelper.read2String(path).catch(() => '');
  if (!text) return undefined;
  const orders = ModuleService.orderService();
  const order = await orders.transformOfflineOrderToOnlineOrder({
    storeId,
    orderId,
    orderData: JSON.parse(text),
  });
  const time = Date.now();
  for (const side of order?.items[0]?.productSides ?? []) {
    side.designFileImageUrl = withTimestamp(side.designFileImageUrl, time);
    side.designFileImageThumbnailUrl = withTimestamp(side.designFileImageThumbnailUrl, time);
  }
  await orders.updateCurrentProcessOrder(order);
  const { deviceCode, supportDevices } = orders.currentOrder ?? {};
  return ModuleService.processService().convertExtId(deviceCode, supportDevices) ?? [];
}
