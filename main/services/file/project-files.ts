import { succeeds, withTimeout } from '@/common/timing';
import { inTurn } from '@/common/whole-file';
import { NO_ANSWER } from '../../bridge/hub';
import { FileContents, SAVE_FAILED } from './file-contents';
import { getWriteBase } from './local-server-files';
import { uniqueTime } from './unique-time';

/** One piece of a file, or all of them in order. */
type Content = BodyInit | BodyInit[];

interface TemporaryFile {
  name: string;
  content: Content;
  base?: string;
}

const OPEN_PROJECT = 'open project';
const ALL_DRAFTS = 'drafts';
const draft = (id: unknown) => `draft ${id}`;
const project = (id: unknown) => `project ${id}`;

/** By which deletions it goes. */
const deletionsOf = (what: string) => (what.startsWith(draft('')) ? [what, ALL_DRAFTS] : [what]);

/**
 * A phone that has not answered in time may still be at it. One that never answers must not hold up what comes next for
 * good.
 */
function whenOver(change: Promise<unknown> = Promise.resolve()): Promise<unknown> {
  const over = change.catch((error) => error === NO_ANSWER && new Promise(() => undefined));
  return withTimeout(over, 10_000).catch(() => undefined);
}

function projectFiles(content: Content, shot: BodyInit, base?: string): TemporaryFile[] {
  const time = uniqueTime();
  return [
    { name: `${time}_vyxTmpFile.vyx`, content, base },
    { name: `${time}_shotTmpFile.png`, content: shot, base },
  ];
}

/**
 * The user's projects: their contents go to temporary files, from which the phone takes them over. Each save waits a while
 * for the one before it: what is larger takes longer, and an older state would replace the newer one.
 */
export class ProjectFiles extends FileContents {
  private saves = 0;
  /** The last save that the phone has got, by what was saved. */
  private readonly newest = new Map<string, number>();
  /**
   * What the phone is still taking over would be there again behind its deletion, a copy that it makes be empty, and what
   * is saved next be deleted, too.
   */
  private readonly takenOver = new Map<string, Promise<unknown>>();
  /** What the next save waits for: the last deletion, or save, that the phone has got. */
  private readonly changed = new Map<string, Promise<unknown>>();
  /** The last save of each that is still under way. */
  private readonly saving = new Map<string, Promise<unknown>>();

  async saveVYX(
    id: unknown,
    content: Content,
    c: unknown,
    shot: BodyInit,
    e: unknown,
    f?: unknown,
  ): Promise<unknown> {
    return this.saveInTurn(project(id), projectFiles(content, shot), ([vyxPath = '', shotPath = '']) =>
      this.saveVyxFromPath(id, vyxPath, c, shotPath, e, f),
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
    const files = projectFiles(content, shot, getWriteBase());
    return this.saveInTurn(draft(id), files, ([vyxPath = '', shotPath = '']) =>
      this.saveTempVyxFromPath(id, vyxPath, String(c), shotPath, e, f, String(g), h),
    );
  }

  async autoSave2Tmp(content: Content, b: unknown, c: unknown): Promise<unknown> {
    const name = `${uniqueTime()}tmp_vyxFile.vyx`;
    const file = { name, content, base: getWriteBase(globalThis.serverIp) };
    return this.saveInTurn(OPEN_PROJECT, [file], ([vyxPath]) =>
      this.request('autoSave2Tmp', [vyxPath, b, c], 5000),
    );
  }

  override readonly deleteTmp = (): Promise<unknown> => this.deleteSaved(OPEN_PROJECT, 'deleteTmp');
  override readonly deleteVYX = (id: unknown): Promise<unknown> =>
    this.deleteSaved(project(id), 'deleteVYX', id);
  override readonly deleteTempVYX = (id: unknown): Promise<unknown> =>
    this.deleteSaved(draft(id), 'deleteTempVYX', String(id));
  override readonly deleteAllTempVyxFile = (): Promise<unknown> =>
    this.deleteSaved(ALL_DRAFTS, 'deleteAllTempVyxFile');

  override readonly getVyxFileInfo = (id: unknown): Promise<unknown> =>
    this.askAsSaved(project(id), 'getVyxFileInfo', id);
  override readonly copyVYX = (id: unknown): Promise<unknown> => this.askAsSaved(project(id), 'copyVYX', id);
  override readonly renameVYX = (id: unknown, name: unknown): Promise<unknown> =>
    this.askAsSaved(project(id), 'renameVYX', id, name);
  override readonly updateVYXShot = (id: unknown, shot: unknown): Promise<unknown> =>
    this.askAsSaved(project(id), 'updateVYXShot', id, shot);
  override readonly updateTempVyxInfo = (id: unknown, ...info: unknown[]): Promise<unknown> =>
    this.whenSaved(draft(id), () => this.request('updateTempVyxInfo', [id, ...info], 30_000));
  /** The next automatic save adds to it what has changed since. */
  override readonly readTmpProject = (): Promise<unknown> => this.askAsSaved(OPEN_PROJECT, 'readTmpProject');

  async saveMultiCanvasShotImg(projectId: unknown, canvasId: unknown, image: BodyInit): Promise<unknown> {
    const file = { name: `${uniqueTime()}_canvasShotTmpFile.png`, content: image };
    return this.saveInTurn(`picture ${projectId} ${canvasId}`, [file], ([path]) =>
      this.request('saveMultiCanvasShotImg', [projectId, canvasId, path], 30_000),
    );
  }

  async deleteMultiCanvasShotImg(projectId: unknown, canvasId: unknown): Promise<unknown> {
    const path = await this.getMultiCanvasShotImgPath(projectId, canvasId);
    return path ? this.delete(path) : true;
  }

  /** A save that is still being written must not bring it back: the next start would offer it as the newest state. */
  private deleteSaved(what: string, method: string, ...params: unknown[]): Promise<unknown> {
    this.newest.set(what, ++this.saves);
    const taken = [...this.takenOver].filter(([name]) => deletionsOf(name).includes(what));
    // Of two deletions the next save knows the last one only.
    const before = [this.changed.get(what), ...taken.map(([, answer]) => answer)];
    const over = Promise.all(before.map((change) => whenOver(change)));
    const deletion = over.then(() => this.request(method, params, 5000));
    this.changed.set(
      what,
      over.then(() => whenOver(deletion)),
    );
    return deletion;
  }

  /** Who goes on with the state before a save that is still being written would lose what that one brings. */
  private askAsSaved(what: string, method: string, ...params: unknown[]): Promise<unknown> {
    return this.whenSaved(what, () => {
      const answer = this.request(method, params, 5000);
      this.takenOver.set(what, whenOver(answer));
      return answer;
    });
  }

  /** A project full of photos takes longer than a turn: it would be opened, or copied, as it was before. */
  private whenSaved<T>(what: string, ask: () => Promise<T>): Promise<T> {
    const saving = this.saving.get(what);
    return inTurn(what, async () => {
      if (saving) await succeeds(saving);
      return ask();
    });
  }

  private saveInTurn(
    what: string,
    files: readonly TemporaryFile[],
    handOver: (paths: string[]) => Promise<unknown>,
  ): Promise<unknown> {
    const save = ++this.saves;
    // On a full phone what is left of a large project would take the room of a smaller one.
    const drop = () =>
      Promise.allSettled(files.map(({ name }) => this.deleteDictory('temporary', `/${name}`)));
    const saving = inTurn(what, async () => {
      const paths: string[] = [];
      try {
        for (const file of files) paths.push(await this.writeTemporary(file));
        const names = deletionsOf(what);
        await Promise.all(names.map((name) => whenOver(this.changed.get(name))));
        // One that took longer than the others wait may be an older state by now than the phone has.
        if (names.some((name) => save < (this.newest.get(name) ?? 0))) throw new Error(SAVE_FAILED);
        this.newest.set(what, save);
        const answer = handOver(paths);
        const over = whenOver(answer);
        this.takenOver.set(what, over);
        this.changed.set(what, over);
        const taken = await answer;
        // Some phones don't fail, they answer that it was not done.
        if (taken === false) await drop();
        return taken;
      } catch (error) {
        if (error !== NO_ANSWER) await drop();
        throw error;
      }
    });
    this.saving.set(what, saving);
    void succeeds(saving).then(() => {
      if (this.saving.get(what) === saving) this.saving.delete(what);
    });
    return saving;
  }

  /** Answers where the file went. One lost piece fails the whole: the phone must not keep half a project. */
  private async writeTemporary({ name, content, base }: TemporaryFile): Promise<string> {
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
