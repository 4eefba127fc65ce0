import type { TaskListManager } from '@/ext-framework/contract/processing-services';

export interface CurrentOrder {
  deviceCode?: string;
  supportDevices?: readonly string[];
}

export interface OrderPicture {
  designFileImageUrl: string;
  designFileImageThumbnailUrl: string;
}

export interface OnlineOrder {
  items: { productSides: OrderPicture[] }[];
}

/** The functions of the canvas module that machines use. */
export interface EditorStore {
  readonly canvasManager?: unknown;
  readonly canvasId?: string;
  readonly getSelectedDisplay?: unknown;
  readonly backgroundImage?: unknown;
  readonly isBackgroundVisible?: boolean;
  updateCanvasArea(area: object): unknown;
  updateCanvasBackdrop(placement: object, image: string | HTMLImageElement): unknown;
  cleanCanvasBackdrop(): unknown;
  switchBackgroundVisible(isVisible: boolean): unknown;
  updateLocalImg(image: string, placement: unknown): unknown;
  selectSpecDisplays(...args: unknown[]): unknown;
}

/**
 * The functions that the application's modules offer each other through their stores. If this host lacks a module, a
 * stand-in is used, whose members are all functions that do nothing. So every call may return undefined.
 */
export interface AppStores {
  deviceService: { closeConnect(): unknown };
  loginService: { logout(): unknown };
  editorService: EditorStore;
  shopService: { readonly shopInfo?: unknown };
  orderService: {
    readonly currentOrder?: CurrentOrder;
    transformOfflineOrderToOnlineOrder(order: {
      storeId: string;
      orderId: string;
      orderData: unknown;
    }): Promise<OnlineOrder | undefined> | undefined;
    updateCurrentProcessOrder(order?: OnlineOrder): unknown;
  };
  processService: {
    readonly taskListManager?: TaskListManager;
    navigateProcessRoute(): unknown;
    convertExtId(deviceCode?: string, supportDevices?: readonly string[]): string[] | undefined;
  };
  smartPaperService: { areaFraming(): unknown };
  appUpdateService: { showFirwareAppUpdateModal(): unknown };
  debugService: { showLocalDebugPopup(onClose: (didChangeEnvironment: boolean) => void): unknown };

  // No other module uses these yet.
  parameterTestingService: object;
  editorFontService: object;
  previewEditorService: object;
  positionCaliService: object;
  screenSaverService: object;
  languageService: object;
  configService: object;
}
