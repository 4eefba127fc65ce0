export interface FileReading {
  read2Str(path: string): Promise<string>;
  read2Buffer(path: string): Promise<ArrayBuffer>;
}

/**
 * Reads a file of the phone, given by its path, or one that the user picked in the page: as text, or as bytes for
 * any other kind.
 */
export function readFileContent(source: string | Blob, kind?: 'text', files?: FileReading): Promise<string>;
export function readFileContent(
  source: string | Blob,
  kind: string,
  files?: FileReading,
): Promise<ArrayBuffer>;
export async function readFileContent(
  source: string | Blob,
  kind = 'text',
  files?: FileReading,
): Promise<string | ArrayBuffer> {
  if (typeof source === 'string') {
    if (!files) throw new Error(`read file error. path: ${source}`);
    return kind === 'text' ? files.read2Str(source) : files.read2Buffer(source);
  }
  try {
    return await (kind === 'text' ? source.text() : source.arrayBuffer());
  } catch {
    throw new Error(`read file error. path: ${source}`);
  }
}
