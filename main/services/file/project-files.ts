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

/** The names under which it can be deleted: a draft also goes with all drafts. */
const deletionsOf = (what: string) => (what.startsWith(draft('')) ? [what, ALL_DRAFTS] : [what]);

/**
 * Waits until the phone is through with a change, even if it has not answered in time. But not for ever, or a phone that
 * never answers would hold up the next change.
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
 * The user's projects. Their contents go to temporary files, which the phone then takes over. Each save waits a while for
 * the one before it: a larger, older one may take longer, and would replace the newer state.
 */
export class ProjectFiles extends FileContents {
  private saves = 0;
  /** The number of the last save that the phone has got, for each document. */
  private readonly newest = new Map<string, number>();
  /**
   * What the phone still does with each document, such as a save or a copy. A deletion waits for it: otherwise the document
   * would be there again, a copy be empty, or the next save be deleted, too.
   */
  private readonly takenOver = new Map<string, Promise<unknown>>();
  /** The last deletion or save that the phone has got. The next save waits for it. */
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
  /** Waits for a running save, as the next automatic save only adds what has changed since. */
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

  /**
   * A save that is still being written must not bring the document back: the next start would offer it as the newest state.
   */
  private deleteSaved(what: string, method: string, ...params: unknown[]): Promise<unknown> {
    this.newest.set(what, ++this.saves);
    const taken = [...this.takenOver].filter(([name]) => deletionsOf(name).includes(what));
    // The next save only waits for the last deletion, so each deletion waits for the one before.
    const before = [this.changed.get(what), ...taken.map(([, answer]) => answer)];
    const over = Promise.all(before.map((change) => whenOver(change)));
    const deletion = over.then(() => this.request(method, params, 5000));
    this.changed.set(
      what,
      over.then(() => whenOver(deletion)),
    );
    return deletion;
  }

  /** Waits for a running save: whoever went on with the state before it would lose what it brings. */
  private askAsSaved(what: string, method: string, ...params: unknown[]): Promise<unknown> {
    return this.whenSaved(what, () => {
      const answer = this.request(method, params, 5000);
      this.takenOver.set(what, whenOver(answer));
      return answer;
    });
  }

  /**
   * Waits for the save itself, as a project full of photos takes longer than a turn. Otherwise it would be opened or copied
   * in its old state.
   */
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
    // On a full phone, the temporary files of a large project would take the room that a smaller one needs.
    const drop = () =>
      Promise.allSettled(files.map(({ name }) => this.deleteDictory('temporary', `/${name}`)));
    const saving = inTurn(what, async () => {
      const paths: string[] = [];
      try {
        for (const file of files) paths.push(await this.writeTemporary(file));
        const names = deletionsOf(what);
        await Promise.all(names.map((name) => whenOver(this.changed.get(name))));
        // The others don't wait for ever. If this save took longer, the phone may have a newer state by now.
        if (names.some((name) => save < (this.newest.get(name) ?? 0))) throw new Error(SAVE_FAILED);
        this.newest.set(what, save);
        const answer = handOver(paths);
        const over = whenOver(answer);
        this.takenOver.set(what, over);
        this.changed.set(what, over);
        const taken = await answer;
        // Some phones answer false instead of failing.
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

  /** Answers the path of the file. Fails when one piece is lost, as the phone must not keep half a project. */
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
