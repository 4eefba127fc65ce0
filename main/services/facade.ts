/*
 * Gathers the phone's services into the one object that the page uses. The clients are created
 * once, when this module loads, and spread into that object; the shortcuts beside them call the
 * same instances. Messages for the main window take another path, through a hook that is set
 * later. The version is also read during loading, so the globals that provide it must be in place
 * before the first import.
 */
import { getAppDataPath } from '../bridge/app-home';
import { gLinkGlobal } from '../bridge/platform';
import { fileHelper } from './file-helper';
import { LogClient } from './log/log-client';
import { AdClient } from './native/ad';
import { AlgorithmKitClient } from './native/algorithm-kit';
import { AppClient } from './native/app';
import { BluetoothClient } from './native/bluetooth';
import { ConfigWifiClient } from './native/config-wifi';
import { DiscoveryClient } from './native/discovery';
import { KwsAppConfigClient, KwsExtClient, KwsProcessingClient } from './native/host-screens';
import { FontClient, ImageClient } from './native/media';
import { NativeActionsClient } from './native/native-actions';
import { OpenedFileClient } from './native/opened-file';
import { PingClient } from './native/ping';
import { SensorsTrackClient } from './native/sensors-track';
import { CustomMaterialClient, SecureStorageClient, SensorDatabaseClient } from './native/stores';
import { OrderDatabaseClient, ProcessTaskClient } from './native/tasks-and-orders';
import { ThrenwickClient } from './native/threnwick';
import { WebSocketClient } from './native/web-socket';
import { PermissionClient, WifiClient } from './native/wifi';

type PostMessageToMain = (name: string, payload?: unknown) => unknown;

/**
 * Shared by both upload functions. All fields are optional, and the callbacks are handed on
 * untouched.
 */
interface UploadGcodeOptions {
  useFormData?: boolean;
  headCode?: string;
  tailCode?: string;
  onProgress?: (progress: number) => void;
  /**
   * Hands the caller a function with which the upload can be cancelled.
   */
  onCancel?: (cancel: () => void) => void;
  contentType?: string;
  beforeStart?: () => void;
}

/**
 * The keys become public names of the facade, so renaming one, even customMeterial, breaks its
 * users. A member written after the spread in the facade would replace a client of the same name.
 */
const clients = {
  database: new SensorDatabaseClient(),
  sensorsTrack: new SensorsTrackClient(),
  discovery: new DiscoveryClient(),
  fileHelper,
  /** The file service under its older name. */
  fs: fileHelper,
  logger: new LogClient(),
  openFile: new OpenedFileClient(),
  ping: new PingClient(),
  image: new ImageClient(),
  font: new FontClient(),
  openNative: new NativeActionsClient(),
  wifi: new WifiClient(),
  permission: new PermissionClient(),
  app: new AppClient(),
  customMeterial: new CustomMaterialClient(),
  bluetooth: new BluetoothClient(),
  configWifi: new ConfigWifiClient(),
  wasmKit: new AlgorithmKitClient(),
  webSocket: new WebSocketClient(),
  secureStorage: new SecureStorageClient(),
  ad: new AdClient(),
  orderDatabase: new OrderDatabaseClient(),
  processTask: new ProcessTaskClient(),
  threnwick: new ThrenwickClient(),
  kwsExtService: new KwsExtClient(),
  kwsAppConfigService: new KwsAppConfigClient(),
  kwsProcessingService: new KwsProcessingClient(),
};

/**
 * The same instances as in the facade, taken out for the shortcuts below.
 */
const { app, font, image, openNative, wasmKit } = clients;

/**
 * A function and not a constant, because the store can change while the page is open; each call
 * reads the current id.
 */
const storeFolder = () => fileHelper.getPath(`threnwick/${localStorage.getItem('storeId')}`);

/**
 * Without a hook the message is dropped and the result is undefined; nothing is queued for later.
 * The facade is declared further down, which works because this body runs only after the module
 * has loaded.
 */
function postMessageToMain(name: string, payload?: unknown): unknown {
  return QoApi.postMessageToMainHook?.(name, payload);
}

/**
 * Stores the hook on the facade itself, where sending looks it up each time. A new hook therefore
 * takes effect with the next message, and null switches sending off.
 */
function setPostMessageToMainHook(hook: PostMessageToMain | null): void {
  QoApi.postMessageToMainHook = hook;
}

/**
 * Translates named options into the positional parameters of the file service. Mind the order:
 * head and tail go before the path there, although the path comes second here. Callbacks that
 * weren't given are passed as undefined to keep the later positions right.
 */
function uploadGcode(url: string, path: string, options: UploadGcodeOptions = {}): Promise<unknown> {
  const { useFormData = false, headCode = '', tailCode = '' } = options;
  const { onProgress, onCancel, contentType, beforeStart } = options;
  return fileHelper.uploadGcode(
    url,
    headCode,
    tailCode,
    path,
    useFormData,
    onProgress,
    onCancel,
    contentType,
    beforeStart,
  );
}

/** All services of the phone that the page can use. */
export const QoApi = {
  ...clients,

  // A getter, so the folder is looked up at each access and not fixed while the module loads.
  get appDataPath(): string {
    return getAppDataPath();
  },
  version: globalThis.appVersion || globalThis.LinkNative?.getAppVersion() || '',

  /** Receives the messages for the main window, once it is set. */
  postMessageToMainHook: null as PostMessageToMain | null,
  setPostMessageToMainHook,
  postMessageToMain,
  deviceService: { closeConnect: (payload?: unknown) => postMessageToMain('closeConnect', payload) },

  fontList: (): unknown[] => [],
  getFontPaths: () => font.getFontPaths(),
  // The folder is worked out anew for each request, so the fonts belong to the store that is
  // current at that moment.
  getT7kCustomFonts: () => font.getT7kCustomFonts(storeFolder()),
  getAllFontsInfo: () => font.getAllFontsInfo(storeFolder()),
  imageOptimize: (path: string, size = 0) => image.imageOptimize(path, size),

  mainWindowLoaded: () => openNative.mainWindowLoaded(),
  finishInit: () => openNative.finishInit(),
  getAppVersion: () => app.getAppVersion(),
  getOsPlatform: () => app.getOsPlatform(),
  appContentId: () => app.appContentId(),
  updateAppVersion: (version: string) => app.updateAppVersion(version),
  // Reads the global at the time of the call, so a host that is set later is still seen.
  getFetchFileHost: () => gLinkGlobal.gLinkFetchHost,

  uploadGcode,
  // Takes the address and path within the options and defaults the content type to plain text,
  // whereas the function above passes a missing type on as undefined. The default is written into
  // the caller's own object, so it is still there if that object is used again.
  uploadGcodeNew(options: UploadGcodeOptions & { url: string; path: string }): Promise<unknown> {
    options.contentType ||= 'text/plain';
    return uploadGcode(options.url, options.path, options);
  },
  sliceImage: wasmKit.sliceImage.bind(wasmKit),
  buildResources: fileHelper.buildResources.bind(fileHelper),
};
