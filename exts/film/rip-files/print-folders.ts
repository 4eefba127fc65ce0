import { AsyncQueue } from '@/common/queue';
import { hasWhole, replaceWhole } from '@/common/whole-file';
import { filmPrintsOf } from '@/ext-framework/contract/prepared-files';
import { copyFile, hasAll, lastPart, listFolder } from '../../printer-core/folders';
import { ownFolderName } from '../../printer-core/own-folder';
import { filesOf } from '../../printer-core/phone';
import type { FilmPrinter } from '../film-printer';
import { type PrintPictures, printedPictures } from './design-image';
import { PrintFile } from './file-names';

type Owner = Pick<FilmPrinter, 'basePath' | 'id' | 'deviceInfo' | 'fileHelper' | 'ripPreviewPath'>;

/** What the files of a print don't contain. */
interface PrintRecord {
  material?: number;
  /** When the last print was prepared. Its files are recognised by that. */
  time?: string;
}

/** All printers of a model share one folder on the phone, which holds one design at a time. */
const staging = new AsyncQueue();

/** The files for one printer: the print that is prepared for it, and its last one. */
export class PrintFolder {
  /** An old design could not be removed. It must not be printed instead of the next one. */
  isOutdated = false;
  /** The same for the files of the last print: an older one would be printed again. */
  private isPrintedOutdated = false;
  /**
   * The task that was made of the last print; null if the print was withdrawn before. Undefined after a restart of the app.
   */
  printedTask?: string | null;

  constructor(private readonly ext: Owner) {}

  private get own(): string {
    const { basePath, id, deviceInfo } = this.ext;
    return `${basePath}/${filmPrintsOf(id)}/${ownFolderName(deviceInfo)}`;
  }

  get prepared(): string {
    return `${this.own}/prepared`;
  }

  private get printed(): string {
    return `${this.own}/printed`;
  }

  /** `make` fills the common folder, and answers undefined when it could not. Until it has, nothing counts as prepared. */
  prepare<T>(make: () => Promise<T | undefined>): Promise<T | undefined> {
    return staging.pushAsync(async () => {
      await this.discard();
      const made = await make();
      if (made === undefined) return undefined;
      await this.copyPrint(this.ext.ripPreviewPath, this.prepared);
      return made;
    });
  }

  private async copyPrint(source: string, target: string): Promise<void> {
    const paths = await listFolder(this.ext, source);
    // The parameters are copied last: a print without them isn't packed, so an incomplete copy is never printed.
    const isLast = (path: string) => Number(lastPart(path) === PrintFile.PARAMS);
    for (const path of paths.sort((one, other) => isLast(one) - isLast(other))) {
      if (lastPart(path) !== PrintFile.ARCHIVE) await copyFile(this.ext, path, `${target}/${lastPart(path)}`);
    }
  }

  /**
   * Whether the folder has a print with all its pictures. A phone that runs out of space may have removed some of them since:
   * the design would be printed without its white ink.
   */
  async isStillThere(folder: string): Promise<boolean> {
    const files = filesOf(this.ext);
    const params = `${folder}/${PrintFile.PARAMS}`;
    if (!(await files.exists(params))) return false;
    return hasAll(this.ext, folder, printedPictures(await files.read2JSON<PrintPictures>(params)));
  }

  async discard(): Promise<void> {
    this.isOutdated = true;
    await filesOf(this.ext).removeSync(this.prepared);
    this.isOutdated = false;
  }

  /** Written to a file, as the app may restart before the prepared print is sent. */
  async notePreparedFilm(material?: number): Promise<void> {
    const files = filesOf(this.ext);
    await replaceWhole(files, this.preparedRecord, (path) => files.writeJSON(path, { material }));
  }

  async readPreparedFilm(): Promise<number | undefined> {
    return (await this.readRecord(this.preparedRecord)).material;
  }

  // The last print, to be printed again. The phone removes the original files as soon as the printer has a task of them.

  /** `material` is the film that the print was made for. By now another design may be open. */
  async keepPrinted(material?: number): Promise<void> {
    const files = filesOf(this.ext);
    this.isPrintedOutdated = true;
    this.printedTask = null;
    const time = await this.timeOf(this.prepared).catch(() => undefined);
    // Either of these is enough to show after a restart of the app that the older print is no longer the last one.
    await Promise.all([
      files.removeSync(this.printed),
      replaceWhole(files, this.record, (path) => files.writeJSON(path, { material, time })),
    ]);
    await this.copyPrint(this.prepared, this.printed);
    this.isPrintedOutdated = false;
  }

  private async timeOf(folder: string): Promise<string | undefined> {
    return (await filesOf(this.ext).read2JSON<{ time?: string }>(`${folder}/${PrintFile.PARAMS}`)).time;
  }

  private get record(): string {
    return `${this.own}/film.json`;
  }

  private get preparedRecord(): string {
    return `${this.own}/prepared-film.json`;
  }

  private async readRecord(path = this.record): Promise<PrintRecord> {
    const files = filesOf(this.ext);
    return (await hasWhole(files, path)) ? files.read2JSON<PrintRecord>(path) : {};
  }

  async readFilm(): Promise<number | undefined> {
    return (await this.readRecord()).material;
  }

  /** Answers the folder from which the print is packed again. */
  async takeUpPrinted(): Promise<string> {
    const { time } = await this.readRecord();
    const isLast = !this.isPrintedOutdated && (!time || time === (await this.timeOf(this.printed)));
    if (!isLast) throw new Error('the phone has not kept the last print');
    const again = `${this.own}/again`;
    await filesOf(this.ext).removeSync(again);
    await this.copyPrint(this.printed, again);
    return again;
  }
}
