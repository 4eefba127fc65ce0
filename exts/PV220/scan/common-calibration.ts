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
/** Stands for no owner, as it is no serial number. */
const NOBODY = '-';

const noteOf = (path: string) => `${path}.owner`;

export const toText = (doc: object): string => JSON.stringify(doc, null, 2);
export const toBlob = (content: BlobPart): Blob => new Blob([content], { type: 'text/plain' });

/** Undefined for what is no number. Firmware also writes numbers as text. */
export function toNumber(value: unknown): number | undefined {
  const number = value === undefined ? Number.NaN : Number(value);
  return Number.isFinite(number) ? number : undefined;
}

export type DocumentPrinter = Pick<
  UvPrinter,
  'apis' | 'deviceInfo' | 'fileHelper' | 'logInfo' | 'logWarn' | 'logError'
>;

/**
 * What the printer knows about itself besides its sensor's calibration. The phone has a copy, but the printer's own document
 * counts when it answers.
 */
export class CommonCalibration {
  readonly comAbsolutePath: string;
  /** Changes that were made on the phone, and that the printer doesn't know yet. */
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

  // All printers of the model share the folder, so a note beside each copy names its owner. A read between the two writes
  // could take another printer's copy for the own one.

  private get serialNumber(): string {
    return String(this.ext.deviceInfo.snCode ?? '');
  }

  private async ownerOf(path: string): Promise<string | undefined> {
    const { files } = this;
    const note = noteOf(path);
    return (await files.exists(note)) ? new TextDecoder().decode(await files.read2Buffer(note)) : undefined;
  }

  /** Whether there is a copy of this printer. A copy without a note counts as its own. */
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
        // If the app ends before the last note is written, the copy must not count as that of the printer before.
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
      // Asks again if the answer is empty: a phone without a copy would print at the default place.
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

  /** Without this copy, a print would lie beside its place when the document can't be read the next time. */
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

  /** An empty document comes from a printer that has lost its own. */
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
   * The printer's document, with the changes that it doesn't know yet. Fails when it can't be read, as this phone's copy may
   * be older than what another phone has written.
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

  // Values of the document.

  /** A calibration stores what it makes of this value, so this fails when nobody can tell whether there is one. */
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

  /** Where a design begins, by what it is printed on. */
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

  /** How the printer wants its plate to be scanned in the first calibration. */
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
