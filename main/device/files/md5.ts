import { md5 } from '@noble/hashes/legacy.js';
import { toHex } from '@/common/bytes';
import { createLogger } from '@/main/bridge/logger';
import { createEventTurns } from './event-turns';

const logger = createLogger('[FileTransfer]:');

/** The digest of a file that may not fit into memory. The page stays responsive meanwhile. */
export async function calculateChunkMD5(file: Blob): Promise<string> {
  logger.log('calculateChunkMD5', file.size);
  const digest = md5.create();
  const reader = file.stream().getReader();
  const turns = createEventTurns();
  try {
    for (let part = await reader.read(); !part.done; part = await reader.read()) {
      digest.update(part.value);
      await turns.next();
    }
  } finally {
    turns.end();
  }
  return toHex(digest.digest());
}
