import { formatTime } from '@/common/local-time';
import { isFilled, isRecord, type PlainRecord } from '@/common/records';
import { askAgainIfEmpty, askTwice } from '@/common/timing';
import { hasWhole, inTurn, replaceWhole } from '@/common/whole-file';
import { isCutShort, readForChange } from '@/ext-framework/core/files/machine-document';
import { filesOf, type PrinterFiles } from '../../printer-core/phone';
import type { CanvasOffsets } from '../job/prn-param';
import { COM_CALIB_VERSION } from '../model/sensor-calibration';
import type { UvPrinter } from '../uv-printer';
import type { ScanEntry } from './scan-positions';

export const CALIB_TAG = '[pv220][CalibDataManager]';
const UNAVAILABLE = 'COM_CALIB_DATA_UNAVAILABLE';
/** No serial number. */
const NOBODY = '-';

const noteOf = (path: string) => `${path}.owner`;

export const toText = (doc: object): string => JSON.stringify(doc, null, 2);
export const toBlob = (content: BlobPart): Blob => new Blob([content], { type: 'text/plain' });

/** Nothing for what is no number; firmware also writes numbers as texts. */
export function toNumber(value: unknown): number | undefined {
  const number = value === undefined ? Number.NaN : Number(value);
  return Number.isFinite(number) ? number : undefined;
}

export type DocumentPrinter = Pick<
  UvPrinter,
  'apis' | 'deviceInfo' | 'fileHelper' | 'logInfo' | 'logWarn' | 'logError'
>;

/** What the printer knows of itself beside its sensor's calibration. The printer's own document counts, if it tells. */
export class CommonCalibration {
  readonly comAbsolutePath: string;
  /** What was changed on the phone, and the printer doesn't know of yet. */
  private unsent: PlainRecord = {};

  constructor(
    protected readonly ext: DocumentPrinter,
    /** The folder for scans. */
    readonly basePath: string,
  ) {
    this.comAbsolutePath = `${basePath}/comCalibData.json`;
  }

  protected get files(): PrinterFiles {
    const { fileHelper } = this.ext as { fileHelper?: object };
    if (!fileHelper) throw new Error(`${CALIB_TAG} ext.fileHelper unavailable`);
    return filesOf(this.ext);
  }

  nowStamp(): string {
    return formatTime(new Date(), 'YYYY-MM-DD HH:mm:ss.SSS');
  }
  parseSnapshot(bytes: ArrayBuffer | Uint8Array): PlainRecord {
    return JSON.parse(new TextDecoder().decode(bytes));
  }

  // All printers of the model share the folder: beside each copy stands whose it is. Who reads one between the two writes
  // would take another printer's for its own.

  private get serialNumber(): string {
    return String(this.ext.deviceInfo.snCode ?? '');
  }

  private async ownerOf(path: string): Promise<string | undefined> {
    const { files } = this;
    const note = noteOf(path);
    return (await files.exists(note)) ? new TextDecoder().decode(await files.read2Buffer(note)) : undefined;
  }

  /** True for a copy of this printer; one without a note counts as its own. */
  protected async hasOwnCopy(path: string): Promise<boolean> {
    const { files, serialNumber } = this;
    if (!(await hasWhole(files, path))) return false;
    return !serialNumber || [undefined, serialNumber].includes(await this.ownerOf(path));
  }

  protected writeCopy(path: string, content: Uint8Array): Promise<void> {
    const { files } = this;
    const note = noteOf(path);
    const noteOwner = (owner: string) => files.writeData(note, new TextEncoder().encode(owner));
    return inTurn(note, async () => {
      await replaceWhole(files, path, async (part) => {
        const answer = await files.writeData(part, content);
        // An app that ends before the last note must not leave it as that of the printer before.
        const owner = await this.ownerOf(path).catch(() => undefined);
        if (owner !== this.serialNumber) await noteOwner(NOBODY);
        return answer;
      });
      await noteOwner(this.serialNumber);
    });
  }

  // The document.

  async ensureComDoc(): Promise<PlainRecord | null> {
    const { ext } = this;
    try {
      // A phone that has no copy yet would print by the usual place.
      const ask = async (): Promise<unknown> => {
        const blob = await ext.apis?.getComCaliFile?.<Blob | undefined>();
        if (!blob?.size) throw new Error('empty blob from device');
        return (await isCutShort(blob)) ? undefined : JSON.parse(await blob.text());
      };
      const doc = (await askAgainIfEmpty(ask)) ?? {};
      if (isRecord(doc)) {
        if (isFilled(doc)) await this.keepComCopy(doc);
        return this.fillFromCopy(doc);
      }
      ext.logWarn(`${CALIB_TAG} ensureComDoc: no document from device`);
    } catch (error) {
      ext.logWarn(`${CALIB_TAG} ensureComDoc: device fetch failed, fallback local`, error);
    }
    return this.readComCopy();
  }

  /** By the next failure to read it a print would lie beside its place. */
  private async keepComCopy(doc: PlainRecord): Promise<void> {
    try {
      const text = toText({ ...doc, ...this.unsent });
      await this.writeCopy(this.comAbsolutePath, new TextEncoder().encode(text));
    } catch (error) {
      this.ext.logWarn(`${CALIB_TAG} ensureComDoc: no copy kept`, error);
    }
  }

  private async readComCopy(): Promise<PlainRecord | null> {
    const path = this.comAbsolutePath;
    const read = async () =>
      (await this.hasOwnCopy(path)) ? this.parseSnapshot(await this.files.read2Buffer(path)) : null;
    try {
      return await inTurn(noteOf(path), read);
    } catch (error) {
      this.ext.logWarn(`${CALIB_TAG} ensureComDoc: local read failed`, error);
      return null;
    }
  }

  /** An empty one is that of a printer that has lost it. */
  private async fillFromCopy(own: PlainRecord): Promise<PlainRecord> {
    return isFilled(own) ? own : ((await this.readComCopy()) ?? own);
  }

  async writeComDoc(doc: PlainRecord): Promise<void> {
    doc.updateTime = this.nowStamp();
    const bytes = new TextEncoder().encode(toText(doc));
    await this.writeCopy(this.comAbsolutePath, bytes);
    this.ext.logInfo(`${CALIB_TAG} writeComDoc done`, this.comAbsolutePath, bytes.length);
  }

  private async change(fields: PlainRecord): Promise<void> {
    const unsent = { ...this.unsent, ...fields };
    const doc = await this.ensureComDoc();
    if (!doc) throw new Error(UNAVAILABLE);
    await this.writeComDoc({ ...doc, ...unsent });
    this.unsent = unsent;
  }
  setPrintheadYPos(printheadYPos: number): Promise<void> {
    return this.change({ printheadYPos });
  }
  setInitHeightMeasureZ(initHeightMeasureZ: number): Promise<void> {
    return this.change({ initHeightMeasureZ });
  }

  /**
   * What the printer holds, with the changes that it doesn't know of. Fails when it can't be read: the copy of this phone
   * may be older than what another one has written.
   */
  protected async readComDocToSend(): Promise<PlainRecord | null> {
    const own = await readForChange(() => this.ext.apis!.getComCaliFile<Blob | undefined>()).catch(
      (cause) => {
        throw new Error(UNAVAILABLE, { cause });
      },
    );
    const doc = own ? await this.fillFromCopy(own) : await this.readComCopy();
    return doc && { ...doc, ...this.unsent };
  }

  protected async sendComDoc(doc: PlainRecord): Promise<void> {
    await askTwice(() => this.ext.apis!.updateComCaliFile({ data: toBlob(toText(doc)) }));
    this.unsent = {};
  }

  async syncComCalibDataToDevice(): Promise<void> {
    if (!this.ext.apis?.updateComCaliFile) {
      throw new Error(`${CALIB_TAG} ext.apis.updateComCaliFile unavailable`);
    }
    const doc = await this.readComDocToSend();
    if (!doc) throw new Error(UNAVAILABLE);
    await this.writeComDoc(doc);
    await this.sendComDoc(doc);
    this.ext.logInfo(`${CALIB_TAG} syncComCalibDataToDevice done`);
  }

  // What it says.

  /** A calibration stores what comes of it: fails when nobody can tell whether there is one. */
  async getCisToPrintheadDistOffset(): Promise<number> {
    const doc = (await this.ensureComDoc()) ?? (await this.readComDocToSend());
    return toNumber(doc?.cisToPrintheadDistOffset) ?? 0;
  }

  async getXyAxisCalibration(): Promise<boolean> {
    return (await this.ensureComDoc())?.xyAxisCalibration === true;
  }

  async getXyAxisCalibrationCoefficients(): Promise<{ a: number; b: number; c: number }> {
    const doc = await this.ensureComDoc();
    const read = (name: string) => toNumber(doc?.[`xyAxisCalibration${name}`]) ?? 0;
    return { a: read('A'), b: read('B'), c: read('C') };
  }

  /** Where a design begins on each carrier. */
  async getCanvasOffset(defaults: CanvasOffsets): Promise<CanvasOffsets> {
    const { ext } = this;
    const offsets = structuredClone(defaults) as Record<string, { x: number; y: number }>;
    const doc = await this.ensureComDoc();
    const known = doc?.canvasOffset;
    if (!isRecord(known)) {
      ext.logWarn(`${CALIB_TAG} getCanvasOffset: absent, fallback defaults`, { hasDoc: doc !== null });
      return offsets;
    }
    const invalid: string[] = [];
    for (const carrier of Object.keys(defaults)) {
      const place = known[carrier];
      const { x, y } = isRecord(place) ? place : {};
      const [left, top] = [toNumber(x), toNumber(y)];
      if (left === undefined || top === undefined) invalid.push(carrier);
      else offsets[carrier] = { x: left, y: top };
    }
    ext.logInfo(`${CALIB_TAG} getCanvasOffset done`, offsets, invalid);
    return offsets;
  }

  /** How the printer wants to be scanned in its first calibration. */
  async getComScanConfig(mode: string): Promise<ScanEntry | null> {
    const doc = await this.ensureComDoc();
    if (!doc) return null;
    const version = typeof doc.version === 'string' ? doc.version : '';
    if (version !== COM_CALIB_VERSION) {
      const text = `${CALIB_TAG} getComScanConfig: version mismatch, fallback defaults`;
      this.ext.logWarn(text, mode, version, COM_CALIB_VERSION);
      return null;
    }
    return findScanEntry(doc, mode) ?? null;
  }
}

export function findScanEntry(doc: PlainRecord | null, mode: string): ScanEntry | undefined {
  const entries = Array.isArray(doc?.getImgList) ? (doc.getImgList as ScanEntry[]) : [];
  return entries.find((entry) => entry?.scanPara?.mode === mode);
}
