import { failureText } from '@/common/failure-text';
import { PREVIEWS_END } from '../job/exclusive-runs';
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
  /** Without them, all elements are drawn. */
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

/** A preview that is being made, for all who have asked for it. */
interface Look {
  /** The last request, as the project may have changed since the first one. */
  request: Preview3dRequest;
  run: AbortController;
  /** The preview has its own folder until it is ready, as the one before is still shown. */
  folder?: string;
  answer?: Promise<Preview3dAnswer>;
}

/** Draws what a flat print will look like. The native screens read the pictures from the disk. */
export class Preview3dService {
  private readonly looks = new Map<string, Look>();

  constructor(private readonly ext: PreviewedPrinter) {}

  /**
   * Nothing tells when the user has left the preview. So it makes room for a print, and a user who comes back gets the
   * preview that is already being made.
   */
  prepare(request: Preview3dRequest): Promise<Preview3dAnswer> {
    const { vyxPath, canvasId, elementIds = [] } = request;
    if (!vyxPath || !canvasId) {
      const msg = 'vyxPath / canvasId 必填：原生须先 exportProcessVYX 再调本端点';
      return Promise.resolve(failed(Preview3dErrorCode.EXPORT_FAILED, msg));
    }
    const name = JSON.stringify([canvasId, elementIds]);
    const begun = this.looks.get(name);
    if (begun?.answer) {
      begun.request = request;
      begun.run.abort();
      return begun.answer;
    }
    const look: Look = { request, run: new AbortController() };
    this.looks.set(name, look);
    look.answer = this.make(look).finally(() => this.looks.delete(name));
    return look.answer;
  }

  private async make(look: Look): Promise<Preview3dAnswer> {
    for (;;) {
      const run = new AbortController();
      const { request } = look;
      look.run = run;
      const answer = await this.ext.processing
        .runPreview(() => this.drawApart(look, request), run)
        .catch((error) => failed(Preview3dErrorCode.EXPORT_FAILED, failureText(error)));
      const { aborted, reason } = run.signal;
      const isOver = answer.ok || !aborted || reason === PREVIEWS_END;
      if (isOver && look.request === request) return answer;
    }
  }

  private async drawApart(look: Look, { vyxPath, canvasId, elementIds }: Preview3dRequest) {
    const { ext } = this;
    look.run.signal.throwIfAborted();
    const prepared = { vyxFilePath: ext.vyxFilePath, canvasId: ext.canvasId };
    const { currentModeData } = ext;
    try {
      Object.assign(ext, { vyxFilePath: vyxPath, canvasId });
      await ext.updateCurrentModeData();
      return await this.draw(look, elementIds);
    } finally {
      // A print that starts next must still be the one that was prepared.
      if (prepared.vyxFilePath) {
        const isLeft = ext.canvasId !== canvasId;
        Object.assign(ext, { ...prepared, currentModeData, ...(isLeft && { canvasId: ext.canvasId }) });
      }
    }
  }

  private async draw(look: Look, ids?: string[]): Promise<Preview3dAnswer> {
    const { ext } = this;
    const { mode } = ext.currentModeData;
    if (mode && mode !== 'UV_PRINT') {
      return failed(Preview3dErrorCode.MODE_UNSUPPORTED, `unsupported processing mode: ${mode}`);
    }
    look.folder ??= ext.nextPreview3dSlotPath();
    const { folder: baseDir, run } = look;
    const drawn = await ext.processing.preparationBefore3DPreview(baseDir, { ids, signal: run.signal });
    if (drawn.code < 0)
      return failed(Preview3dErrorCode.EXPORT_FAILED, 'msg' in drawn ? drawn.msg : undefined);
    const elements = buildReliefPreviewElements('data' in drawn ? drawn.data : []);
    return elements.length
      ? { ok: true, data: { baseDir, elements } }
      : failed(Preview3dErrorCode.NO_ELEMENT);
  }
}
