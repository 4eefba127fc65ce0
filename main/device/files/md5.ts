import { md5 } from '@noble/hashes/legacy.js';
import { toHex } from '@/common/bytes';
import { createLogger } from '@/main/bridge/logger';
import { createEventTurns } from './event-turns';

const logger = createLogger('[FileTransfer]:');

const PART_SIZE = 1024 * 1024;

/** Reads a file part by part, all into the same memory where the web view can do that. */
function openParts(file: Blob): () => Promise<ReadableStreamReadResult<Uint8Array>> {
  const stream = file.stream();
  try {
    const reader = stream.getReader({ mode: 'byob' });
    let memory = new ArrayBuffer(PART_SIZE);
    return async () => {
      const part = await reader.read(new Uint8Array(memory));
      if (part.value) memory = part.value.buffer;
      return part as ReadableStreamReadResult<Uint8Array>;
    };
  } catch {
    const reader = stream.getReader();
    return () => reader.read();
  }
}

/** The digest of a file that need not fit into memory. The page stays usable meanwhile. */
export async function calculateChunkMD5(file: Blob): Promise<string> {
  logger.log('calculateChunkMD5', file.size);
  const digest = md5.create();
  const readPart = openParts(file);
  const turns = createEventTurns();
  try {
    for (let part = await readPart(); !part.done; part = await readPart()) {
      digest.update(part.value);
      await turns.next();
    }
  } finally {
    turns.end();
  }
  return toHex(digest.digest());
}
