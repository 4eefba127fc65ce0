import { md5 } from '@noble/hashes/legacy.js';
import { toHex } from '@/common/bytes';
import { createLogger } from '@/main/bridge/logger';

const logger = createLogger('[FileTransfer]:');

/** The digest of a file that need not fit into memory. */
export async function calculateChunkMD5(file: Blob): Promise<string> {
  logger.log('calculateChunkMD5', file.size);
  const digest = md5.create();
  const reader = file.stream().getReader();
  for (let part = await reader.read(); !part.done; part = await reader.read()) digest.update(part.value);
  return toHex(digest.digest());
}
