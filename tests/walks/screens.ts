/*
 * Sends calls over the app's bridge and uploads through the page's callbacks; in both cases a
 * reported failure becomes a rejection.
 */
import type { ProcessingExt } from '@/ext-framework/processing/controller/processing-ext';
import { dispatch } from '@/main/device-src-bridge/core/bridge-rpc';
import type { NativeCall } from '../moments/native-calls';

export async function callNative([url, payload = {}]: NativeCall): Promise<void> {
  const { code, msg, data } = JSON.parse(await dispatch(url, payload));
  if (code !== 'SUCCESS') throw { code, message: msg };
  // SUCCESS covers only the call itself, and data can still report a failure: { success: 0,
  // failKey: 'a' } throws code 'a'; without failKey, data.code is used.
  if (data?.success === 0 || data?.success === false)
    throw { code: data.failKey ?? data.code, message: data.message };
}

/** Uploads a job like the app's own page. */
export async function uploadByPage(processing: ProcessingExt['processing']): Promise<void> {
  const ignore = () => undefined;
  let result = '';
  await processing.uploadGCode(ignore, ignore, (told) => {
    result = told;
  });
  if (result !== 'success') throw new Error(result);
}
