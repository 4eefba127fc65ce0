import type { PrinterFiles } from '../../printer-core/phone';
import { uvFiles } from '../model/files';

interface PreparedElement {
  processingType?: string;
  reliefPara?: { imgName?: unknown; depthName?: unknown };
}

/** A path below the job's folder, or nothing: the names also come from jobs of earlier versions. */
function innerPath(name: unknown): string | undefined {
  if (typeof name !== 'string') return undefined;
  const parts = name
    .replaceAll('\\', '/')
    .replace(/^\/+|\/+$/g, '')
    .split('/');
  return parts.some((part) => ['', '.', '..'].includes(part)) ? undefined : parts.join('/');
}

/** For flat elements, the printer uses the sliced layers. The pictures from which those were made are large. */
export async function removeFlatPictures(files: PrinterFiles, folder: string): Promise<string[]> {
  const { uv } = await files.read2JSON<{ uv?: { elements?: PreparedElement[] } }>(
    `${folder}/${uvFiles.prnParam}`,
  );
  const flat = (uv?.elements ?? []).filter(({ processingType }) => processingType === 'PLANE_PRINT');
  const named = flat.flatMap(({ reliefPara }) => [reliefPara?.imgName, reliefPara?.depthName]);
  const removed: string[] = [];
  for (const name of new Set(named.map(innerPath))) {
    if (!name || !(await files.exists(`${folder}/${name}`))) continue;
    await files.removeSync(`${folder}/${name}`);
    removed.push(name);
  }
  return removed;
}
