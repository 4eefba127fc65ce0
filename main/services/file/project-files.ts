import { inTurn } from '@/common/whole-file';
import { FileContents, SAVE_FAILED } from './file-contents';
import { getWriteBase } from './local-server-files';
import { uniqueTime } from './unique-time';

/** One piece of a file, or all of them in order. */
type Content = BodyInit | BodyInit[];

const OPEN_PROJECT = 'open project';

/**
 * The user's projects: their contents go to temporary files, from which the phone takes them over. Each save waits a while
 * for the one before it: what is larger takes longer, and an older state would replace the newer one.
 */
export class ProjectFiles extends FileContents {
  private saves = 0;
  /** The last save that the phone has got, by what was saved. */
  private readonly newest = new Map<string, number>();

  async saveVYX(
    id: unknown,
    content: Content,
    c: unknown,
    shot: BodyInit,
    e: unknown,
    f?: unknown,
  ): Promise<unknown> {
    return this.saveInTurn(
      `project ${id}`,
      () => this.writeProject(content, shot),
      ([vyxPath, shotPath]) => this.saveVyxFromPath(id, vyxPath, c, shotPath, e, f),
    );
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
    return this.saveInTurn(
      `draft ${id}`,
      () => this.writeProject(content, shot, getWriteBase()),
      ([vyxPath, shotPath]) => this.saveTempVyxFromPath(id, vyxPath, String(c), shotPath, e, f, String(g), h),
    );
  }

  async autoSave2Tmp(content: Content, b: unknown, c: unknown): Promise<unknown> {
    const name = `${uniqueTime()}tmp_vyxFile.vyx`;
    return this.saveInTurn(
      OPEN_PROJECT,
      () => this.writeTemporary(name, content, getWriteBase(globalThis.serverIp)),
      (vyxPath) => this.request('autoSave2Tmp', [vyxPath, b, c], 5000),
    );
  }

  /** A save that is still being written must not bring it back: the next start would offer it as the newest state. */
  override readonly deleteTmp = (): Promise<unknown> => {
    this.newest.set(OPEN_PROJECT, ++this.saves);
    return this.request('deleteTmp', [], 5000);
  };

  async saveMultiCanvasShotImg(projectId: unknown, canvasId: unknown, image: BodyInit): Promise<unknown> {
    const path = await this.writeTemporary(`${uniqueTime()}_canvasShotTmpFile.png`, image);
    return this.request('saveMultiCanvasShotImg', [projectId, canvasId, path], 30_000);
  }

  async deleteMultiCanvasShotImg(projectId: unknown, canvasId: unknown): Promise<unknown> {
    const path = await this.getMultiCanvasShotImgPath(projectId, canvasId);
    return path ? this.delete(path) : true;
  }

  /** One that took longer than the others wait may be an older state by now than the phone has. */
  private saveInTurn<T>(
    what: string,
    write: () => Promise<T>,
    handOver: (written: T) => Promise<unknown>,
  ): Promise<unknown> {
    const save = ++this.saves;
    return inTurn(what, async () => {
      const written = await write();
      if (save < (this.newest.get(what) ?? 0)) throw new Error(SAVE_FAILED);
      this.newest.set(what, save);
      return handOver(written);
    });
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
