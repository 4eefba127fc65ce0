import { createLogger } from '../../bridge/logger';

const logger = createLogger('[PageFiles]');

/** How long to wait for the chosen file after the window has the focus again. */
const CHOICE_MS = 1000;

/** Undefined in a plain browser, on pages that are not linked to a phone. */
export const getFileService = () => globalThis.QoApi?.fileHelper;

/** Reads a file on the phone by its path, or a file that the page holds. */
export function readFileContent(source: string | Blob, kind?: 'text'): Promise<string>;
export function readFileContent(source: string | Blob, kind: 'arraybuffer'): Promise<ArrayBuffer>;
export async function readFileContent(
  source: string | Blob,
  kind: 'text' | 'arraybuffer' = 'text',
): Promise<string | ArrayBuffer> {
  const isText = kind === 'text';
  const failure = new Error(`read file error. path: ${source}`);
  if (typeof source === 'string') {
    const files = getFileService();
    if (!files) throw failure;
    return isText ? files.read2Str(source) : files.read2Buffer(source);
  }
  try {
    return await (isText ? source.text() : source.arrayBuffer());
  } catch {
    throw failure;
  }
}

/** Lets the user choose a file. Returns its path on the phone, or in a plain browser the file itself. */
export async function openFileDialog(extensions: string[], type?: string | number): Promise<string | File> {
  const filters = [{ name: 'file', extensions }];
  return getFileService()?.openDialog({ filters, properties: 'openFile', type }) ?? chooseInBrowser();
}

function chooseInBrowser(): Promise<File> {
  const input = document.createElement('input');
  input.type = 'file';
  input.id = 'fileDialog';
  input.style.cssText = 'position: absolute; visibility: hidden; top: -100%';
  document.body.append(input);

  return new Promise<File>((resolve, reject) => {
    const finish = () => {
      const file = input.files?.[0];
      if (file) resolve(file);
      else reject(new Error('cancel open file.'));
    };
    input.addEventListener('change', finish);
    // Not every web view reports that the dialog was closed without a choice.
    window.addEventListener('focus', () => setTimeout(finish, CHOICE_MS), { once: true });
    input.click();
  }).finally(() => input.remove());
}

/** Saves the content on the phone. In a plain browser it becomes a download. */
export async function saveFileContent(
  path: string,
  content: unknown,
  saveAs = false,
  options: object = {},
): Promise<unknown> {
  const files = getFileService();
  if (files) {
    const data = content instanceof ArrayBuffer ? new Uint8Array(content) : content;
    return files.save(path, data, { write: 'utf8', save: { defaultPath: path, ...options }, saveAs });
  }
  if (content instanceof ArrayBuffer || typeof content === 'string') download(path || 'image.png', content);
  else logger.log('=> not support save file content');
  return undefined;
}

function download(name: string, content: BlobPart): void {
  const link = document.createElement('a');
  link.href = URL.createObjectURL(new Blob([content]));
  link.download = name;
  link.target = '_blank';
  link.click();
  URL.revokeObjectURL(link.href);
}
