import { writeDataAnew } from '@/common/whole-file';
import { assertStillFree } from '@/ext-framework/processing/delivery/assert-still-free';
import type { UploadAttempt } from '@/ext-framework/processing/delivery/upload-attempt';
import type { LaserWith } from '../device/laser-with';
import { orderByPhone } from '../job/job-transfer';

/** The machine keeps the job until its own button is pressed. */
const WAITING = { gcodeType: 'processing', fileType: 'txt', autoStart: 0 };

export type ArmedLaser = LaserWith<'delivery' | 'processor' | 'turns'>;

/** Sends the machine a program that belongs to no task. `path` is where the phone keeps it. */
export async function armProgram(
  ext: ArmedLaser,
  upload: UploadAttempt,
  { program, path }: { program: string; path: string },
): Promise<void> {
  const { delivery, fileHelper } = ext;
  const apis = ext.apis!;
  await ext.processor.stopWalkBorderInProcess();
  // The marks are for the present height of the head, so it must not move meanwhile.
  const height = ext.turns.begin('move');
  try {
    await delivery.settleLastStop();
    upload.throwIfCancelled();
    if (ext.useNewProtocol) {
      await apis.uploadGcode!({
        data: new Blob([program], { type: 'text/plain' }),
        params: { filename: 'tmp.gcode', filetype: 1 },
        signal: upload.signal,
      });
      assertStillFree(ext);
    } else await writeDataAnew(fileHelper, `${ext.appDataPath}/${path}`, program);
  } finally {
    height.end();
  }
  if (ext.useNewProtocol) {
    await delivery.orderJob(upload, '', () => apis.uploadGcodeConfig!({ data: WAITING }));
    return;
  }
  upload.throwIfCancelled();
  await orderByPhone(ext, upload, {
    query: WAITING,
    path,
    options: { mode: 'text', content: program },
  });
}
