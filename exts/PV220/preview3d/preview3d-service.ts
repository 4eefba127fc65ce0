import { failureText } from '@/common/failure-text';
import type { Processing } from '../job/processing';
import type { UvPrinter } from '../uv-printer';
import { buildReliefPreviewElements, type PreviewElement } from './preview-elements';

export const Preview3dErrorCode = {
  MODE_UNSUPPORTED: 'PV220_PREVIEW_MODE_UNSUPPORTED',
  NO_ELEMENT: 'PV220_PREVIEW_NO_ELEMENT',
  EXPORT_FAILED: 'PV220_PREVIEW_EXPORT_FAILED',
} as const;
export type Preview3dErrorCode = (typeof Preview3dErrorCode)[keyof typeof Preview3dErrorCode];

export interface Preview3dRequest {
  vyxPath: string;
  canvasId: string;
  /** All when absent. */
  elementIds?: string[];
}

export type Preview3dAnswer =
  | { ok: true; data: { baseDir: string; elements: PreviewElement[] } }
  | { ok: false; code: Preview3dErrorCode; msg?: string };

export type PreviewedPrinter = UvPrinter & { readonly processing: Processing };

const failed = (code: Preview3dErrorCode, msg?: string): Preview3dAnswer => ({
  ok: false,
  code,
  ...(msg && { msg }),
});

/** Draws what a flat print will look like. The native screens read the pictures from the disk. */
export class Preview3dService {
  constructor(private readonly ext: PreviewedPrinter) {}

  async prepare({ vyxPath, canvasId, elementIds: ids }: Preview3dRequest): Promise<Preview3dAnswer> {
    if (!vyxPath || !canvasId) {
      const msg = 'vyxPath / canvasId 必填：原生须先 exportProcessVYX 再调本端点';
      return failed(Preview3dErrorCode.EXPORT_FAILED, msg);
    }
    const { ext } = this;
    try {
      return await ext.processing.runExclusive('preview3d', async () => {
        const prepared = { vyxFilePath: ext.vyxFilePath, canvasId: ext.canvasId };
        const { currentModeData } = ext;
        try {
          Object.assign(ext, { vyxFilePath: vyxPath, canvasId });
          await ext.updateCurrentModeData();
          return await this.draw(ids);
        } finally {
          // A print that starts next is still the one that was prepared.
          if (prepared.vyxFilePath) {
            const isLeft = ext.canvasId !== canvasId;
            Object.assign(ext, { ...prepared, currentModeData, ...(isLeft && { canvasId: ext.canvasId }) });
          }
        }
      });
    } catch (error) {
      return failed(Preview3dErrorCode.EXPORT_FAILED, failureText(error));
    }
  }

  private async draw(ids?: string[]): Promise<Preview3dAnswer> {
    const { ext } = this;
    const { mode } = ext.currentModeData;
    if (mode && mode !== 'UV_PRINT') {
      return failed(Preview3dErrorCode.MODE_UNSUPPORTED, `unsupported processing mode: ${mode}`);
    }
    const baseDir = ext.nextPreview3dSlotPath();
    const drawn = await ext.processing.preparationBefore3DPreview(baseDir, { ids });
    if (drawn.code < 0)
      return failed(Preview3dErrorCode.EXPORT_FAILED, 'msg' in drawn ? drawn.msg : undefined);
    const elements = buildReliefPreviewElements('data' in drawn ? drawn.data : []);
    return elements.length
      ? { ok: true, data: { baseDir, elements } }
      : failed(Preview3dErrorCode.NO_ELEMENT);
  }
}
