import { isRecord } from '@/common/records';
import { askTwice, withTimeout } from '@/common/timing';
import { replaceWhole } from '@/common/whole-file';
import type { SabloMaxDevice } from './sablo-max-device';

const CAMERA_FILE = 'global_calib.json';
/** The longest wait for the cloud, in ms. Without internet it may not answer at all, and the first photo waits for this. */
const RENEWAL_MS = 5000;

type FilesExt = Pick<
  SabloMaxDevice,
  'apis' | 'appDataPath' | 'config' | 'consistencyCalibration' | 'fileHelper' | 'logError' | 'snResourcePath'
>;

/** The machine's own calibration, of which the phone keeps a copy for its native kit. */
export class CalibrationFiles {
  /** Photos wait for this: with the old files, a photo of the bed would show everything beside its place. */
  renewed: Promise<unknown> = Promise.resolve();

  constructor(private readonly ext: FilesExt) {}

  /** For a new connection: the camera may have been exchanged since the last one, or corrected by another phone. */
  renew(): void {
    const { ext } = this;
    const all = Promise.all([this.downLoadConfig(false), ext.consistencyCalibration.takeFromCloud()]);
    this.renewed = withTimeout(all, RENEWAL_MS).catch((error) => ext.logError('renew', error));
  }

  /** If a file is missing, that is only logged. */
  async downLoadConfig(shouldSkipExisting = true): Promise<void> {
    const { snResourcePath, config } = this.ext;
    const { calibJsonPath, irJsonPata, localIrTxtPath } = snResourcePath;
    const files = [
      [CAMERA_FILE, calibJsonPath],
      ['global_ir.json', irJsonPata],
    ];
    if (config.hasLocalInfrared || config.cameraNumber === 2) files.push(['local_ir.txt', localIrTxtPath]);
    await Promise.all(
      files.map(([name, target]) =>
        this.downLoadConfigFile(name!, target!, shouldSkipExisting).catch((error) =>
          this.ext.logError('downLoadConfig', name, error),
        ),
      ),
    );
  }

  async downLoadConfigFile(filename: string, target: string, shouldSkipExisting: boolean): Promise<void> {
    const { apis, appDataPath, config, fileHelper } = this.ext;
    if (shouldSkipExisting && (await fileHelper.exists(target))) return;
    // Asked twice: after one lost answer, the file of an exchanged camera would stay.
    const answer = await askTwice(() => apis!.downLoadConfig!({ params: { filename } }));
    // If the file doesn't exist, old firmware answers with nothing, or with a web page.
    const isMissing = isRecord(answer) ? !Object.keys(answer).length : !answer || filename.endsWith('.json');
    if (isMissing) throw new Error('config content is empty');
    const geometry = filename === CAMERA_FILE && config.cameraGeometry;
    const content = geometry ? Object.assign(answer as object, geometry) : answer;
    const text = typeof content === 'string' ? content : JSON.stringify(content);
    // Replaced as a whole. This happens at every connection, and neither a full phone nor an app that is closed meanwhile
    // may destroy the present file.
    await replaceWhole(fileHelper, `${appDataPath}/${target}`, (part) => fileHelper.writeData(part, text));
  }

  /** The camera's own file, fetched when the phone has none yet. */
  async getCalibJsonPath(): Promise<string> {
    const { snResourcePath, fileHelper } = this.ext;
    const { calibJsonPath } = snResourcePath;
    if (!(await fileHelper.exists(calibJsonPath))) await this.downLoadConfig();
    return calibJsonPath;
  }
}

/** Where the correction of the blue light lies, as the phone's kit takes it. */
export function resolveFlCalibBigBlueAbsPath({
  appDataPath,
  snResourcePath,
}: Pick<FilesExt, 'appDataPath' | 'snResourcePath'>): string {
  const folder = appDataPath.replace('localhost//', '').replace(/^\//, '');
  return `/${folder}/${snResourcePath.flCalibForBigBluePath}`;
}
