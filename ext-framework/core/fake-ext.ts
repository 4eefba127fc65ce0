/*
 * Builds a device extension for tests without a real app around it. The definition, the two
 * contexts and the parts each start from defaults that do nothing or answer something empty, and
 * the caller's values are laid over them. `createFakeExt` joins them in a `DeviceExtBase`, and
 * `fakeLink` adds a connection with a table of device calls.
 */
import { ref } from 'vue';
import type { ExtDefinition } from '../contract/definition';
import type { DeviceApis } from '../contract/device-api';
import type { DeviceLink } from '../contract/ext';
import { DeviceExtBase } from './base/device-ext-base';
import type { ExtContexts } from './base/ext-context-base';
import type { ExtParts } from './base/parts';

/**
 * Overrides replace whole top-level members, as the spreads are shallow: a test that passes its
 * own `utils` in `appContext` loses the default `storage` and has to supply it if needed.
 */
export interface FakeExtOptions {
  definition?: Partial<ExtDefinition>;
  appContext?: object;
  deviceContext?: object;
  parts?: Partial<ExtParts>;
}

const quiet = () => undefined;

export function fakeDefinition(definition: Partial<ExtDefinition> = {}): ExtDefinition {
  return {
    id: 'PV210',
    name: 'Printer',
    processingArea: { base: { width: 400, height: 300 }, data: [] },
    protocols: {},
    ...definition,
  };
}

export function fakeContexts({ appContext, deviceContext }: FakeExtOptions = {}): ExtContexts {
  const app = {
    appType: 'kws',
    version: '1.2.3',
    instanceId: '',
    // Texts come back as their keys, so a test can compare a message with its key without any
    // translations.
    t: (key: string) => key,
    formatMsg: (key: string) => key,
    dialog: { error: quiet, info: quiet, success: quiet, warning: quiet },
    // Hands the arguments through unchanged.
    handleArgs: <T>(args: T) => args,
    correctTime: async () => undefined,
    getListedVersion: async () => undefined,
    router: { currentRoute: ref({ name: 'editor' }) },
    utils: { storage: () => ({ get() {}, set() {} }), gtmDeviceException: quiet, taskManager: {} },
    ...appContext,
  };
  const device = {
    logger: { log: quiet, info: quiet, warn: quiet, error: quiet, debug: quiet },
    postMessageToMain: async () => undefined,
    postMessageToAllView: quiet,
    commonEventNames: {},
    appDataPath: '/app',
    fileHelper: {},
    ...deviceContext,
  };
  // The cast goes through `unknown`, so the compiler doesn't notice members that are absent here.
  // Code that starts to use another context member finds it undefined until it is added above or
  // passed by the test.
  return { appContext: app, deviceContext: device } as unknown as ExtContexts;
}

function fakeParts(parts: Partial<ExtParts> = {}): ExtParts {
  // Answers a new empty object on each call. The type `never` fits every factory in `ExtParts`.
  const part = () => ({}) as never;
  return {
    ui: {
      // The answer has a `close`, so code that closes the message later works without a real one.
      showGlobalMessage: () => ({ close: quiet }),
      destroyMessage: quiet,
      showOvdToast: quiet,
      showToast: quiet,
      showKeepAliveMessage: quiet,
      cleanKeepAliveMessage: quiet,
    } as unknown as ExtParts['ui'],
    checks: { run: async () => undefined, codeOf: () => undefined },
    mqttActions: {},
    allFeatureSupports: () => ({}),
    // `takeUnheard` answers an empty list, so a caller can go through it without a check for
    // undefined.
    errors: () => ({ takeUp: quiet, putAside: quiet, keepUnheard: quiet, takeUnheard: () => [] }) as never,
    processing: () => ({ setupProcessingEvent: quiet }) as never,
    segmentedProcess: part,
    wifiConfig: part,
    gcodeBuilder: part,
    accessoryControl: part,
    tasks: part,
    programs: () => ({ noteTurn: quiet }) as never,
    batchTemplates: part,
    ...parts,
  };
}

/** An extension without a host. Tests set what they need. */
export function createFakeExt(options: FakeExtOptions = {}): DeviceExtBase {
  return new DeviceExtBase(
    fakeDefinition(options.definition),
    fakeContexts(options),
    'Mobile',
    fakeParts(options.parts),
  );
}

/**
 * A link whose default calls answer at once. Entries in `apis` replace the default ones of the
 * same name or add to them.
 */
export function fakeLink(apis: object = {}): DeviceLink {
  const table = { deviceInfo: async () => ({}), setDeviceName: async () => undefined, ...apis };
  return { apis: table as unknown as DeviceApis, connectIdentity: '10.0.0.2', closeConnect: quiet };
}
