import { isFilled, isRecord, type PlainRecord } from '@/common/records';
import { askAgainIfEmpty } from '@/common/timing';
import type { FileHelper } from '../../contract/file-service';
import { safeJsonParse } from '../base/safe-json-parse';

/** The codes by which machines answer that they have no such file. */
const NO_SUCH_FILE: readonly unknown[] = [404, -7];

export function isMissingFile(failure: unknown, codes = NO_SUCH_FILE): boolean {
  const { code, data } = (failure ?? {}) as { code?: unknown; data?: unknown };
  return codes.includes(code) || (isRecord(data) && codes.includes(data.code));
}

/**
 * Whether the document is incomplete, because the machine lost its power while it stored it. Such a document counts as
 * missing: otherwise the machine could never be calibrated again.
 */
export async function isCutShort(file: Blob): Promise<boolean> {
  const text = (await file.text()).replace(/^[\s\0]+/, '');
  const marks = text.replace(/"[^"\\]*(?:\\.[^"\\]*)*("|$)/g, '');
  return !text || (text.startsWith('{') && marks.split('{').length > marks.split('}').length);
}

/**
 * Reads a document of the machine before it is changed and sent back, as another phone may have changed it. Undefined when
 * the machine has none, or only an incomplete one. Throws for a document that can't be read for another reason, as it must
 * not be replaced.
 */
export async function readForChange(
  download: () => Promise<Blob | undefined>,
): Promise<PlainRecord | undefined> {
  /** Answers false when the machine says that it has none. */
  const ask = async () => {
    try {
      const file = await download();
      return file && !(await isCutShort(file)) ? file : undefined;
    } catch (error) {
      if (isMissingFile(error)) return false;
      throw error;
    }
  };
  // Asked again if the answer is empty: otherwise the default document would replace the machine's own.
  const file = await askAgainIfEmpty(ask);
  if (!file) return undefined;
  const document: unknown = JSON.parse(await file.text());
  if (!isRecord(document)) throw new Error('the document of the machine is no record');
  return document;
}

/**
 * Reads the phone's copy of such a document. Undefined when it is missing or incomplete. The copy is needed when the
 * connection is lost while a new document is sent: the machine has deleted the old one by then.
 */
export async function readCopy(
  files: Pick<FileHelper, 'exists' | 'read2Buffer'>,
  path: string,
): Promise<PlainRecord | undefined> {
  if (!(await files.exists(path))) return undefined;
  const copy = safeJsonParse(new TextDecoder().decode(await files.read2Buffer(path)));
  return isRecord(copy) && isFilled(copy) ? copy : undefined;
}
