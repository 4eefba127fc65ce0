/*
 * Gives the native screens access to devices, their connections, firmware, logs and the app's
 * language. Most entries call a method of the extension service, which target supplies; the last
 * group works on the current extension instead, or on the page itself. A request is parsed by its
 * schema, its fields are put into the order that the method expects, and a shape turns a bare
 * result into a record with a named field. Entries without a shape are those whose answer has no
 * fixed fields or is not declared. The groups are joined into one table at the end.
 */
import * as z from 'zod';
import { BusinessError } from '@/common/business-error';
import { failureText } from '@/common/failure-text';
import { type PlainRecord, withoutNulls } from '@/common/records';
import { getAppDataPath } from '@/main/bridge/app-home';
import { requireExtBySn, requireExtService } from '@/main/device-src-bridge/core/device-access';
import { callEndpoint, workEndpoint } from '../core/call';
import type { BridgeEndpoint } from '../core/registry';
import { nameRunningUpdate } from '../core/running-update';
import { anyValue, bySerialOrNothing, freeFormAnswer, freeFormRecord, optionalName } from '../core/schemas';
import { asText, flag, list, text, textOrNull, wrapped } from '../core/shapes';
import { currentExt } from './surface-ext';

/**
 * Handed over as a function, so loading this module does not yet need the service.
 */
const target = requireExtService;
/**
 * Goes with textOrNull, which turns an empty text into null as well. A screen thus has one form of
 * "nothing" to test for.
 */
const nullableText = z.string().nullable();
/**
 * Refuses the empty text, but lets a text of blanks through.
 */
const nonEmptyText = z.string().min(1);

/**
 * The service answers these with bare values, and wrapped gives them a name: 'abc' becomes {
 * instanceId: 'abc' }, and undefined becomes { instanceId: null }. For connected, a missing value
 * becomes false. The data that depends on the model is passed without a shape, because no fixed
 * list of fields would fit it.
 */
const stateEndpoints: BridgeEndpoint[] = [
  callEndpoint({
    url: 'currentInstanceId',
    description: 'Instance id of the current device, null without one',
    response: z.object({ instanceId: nullableText }),
    target,
    method: 'currentInstanceId',
    shape: wrapped('instanceId', textOrNull),
  }),
  callEndpoint({
    url: 'extId',
    description: 'Extension id, and with it the model, of the current device',
    response: z.object({ extId: nullableText }),
    target,
    method: 'extId',
    shape: wrapped('extId', textOrNull),
  }),
  callEndpoint({
    url: 'deviceInfo',
    description: 'All that is known of the current device; the fields depend on the model',
    response: freeFormAnswer,
    target,
    method: 'deviceInfo',
  }),
  callEndpoint({
    url: 'currentStatus',
    description: 'Processing status of the current device',
    response: z.object({ status: nullableText }),
    target,
    method: 'currentStatus',
    shape: wrapped('status', textOrNull),
  }),
  callEndpoint({
    url: 'deviceData',
    description: 'Run-time data; the fields depend on the model',
    response: freeFormAnswer,
    target,
    method: 'deviceData',
  }),
  callEndpoint({
    url: 'connected',
    description: 'Whether a current device is connected',
    response: z.object({ connected: z.boolean() }),
    target,
    method: 'connected',
    shape: wrapped('connected', flag),
  }),
];

/**
 * The cloud sends some fields as null or as a number, and the screens may send them back. The machine would then not be
 * found.
 */
function readDeviceItem(item: PlainRecord): PlainRecord {
  // The id is taken out so that it can be put back as text; the other fields keep their types.
  const { id, ...fields } = withoutNulls(item);
  // An item with the id 12 gets the id '12', and 0 becomes '0'. Without an id the field is left
  // out, since String would make the word 'undefined' of it, which looks like a real id.
  return { ...fields, ...(id !== undefined && { id: String(id) }) };
}

const connectionEndpoints: BridgeEndpoint[] = [
  callEndpoint({
    url: 'connectExt',
    description: 'Connects a device of the list and makes it the current one',
    request: z.object({ deviceItem: freeFormRecord, instanceId: optionalName }),
    target,
    method: 'connectExt',
    // The item alone is repaired. A missing instanceId is passed as undefined.
    args: ({ deviceItem, instanceId }) => [readDeviceItem(deviceItem), instanceId],
  }),
  callEndpoint({
    url: 'connectExtSimple',
    description:
      'Connects a device by its address or cloud id. With `userInitiated` false it becomes the current one only when there is none.',
    request: z.object({
      ip: optionalName,
      id: optionalName,
      instanceId: optionalName,
      userInitiated: z.boolean().default(true),
    }),
    target,
    method: 'connectExtSimple',
    // Address and cloud id travel together in one object, the rest by position, so instanceId
    // keeps its place even when it is missing. A request that doesn't mention userInitiated passes
    // true and counts as the user's own wish.
    args: ({ ip, id, instanceId, userInitiated }) => [{ ip, id }, instanceId, userInitiated],
  }),
  callEndpoint({
    url: 'reconnectDevice',
    description: 'Connects a device again that was connected before',
    request: z.object({ extInstanceId: z.string() }),
    target,
    method: 'reconnectDevice',
    args: ({ extInstanceId }) => [extInstanceId],
  }),
  callEndpoint({
    url: 'closeConnect',
    description: 'Ends the connection of a device',
    request: z.object({ instanceId: z.string() }),
    target,
    method: 'closeConnect',
    args: ({ instanceId }) => [instanceId],
    isDetached: true,
  }),
  callEndpoint({
    url: 'disconnectDevice',
    description: 'Ends the connection to an address',
    request: z.object({ ip: z.string() }),
    target,
    method: 'disconnectDevice',
    args: ({ ip }) => [ip],
  }),
  callEndpoint({
    url: 'disconnectLocalChannel',
    description:
      'Drops the LAN channel only, so that the latest information comes from the cloud after a change of network',
    request: z.object({ instanceId: optionalName }),
    target,
    method: 'disconnectLocalChannel',
    args: ({ instanceId }) => [instanceId],
    isDetached: true,
  }),
  callEndpoint({
    url: 'clearDevice',
    description: 'Leaves the app without a current device',
    target,
    method: 'clearDevice',
    isDetached: true,
  }),
  callEndpoint({
    url: 'loadExt',
    description: 'Loads the extension of a model without a device',
    request: z.object({ extId: z.string() }),
    target,
    method: 'loadExt',
    args: ({ extId }) => [extId],
  }),
  callEndpoint({
    url: 'scanDevice',
    description: 'Starts the search for devices on the network and in the account',
    request: z.object({
      filterOnline: z.boolean().optional(),
      filterExtIds: z.array(z.string()).optional(),
    }),
    target,
    method: 'scanDevice',
    // Both filters go into one object. A filter left out is undefined there, whereas an empty list
    // of extension ids is passed on as an empty list.
    args: ({ filterOnline, filterExtIds }) => [{ filterOnline, filterExtIds }],
  }),
  callEndpoint({
    url: 'stopScanDevice',
    description: 'Ends the search for devices',
    target,
    method: 'stopScanDevice',
    isDetached: true,
  }),
];

/**
 * The answer of checkFirmwareHasUpdate leaves here unshaped and comes back as updateInfo, so both
 * sides use anyValue. Giving just one of them fixed fields could drop what the extension needs for
 * the installation.
 */
const maintenanceEndpoints: BridgeEndpoint[] = [
  callEndpoint({
    url: 'checkFirmwareHasUpdate',
    description: 'The firmware that the current device may install, null when nothing is known',
    response: anyValue,
    target,
    method: 'checkFirmwareHasUpdate',
  }),
  callEndpoint({
    url: 'updateFirmware',
    begins: true,
    description: 'Installs what "checkFirmwareHasUpdate" has answered',
    request: z.object({ updateInfo: anyValue }),
    target,
    method: 'updateFirmware',
    args: ({ updateInfo }) => [updateInfo],
    mapError: nameRunningUpdate,
  }),
  callEndpoint({
    url: 'uploadDeviceLog',
    description: 'Sends the log of a device to the cloud; progress and outcome come as pushes',
    throws: ['COMMON_DISCONNECTED'],
    request: bySerialOrNothing,
    target,
    method: 'uploadDeviceLog',
    // The method takes an extension, not a serial number, so the number is looked up first.
    // Without one, or with an empty one, the list is empty and the method is called with no
    // argument at all, leaving the choice of the device to the service.
    args: ({ snCode }) => (snCode ? [requireExtBySn(snCode)] : []),
  }),
];

const languageEndpoints: BridgeEndpoint[] = [
  callEndpoint({
    url: 'currentLanguage',
    description: 'Language of the app',
    response: z.object({ lang: z.string() }),
    target,
    method: 'currentLanguage',
    shape: wrapped('lang', asText),
  }),
  callEndpoint({
    url: 'supportLanguages',
    description: 'Languages that the app speaks',
    response: z.object({ languages: z.array(z.string()) }),
    target,
    method: 'supportLanguages',
    shape: wrapped('languages', list(asText)),
  }),
  callEndpoint({
    url: 'switchLanguage',
    description: 'Changes the language of the app and answers the one that is now in use',
    request: z.object({ lang: nonEmptyText }),
    response: z.object({ lang: z.string() }),
    target,
    method: 'switchLanguage',
    args: ({ lang }) => [lang],
    // The shape also gets the request. If the service names the language now in use, that one is
    // answered, even when it differs from the wish; if it answers nothing, a request for 'fr'
    // yields 'fr'. As the schema refuses an empty lang, the answer is not empty either.
    shape: (used, { lang }) => ({ lang: text(used) || lang }),
    // Gives the failures one common code for the screens; what went wrong remains in the text.
    mapError: (error) => new BusinessError('LANG_SWITCH_FAILED', failureText(error)),
  }),
];

/**
 * The first two entries name no target, unlike those above. The others need no method call: they
 * read the current extension or send an event to the page.
 */
const currentExtEndpoints: BridgeEndpoint[] = [
  callEndpoint({
    url: 'setDeviceName',
    description: 'Renames the current device',
    request: z.object({ name: nonEmptyText }),
    method: 'setDeviceName',
    args: ({ name }) => [name],
  }),
  callEndpoint({
    url: 'openFlameAlarm',
    description: "Switches the current device's flame alarm on",
    method: 'openFlameAlarm',
  }),
  workEndpoint({
    url: 'getExtDeviceInfo',
    description: 'Model and serial number of the current device',
    response: z.object({ extId: nullableText, snCode: nullableText }),
    run() {
      const { id, deviceInfo } = currentExt();
      // A serial number that is not a text is answered as null, not converted.
      return { extId: textOrNull(id), snCode: textOrNull(deviceInfo.snCode) };
    },
  }),
  workEndpoint({
    url: 'getPreviewImagePath',
    description: "Full path of the picture of the current device's job",
    response: z.object({ previewImagePath: nullableText }),
    run() {
      const previewPath = currentExt().snResourcePath?.previewPath;
      const root = getAppDataPath();
      // Both parts are needed. With the root 'data' and the path 'job/a.png' the answer is
      // 'data/job/a.png'; without the check, a missing path would end up in it as the word
      // 'undefined'.
      return { previewImagePath: root && previewPath ? `${root}/${previewPath}` : null };
    },
  }),
  workEndpoint({
    url: 'shareProject',
    description: 'Asks the page to share the open project',
    request: z.object({ source: z.string().default('process') }),
    run({ source }) {
      // Listeners run before dispatchEvent returns, but work that they go on with later is not
      // awaited. The null says that the page was asked, not that anything was shared, and it is
      // the same when nobody listens.
      window.dispatchEvent(new CustomEvent('kws-share-project', { detail: { source } }));
      return null;
    },
  }),
];

/** Devices, their connections and the app's language: what every native screen uses. */
export const deviceEndpoints: BridgeEndpoint[] = [
  ...stateEndpoints,
  ...connectionEndpoints,
  ...maintenanceEndpoints,
  ...languageEndpoints,
  ...currentExtEndpoints,
];
