import { computeFileMd5 } from '@/common/file-md5';
import { createLogger } from '@/main/bridge/logger';

const logger = createLogger('[FileTransfer]:');

export function calculateChunkMD5(file: Blob): Promise<string> {
  logger.log('calculateChunkMD5', file.size);
  return computeFileMd5(file);
}
