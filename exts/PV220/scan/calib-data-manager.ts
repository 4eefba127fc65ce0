/*
 * Keeps the strip sensor's calibration as a JSON file on the phone, changes single values in it
 * and sends it to the printer, along with the common document if there is one. A change reads the
 * file, alters the resulting object and writes the whole document back with a new update time.
 * Changes need a file for the present printer, so loadFromBlob, loadForChange or generateDefault
 * has to come first, and updateCisCalibData last. Lookups by mode use the parsed object in memory
 * instead of the file.
 */
import { isFilled, type PlainRecord } from '@/common/records';
import { askTwice } from '@/common/timing';
import { readCopy, readForChange } from '@/ext-framework/core/files/machine-document';
import { defaultCisCalibration } from '../model/sensor-calibration';
import type { UvPrinter } from '../uv-printer';
import {
  CALIB_TAG,
  CommonCalibration,
  type DocumentPrinter,
  findScanEntry,
  toBlob,
  toText,
} from './common-calibration';
import type { ScanEntry } from './scan-positions';

/** Where on a plate the scanned picture lies, for each kind of plate. */
interface Region {
  mode?: string;
  perspectiveMatrix?: unknown;
  [field: string]: unknown;
}

const regionsOf = ({ roi }: PlainRecord): Region[] => (Array.isArray(roi) ? roi : []);
const asMatrix = (value: unknown): number[] => (Array.isArray(value) ? value : []);
/**
 * A missing region and a matrix that isn't an array both give an empty array, so a length of 0
 * means that the plate has no usable matrix.
 */
const boardMatrix = (doc: PlainRecord, mode: string): number[] =>
  asMatrix(regionsOf(doc).find((region) => region.mode === mode)?.perspectiveMatrix);

export type CalibratedPrinter = UvPrinter & { readonly calibDataManager: CalibDataManager };

/** The calibration of the strip sensor, which the phone's kit reads as well, and the printer's common calibration. */
export class CalibDataManager extends CommonCalibration {
  readonly relativePath = 'cisCalibData.json';
  readonly absolutePath: string;
  /** The sensor's document as it was last written or loaded. */
  parsed: PlainRecord | null = null;

  constructor(ext: DocumentPrinter, basePath: string) {
    super(ext, basePath);
    this.absolutePath = `${basePath}/${this.relativePath}`;
  }

  getRelativePath(): string {
    return this.relativePath;
  }
  getAbsolutePath(): string {
    return this.absolutePath;
  }

  /**
   * A check that fails counts as no copy. ensureLoaded then leaves the memory as it is, and
   * readCisDoc throws CIS_CALIB_FILE_MISSING.
   */
  async exists(): Promise<boolean> {
    try {
      return await this.hasOwnCopy(this.absolutePath);
    } catch (error) {
      this.ext.logError(`${CALIB_TAG} exists failed`, this.absolutePath, error);
      return false;
    }
  }

  // The copy on the phone.

  async loadFromBlob(blob?: Blob | null): Promise<void> {
    if (!blob) throw new Error(`${CALIB_TAG} loadFromBlob: empty blob`);
    await this.writeAndParse(new Uint8Array(await blob.arrayBuffer()), 'loadFromBlob');
  }

  /** For callers that change the document and send it back. Fails when the printer's own can't be read. */
  async loadForChange(): Promise<void> {
    // A failed read must not lead on to the defaults below: once changed and sent back, they would
    // replace the calibration that the printer still has.
    const own = await readForChange(() => this.ext.apis!.getCISCaliFile<Blob | undefined>()).catch(
      (cause) => {
        throw new Error('CIS_CALIB_DATA_UNAVAILABLE', { cause });
      },
    );
    // The printer's document comes first, then the phone's copy for this printer, and the defaults
    // only when neither has content.
    const doc = isFilled(own) ? own : await this.readOwnCopy();
    await this.writeCisDoc(doc ?? defaultCisCalibration(), 'loadForChange');
  }
  private async readOwnCopy(): Promise<PlainRecord | undefined> {
    const { absolutePath } = this;
    return (await this.hasOwnCopy(absolutePath)) ? readCopy(this.files, absolutePath) : undefined;
  }

  generateDefault(): Promise<void> {
    return this.writeCisDoc(defaultCisCalibration(), 'generateDefault');
  }

  /**
   * The file is written before the bytes are parsed. If the writing fails, the call fails and
   * `parsed` keeps its old value. Bytes that can't be parsed don't fail the call: they stay in the
   * file, and `parsed` becomes null.
   */
  async writeAndParse(bytes: Uint8Array, label: string): Promise<void> {
    await this.writeCopy(this.absolutePath, bytes);
    try {
      this.parsed = this.parseSnapshot(bytes);
    } catch (error) {
      this.parsed = null;
      this.ext.logWarn(`${CALIB_TAG} ${label}: parse snapshot failed`, error);
    }
    this.ext.logInfo(`${CALIB_TAG} ${label} done`, this.absolutePath, bytes.length, this.countScans());
  }

  private countScans(): number {
    const { getImgList } = this.parsed ?? {};
    return Array.isArray(getImgList) ? getImgList.length : 0;
  }

  /**
   * Reads the file only when nothing is in memory. A missing or damaged file doesn't fail the
   * call, so callers have to be ready for `parsed` still being null.
   */
  async ensureLoaded(): Promise<void> {
    if (this.parsed || !(await this.exists())) return;
    try {
      this.parsed = this.parseSnapshot(await this.files.read2Buffer(this.absolutePath));
      this.ext.logInfo(`${CALIB_TAG} ensureLoaded from disk`, this.countScans());
    } catch (error) {
      this.parsed = null;
      this.ext.logWarn(`${CALIB_TAG} ensureLoaded failed`, error);
    }
  }

  /**
   * Looks only in memory, so ensureLoaded or a write has to come before it.
   */
  getImgListByMode(mode: string): ScanEntry | undefined {
    return findScanEntry(this.parsed, mode);
  }

  async remove(): Promise<void> {
    const { ext, absolutePath, files } = this;
    try {
      // `parsed` is dropped only once the file is gone. If the removal fails, memory and file
      // still belong together.
      if (await files.exists(absolutePath)) await files.removeSync(absolutePath);
      this.parsed = null;
      ext.logInfo(`${CALIB_TAG} remove done`, absolutePath);
    } catch (error) {
      ext.logError(`${CALIB_TAG} remove failed`, error);
      throw error;
    }
  }

  /**
   * Parses the file anew rather than handing out `parsed`, so a change that is never written
   * leaves `parsed` untouched.
   */
  async readCisDoc(): Promise<PlainRecord> {
    if (!(await this.exists())) throw new Error('CIS_CALIB_FILE_MISSING');
    return this.parseSnapshot(await this.files.read2Buffer(this.absolutePath));
  }

  async writeCisDoc(doc: PlainRecord, label: string): Promise<void> {
    // The stamp is set on the caller's own object.
    doc.updateTime = this.nowStamp();
    await this.writeAndParse(new TextEncoder().encode(toText(doc)), label);
  }

  // Results of a calibration.

  async updateRoi(mode: string, patch: Region): Promise<void> {
    if (!Array.isArray(patch.perspectiveMatrix)) throw new Error('perspectiveMatrix must be an array');
    const doc = await this.readCisDoc();
    const regions = regionsOf(doc);
    const known = regions.find((region) => region.mode === mode);
    // Only plates that the document already lists can be changed; a new mode is refused, not
    // added.
    if (!known) throw new Error(`ROI configuration for mode ${mode} not found`);
    // The patch goes over the known fields, and `mode` comes last so that a patch can't rename the
    // region. A patch with the matrix [2] replaces the matrix and keeps the region's other fields.
    // The order of the regions stays.
    doc.roi = regions.map((region) => (region === known ? { ...known, ...patch, mode } : region));
    await this.writeCisDoc(doc, `updateRoi(${mode})`);
  }

  async updatePublicPerspectiveMatrix(matrix: number[]): Promise<void> {
    if (!Array.isArray(matrix)) throw new Error('Public perspective matrix must be an array');
    const doc = await this.readCisDoc();
    doc.publicPerspectiveMatrix = matrix;
    await this.writeCisDoc(doc, 'updatePublicPerspectiveMatrix');
  }

  async assertBoardMatricesComplete(): Promise<void> {
    const doc = await this.readCisDoc();
    const [large, small] = [boardMatrix(doc, 'largeBoard').length, boardMatrix(doc, 'smallBoard').length];
    if (large && small) return;
    throw new Error(`CIS_FINAL_MATRIX_EMPTY: largeBoard.len=${large}, smallBoard.len=${small}`);
  }

  async readScanAlignSnapshot() {
    const doc = await this.readCisDoc();
    const printheadYPos = (await this.ensureComDoc())?.printheadYPos;
    // printheadYPos is left out altogether unless it is a number, so a reader can tell an unknown
    // place from 0.
    return {
      publicPerspectiveMatrix: asMatrix(doc.publicPerspectiveMatrix),
      smallBoard: boardMatrix(doc, 'smallBoard'),
      largeBoard: boardMatrix(doc, 'largeBoard'),
      ...(typeof printheadYPos === 'number' && { printheadYPos }),
    };
  }

  /** Sends both documents to the printer. */
  async updateCisCalibData(): Promise<void> {
    const { ext } = this;
    await this.assertBoardMatricesComplete();
    // This is a second read of the file, so the matrix check above says nothing about these bytes.
    // They are sent as they were read, not built again from the parsed object.
    const bytes = await this.files.read2Buffer(this.absolutePath);
    // With a damaged document, the printer could never be calibrated again.
    this.parseSnapshot(bytes);
    const common = await this.readComDocToSend();
    const { updateCISCaliFile, updateComCaliFile } = ext.apis ?? {};
    if (!updateCISCaliFile) throw new Error(`${CALIB_TAG} ext.apis.updateCISCaliFile unavailable`);
    // Settled before anything is sent. Without a common document or a call to send it, the
    // sensor's document goes alone, whereas a missing call for the sensor's document has already
    // ended the method.
    const isCommonSent = common !== null && updateComCaliFile !== undefined;
    if (!isCommonSent) {
      const text = `${CALIB_TAG} updateCisCalibData: comCalibData unavailable, skip com sync`;
      ext.logWarn(text, { hasDoc: common !== null });
    }
    const send = () => updateCISCaliFile({ data: toBlob(bytes) });
    // Both are sent at the same time. If one fails, the call fails, though the other may have
    // reached the printer.
    await Promise.all([askTwice(send), isCommonSent && this.sendComDoc(common)]);
    ext.logInfo(`${CALIB_TAG} updateCisCalibData done`, bytes.byteLength, isCommonSent);
  }
}
