import type { Logger } from '@/common/log';
import { begunStages, burningStages } from '@/ext-framework/contract/job-stages';
import { isOrderLapsed } from '@/ext-framework/contract/orders';
import { CommonError, raiseCommonError } from '@/ext-framework/core/checks/common-error';
import { isNotSent, NotOrderedError } from '@/ext-framework/core/errors/order-failures';
import { assertMayBegin, assertStillFree } from '@/ext-framework/processing/delivery/assert-still-free';
import { PhoneTransfer } from '@/ext-framework/processing/delivery/phone-transfer';
import type { UploadAttempt } from '@/ext-framework/processing/delivery/upload-attempt';
import { readPackage } from '@/ext-framework/processing/job/prepared-job';
import { isKeyMissing } from '../checks/device-rules';
import { isLidOpen, lidOpened } from '../checks/lid-and-link';
import type { LaserWith } from '../device/laser-with';
import type { SabloMaxDevice } from '../device/sablo-max-device';
import { seriesErrors } from '../series/errors';

export interface TransferOptions {
  /** 1 lets the machine begin by itself as soon as it has the job. */
  autoStart?: number;
  isFullPath?: boolean;
  /** Checks that the user wants to skip. */
  ignoreKeys?: readonly string[];
  onProgress?(progress: number): void;
}

interface JobTransfer {
  upload: UploadAttempt;
  /** Undefined for a job that belongs to no task. */
  taskId?: string;
  /** The full path of the package. */
  path: string;
  logger: Logger;
}

/** The task that was made last for the machine. */
export const currentTaskId = ({ taskManager, deviceInfo }: SabloMaxDevice) =>
  taskManager.getTask(deviceInfo.snCode ?? '').id;

/**
 * For a job that starts by itself. While it was packed or sent, somebody may have opened the lid or taken the key out: the
 * machine would keep the failed job. Or another phone focuses: the job would burn while the head still moves.
 */
function assertMayStart(
  ext: SabloMaxDevice,
  upload: UploadAttempt,
  { autoStart, ignoreKeys = [] }: TransferOptions,
): void {
  if (!autoStart) return;
  assertMayBegin(ext, upload);
  if (isKeyMissing(ext) && !ignoreKeys.includes('usbKeyLock')) raiseCommonError(CommonError.NO_KEY_LOCK);
  if (isLidOpen(ext) && !ignoreKeys.includes('gapClose')) raiseCommonError(lidOpened);
  if (ext.deviceInfo.currentStatus === 'AUTOFOCUS') raiseCommonError(seriesErrors.FOCUSING);
}

/** Fails while another phone aligns the lights, as the machine would burn without its offsets. */
export async function assertAligned({ reader }: LaserWith<'reader'>): Promise<void> {
  if (await reader.hasLostAlignment()) raiseCommonError(CommonError.BUSY);
}

/** The same before a start. A job that has already begun goes on as it is. */
export async function assertStartsAligned(ext: LaserWith<'reader'>): Promise<void> {
  if (!begunStages.includes(ext.deviceInfo.currentStatus ?? '')) await assertAligned(ext);
}

/** The machine gets the package first and then the order to take it. */
export async function sendJob(
  ext: SabloMaxDevice,
  { upload, taskId, path, logger }: JobTransfer,
  options: TransferOptions,
): Promise<void> {
  const { autoStart = 0, onProgress } = options;
  const { fileHelper } = ext;
  const apis = ext.apis!;
  logger.log('[processor] uploadGCodeNew start', { path, autoStart, taskId });
  const data = await readPackage(fileHelper, path);
  logger.log('[processor] uploadGCodeNew readBlob success', data.size);
  await apis.uploadGcode!({
    data,
    signal: upload.signal,
    onUploadProgress: ({ progress = 0 }) => onProgress?.(progress),
  });
  if (taskId !== undefined && taskId !== currentTaskId(ext)) {
    logger.error('[processor] uploadGCodeNew 本轮已被顶替，放弃下发 uploadGcodeConfig', taskId);
    throw new Error('uploadGCodeNew aborted: stale upload round');
  }
  logger.log('[processor] uploadGCodeNew uploadGcodeConfig start', taskId);
  await assertAligned(ext);
  const order = { gcodeType: 'processing', fileType: 'xf', autoStart, taskId: taskId ?? '' };
  await ext.delivery.transferJob(upload, order.taskId, async (onWhole) => {
    // Checked only now: the order may have waited for a move or a stop, and somebody opened the lid meanwhile.
    assertStillFree(ext);
    assertMayStart(ext, upload, options);
    onWhole();
    return apis.uploadGcodeConfig!({ data: order });
  });
  logger.log('[processor] uploadGCodeNew success', taskId);
}

/** Has the phone send the package. The order is part of the address, so the machine takes the job with its last byte. */
export async function sendJobByPhone(
  ext: SabloMaxDevice,
  { upload, taskId, path, logger }: JobTransfer,
  options: TransferOptions,
): Promise<void> {
  const { autoStart = 0, isFullPath = false, onProgress } = options;
  const assertReady = () => assertMayStart(ext, upload, options);
  const query = { ...(taskId !== undefined && { taskId }), autoStart };
  logger.log('uploadGcode', path, query);
  await orderByPhone(ext, upload, { query, path, taskId, assertReady, onProgress, options: { isFullPath } });
}

interface PhoneOrder {
  /** What the machine is to do with the file. */
  query: Record<string, unknown>;
  path: string;
  taskId?: string;
  /** Fails when the machine must not get the file any more. */
  assertReady?(): void;
  options?: object;
  onProgress?(progress: number): void;
}

/**
 * Whether the machine works on the task already. A phone that loses its connection before the answer sends the job again by
 * itself, which the machine then refuses as busy.
 */
const isAtTask = ({ delivery, deviceInfo }: LaserWith<'delivery'>, taskId: string) =>
  taskId !== '' && taskId === delivery.taskAtWork && burningStages.includes(deviceInfo.currentStatus ?? '');

/**
 * Some phones tell percent and others a fraction. A 1 is the whole only after smaller fractions: otherwise the machine would
 * seem to have all of a large job when it has one per cent.
 */
function shareReader(): (progress: number) => number {
  let isFraction = false;
  return (progress) => {
    // Percentages may also begin below 1.
    if (progress > 0 && progress !== 1) isFraction = progress < 1;
    return isFraction ? progress : progress / 100;
  };
}

/** The phone posts a file whose address says what the machine is to do with it. */
export function orderByPhone(
  ext: LaserWith<'delivery'>,
  upload: UploadAttempt,
  { query, path, taskId = '', assertReady, options, onProgress }: PhoneOrder,
): Promise<void> {
  const assertMayHave = () => {
    // A frame that waits for the machine's button may look like a job, but it has no task.
    if (ext.delivery.taskAtWork) assertStillFree(ext);
    assertReady?.();
  };
  return ext.delivery.transferJob(upload, taskId, async (onWhole) => {
    // Asked only now: this may have waited long for a stop, and the machine may have another address since.
    const { baseUrl, url: place, params } = await ext.apis!.uploadGcode!<RequestInfo>({ method: 'info' });
    upload.throwIfCancelled();
    assertMayHave();
    const order = Object.entries({ ...params, ...query }).map((pair) => pair.join('='));
    const url = `${baseUrl}${place}?${order.join('&')}`;
    const transfer = new PhoneTransfer(upload.signal, onWhole);
    const readShare = shareReader();
    let last = 0;
    const followed = {
      ...options,
      // Checked again, as the phone sends one job at a time and may still be sending that of another machine.
      beforeStart() {
        ext.orders.assertAwake('job');
        assertMayHave();
      },
      onCancel: transfer.onCancel,
      onProgress(progress: number) {
        last = progress;
        const share = readShare(progress);
        transfer.follow(share);
        onProgress?.(share);
      },
    };
    const sent = ext.uploadGCodeByNative({ url, path, options: followed }) as Promise<
      PhoneAnswer | undefined
    >;
    const sending = sent.catch((error) => {
      // A small job may be sent at one go. Then this was the whole, and the machine may begin.
      if (last === 1 && !upload.isCancelled) transfer.follow(1);
      throw error;
    });
    const answer = await transfer.settle(sending).catch((error) => {
      throw isNotSent(error?.cause) || isOrderLapsed(error?.cause) ? error.cause : error;
    });
    const code = answer?.data?.code ?? answer?.code;
    if (code === 0 || isAtTask(ext, taskId)) return;
    throw new NotOrderedError('The machine has not taken the job.', { cause: answer });
  });
}

interface RequestInfo {
  baseUrl: string;
  url: string;
  params?: Record<string, unknown>;
}

/** The machine's reply, bare or as the data of the phone's own. */
interface PhoneAnswer {
  code?: number;
  data?: { code?: number };
}
