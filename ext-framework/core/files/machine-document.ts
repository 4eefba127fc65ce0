import { isFilled, isRecord, type PlainRecord } from '@/common/records';
import { askAgainIfEmpty } from '@/common/timing';
import type { FileHelper } from '../../contract/file-service';
import { safeJsonParse } from '../base/safe-json-parse';

/** By these codes machines say that they have no such file. */
const NO_SUCH_FILE: readonly unknown[] = [404, -7];

export function isMissingFile(failure: unknown, codes = NO_SUCH_FILE): boolean {
  const { code, data } = (failure ?? {}) as { code?: unknown; data?: unknown };
  return codes.includes(code) || (isRecord(data) && codes.includes(data.code));
}

/** The machine has lost its power while it stored the document. As long as that counted, nobody could calibrate it again. */
export async function isCutShort(file: Blob): Promise<boolean> {
  const text = (await file.text()).replace(/^[\s\0]+/, '');
  const marks = text.replace(/"[^"\\]*(?:\\.[^"\\]*)*("|$)/g, '');
  return !text || (text.startsWith('{') && marks.split('{').length > marks.split('}').length);
}

/**
 * A document of the machine, for who is going to change it and to send it back: another phone may have written to it.
 * Nothing when the machine has no whole one; another that can't be read must not be replaced, and fails.
 */
export async function readForChange(
  download: () => Promise<Blob | undefined>,
): Promise<PlainRecord | undefined> {
  /** False when the machine says that it has none. */
  const ask = async () => {
    try {
      const file = await download();
      return file && !(await isCutShort(file)) ? file : undefined;
    } catch (error) {
      if (isMissingFile(error)) return false;
      throw error;
    }
  };
  // Of one empty answer the usual document would replace the machine's own.
  const file = await askAgainIfEmpty(ask);
  if (!file) return undefined;
  const document: unknown = JSON.parse(await file.text());
  if (!isRecord(document)) throw new Error('the document of the machine is no record');
  return document;
}

/**
 * The phone's copy of such a document; nothing when that isn't whole. A machine drops its own as soon as a new one comes, and
 * is left without any when the link is lost then.
 */
export async function readCopy(
  files: Pick<FileHelper, 'exists' | 'read2Buffer'>,
  path: string,
): Promise<PlainRecord | undefined> {
  if (!(await files.exists(path))) return undefined;
  const copy = safeJsonParse(new TextDecoder().decode(await files.read2Buffer(path)));
  return isRecord(copy) && isFilled(copy) ? copy : undefined;
}
