import { md5 } from '@noble/hashes/legacy.js';
import { toHex } from './bytes';

/** The digest of a file that need not fit into memory, as hexadecimal text. */
export async function computeFileMd5(file: Blob): Promise<string> {
  const digest = md5.create();
  const reader = file.stream().getReader();
  for (let part = await reader.read(); !part.done; part = await reader.read()) digest.update(part.value);
  return toHex(digest.digest());
}
