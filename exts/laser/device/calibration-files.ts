import { writeWhole } from '@/common/whole-file';
import type { SabloMaxDevice } from './sablo-max-device';

const CAMERA_FILE = 'global_calib.json';

/** Fetches the machine's calibration to the phone, where the native kit reads it. A missing file is only logged. */
export async function downLoadConfig(ext: SabloMaxDevice, shouldSkipExisting: boolean): Promise<void> {
  const { calibJsonPath, irJsonPata, localIrTxtPath } = ext.snResourcePath;
  const files = [
    [CAMERA_FILE, calibJsonPath],
    ['global_ir.json', irJsonPata],
  ];
  if (ext.config.hasLocalInfrared || ext.config.cameraNumber === 2)
    files.push(['local_ir.txt', localIrTxtPath]);
  await Promise.all(
    files.map(([name, target]) =>
      downLoadConfigFile(ext, name!, target!, shouldSkipExisting).catch((error) =>
        ext.logError('downLoadConfig', name, error),
      ),
    ),
  );
}

/** The camera's own file, fetched when the phone has none yet. */
export async function getCalibJsonPath(ext: SabloMaxDevice): Promise<string> {
  const { calibJsonPath } = ext.snResourcePath;
  if (!(await ext.fileHelper.exists(calibJsonPath))) await ext.downLoadConfig();
  return calibJsonPath;
}

/** Where the correction of the blue light lies, as the phone's kit takes it. */
export function resolveFlCalibBigBlueAbsPath({ appDataPath, snResourcePath }: SabloMaxDevice): string {
  const folder = appDataPath.replace('localhost//', '').replace(/^\//, '');
  return `/${folder}/${snResourcePath.flCalibForBigBluePath}`;
}

export async function downLoadConfigFile(
  ext: SabloMaxDevice,
  filename: string,
  target: string,
  shouldSkipExisting: boolean,
): Promise<void> {
  if (shouldSkipExisting && (await ext.fileHelper.exists(target))) return;
  const answer = await ext.apis!.downLoadConfig!({ params: { filename } });
  if (!answer) throw new Error('config content is empty');
  const geometry = filename === CAMERA_FILE && ext.config.cameraGeometry;
  const content = geometry ? Object.assign(answer, geometry) : answer;
  const text = typeof content === 'string' ? content : JSON.stringify(content);
  await writeWhole(ext.fileHelper, target, () => ext.fileHelper.writeData(target, text));
}
