import { inTurn } from '@/common/whole-file';
import { FileContents, SAVE_FAILED } from './file-contents';
import { getWriteBase } from './local-server-files';
import { uniqueTime } from './unique-time';

/** One piece of a file, or all of them in order. */
type Content = BodyInit | BodyInit[];

/**
 * The user's projects: their contents go to temporary files, from which the phone takes them over. Each save waits a while
 * for the one before it: what is larger takes longer, and an older state would replace the newer one.
 */
export class ProjectFiles extends FileContents {
  async saveVYX(
    id: unknown,
    content: Content,
    c: unknown,
    shot: BodyInit,
    e: unknown,
    f?: unknown,
  ): Promise<unknown> {
    return inTurn(`project ${id}`, async () => {
      const [vyxPath, shotPath] = await this.writeProject(content, shot);
      return this.saveVyxFromPath(id, vyxPath, c, shotPath, e, f);
    });
  }

  async saveTempVYX(
    id: unknown,
    content: Content,
    c: unknown,
    shot: BodyInit,
    e: unknown,
    f: unknown,
    g: unknown,
    h?: unknown,
  ): Promise<unknown> {
    return inTurn(`draft ${id}`, async () => {
      const [vyxPath, shotPath] = await this.writeProject(content, shot, getWriteBase());
      return this.saveTempVyxFromPath(id, vyxPath, String(c), shotPath, e, f, String(g), h);
    });
  }

  async autoSave2Tmp(content: Content, b: unknown, c: unknown): Promise<unknown> {
    return inTurn('open project', async () => {
      const name = `${uniqueTime()}tmp_vyxFile.vyx`;
      const vyxPath = await this.writeTemporary(name, content, getWriteBase(globalThis.serverIp));
      return this.request('autoSave2Tmp', [vyxPath, b, c], 5000);
    });
  }

  async saveMultiCanvasShotImg(projectId: unknown, canvasId: unknown, image: BodyInit): Promise<unknown> {
    const path = await this.writeTemporary(`${uniqueTime()}_canvasShotTmpFile.png`, image);
    return this.request('saveMultiCanvasShotImg', [projectId, canvasId, path], 30_000);
  }

  async deleteMultiCanvasShotImg(projectId: unknown, canvasId: unknown): Promise<unknown> {
    return this.delete(await this.getMultiCanvasShotImgPath(projectId, canvasId));
  }

  private async writeProject(content: Content, shot: BodyInit, base?: string): Promise<[string, string]> {
    const time = uniqueTime();
    return [
      await this.writeTemporary(`${time}_vyxTmpFile.vyx`, content, base),
      await this.writeTemporary(`${time}_shotTmpFile.png`, shot, base),
    ];
  }

  /** Answers where the file went. One lost piece fails the whole: the phone must not keep half a project. */
  private async writeTemporary(name: string, content: Content, base?: string): Promise<string> {
    let path = '';
    let isAppend = false;
    for (const piece of Array.isArray(content) ? content : [content]) {
      const { result, filePath } = await this.saveFileWithFetch('temporary', name, piece, isAppend, base);
      if (!result) throw new Error(SAVE_FAILED);
      path = filePath;
      isAppend = true;
    }
    if (!isAppend) throw new Error(SAVE_FAILED);
    return path;
  }
}
