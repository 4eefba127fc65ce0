import { readFileSync } from 'node:fs';

/** Tests make files and delete them while this reads: one that has gone is empty. */
export function readText(path) {
  try {
    return readFileSync(path, 'utf8');
  } catch (error) {
    if (error.code === 'ENOENT') return '';
    throw error;
  }
}
