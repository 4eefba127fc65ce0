import { isBusinessError } from '@/common/business-error';
import { failureText } from '@/common/failure-text';
import { orderEndOf } from '@/ext-framework/contract/orders';
import { assertExtMethod } from '../core/call';
import { checkLogger, codeOfCheck, knownAnswers } from './device-checks';
import { type GuardedUpload, localTaskId, type SurfaceExt } from './surface-ext';
import { beginUploadSnapshot, clearUploadSnapshot, updateUploadSnapshot } from './upload-snapshot';

export interface UploadOutcome {
  success: 0 | 1;
  /** The name of the check that refused. */
  failKey?: string;
  /** The check's code for the native side, if it has one. */
  code?: string;
  message?: string;
}

export interface UploadWishes {
  /** 1 starts the job after the upload. */
  autoStart: number;
  /** Checks to skip. */
  ignoreKeys: string[];
}

/** Uploads the current job if the device's checks allow it. */
export async function uploadGuarded(ext: SurfaceExt, wishes: UploadWishes): Promise<UploadOutcome> {
  const { processManager: manager } = ext;
  const { autoStart, ignoreKeys } = wishes;
  checkLogger.log('uploadGCode: 入口', { autoStart, ignoreKeys, hasProcessManager: Boolean(manager) });
  const outcome = manager
    ? await uploadByManager(ext, assertExtMethod(ext, 'processManager.uploadGCode') as GuardedUpload, wishes)
    : await uploadWithPrecheck(ext, ignoreKeys);
  if (outcome.success) checkLogger.log('uploadGCode: 成功');
  else checkLogger.log('uploadGCode: 未通过', outcome);
  return outcome;
}

async function uploadByManager(
  ext: SurfaceExt,
  upload: GuardedUpload,
  wishes: UploadWishes,
): Promise<UploadOutcome> {
  const cancelled = ext.orders.begin('job');
  let isReplaced = false;
  const result = await upload(
    async (send) => {
      cancelled.throwIfAborted();
      try {
        isReplaced = (await send()) === false;
      } catch (error) {
        cancelled.throwIfAborted();
        // Some extensions only throw `false` when a transfer has failed.
        throw error === false ? new Error('the job did not reach the machine') : error;
      }
    },
    () => {},
    { ...wishes },
  );
  if (isReplaced) return { success: 0, message: 'replaced by a newer upload' };
  if (result?.code !== -1) return { success: 1 };
  const failKey = typeof result.key === 'string' ? result.key : '';
  const code = codeOfCheck(ext, failKey);
  // The native screens have their own texts for the codes that they know.
  return { success: 0, failKey, ...(code ? { code } : { message: result.message }) };
}

/** For models without a process manager. Only the first outcome counts. */
export async function uploadWithPrecheck(ext: SurfaceExt, ignoreKeys: string[]): Promise<UploadOutcome> {
  const { processing } = ext;
  if (!processing) return { success: 0, message: 'ext.processing unavailable' };

  const cancelled = ext.orders.begin('job');
  const snapshot = beginUploadSnapshot(String(ext.instanceId));
  try {
    return await new Promise<UploadOutcome>((resolve, reject) => {
      processing
        .uploadGCode(
          (fraction) => updateUploadSnapshot(snapshot, fraction, localTaskId(ext) ?? ''),
          () => {
            processing.updateTotalTime?.(-1);
            resolve({ success: 1 });
          },
          (result) => {
            if (result === 'success') return;
            resolve({ success: 0, failKey: result, code: codeOfCheck(ext, result), message: '' });
          },
          { ...knownAnswers(ignoreKeys), hasNoPage: true },
        )
        // An extension may end the upload without calling any of the callbacks.
        .then(() => resolve({ success: 0, message: '' }), reject);
    });
  } catch (error) {
    const orderEnd = orderEndOf(error, cancelled);
    if (orderEnd) throw orderEnd;
    // A refusal by the connection itself, such as the cloud refusing the file.
    const { cause } = (error ?? {}) as { cause?: unknown };
    const refusal = isBusinessError(cause) && { code: cause.code };
    return { success: 0, ...refusal, message: failureText(error) };
  } finally {
    clearUploadSnapshot(snapshot);
  }
}
