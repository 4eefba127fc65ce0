import type { SabloMaxDevice } from './sablo-max-device';

/** What a model's camera pictures are cut to; the machine's own file does not say it. */
const imageGeometry: Readonly<Partial<Record<string, object>>> = {
  LR360: {
    image_src_w: 4000,
    image_src_h: 3000,
    rotate: true,
    image_dst_w: 2000,
    image_dst_h: 2000,
    crop_rect: { x: 0, y: 0, width: 1150, height: 1150 },
  },
};

const CAMERA_FILE = 'global_calib.json';

/** Fetches the machine's calibration to the phone, where the native kit reads it. A missing file is only logged. */
export async function downLoadConfig(ext: SabloMaxDevice, shouldSkipExisting: boolean): Promise<void> {
  const { calibJsonPath, irJsonPata, localIrTxtPath } = ext.snResourcePath;
  const files = [
    [CAMERA_FILE, calibJsonPath],
    ['global_ir.json', irJsonPata],
  ];
  if (ext.id === 'LR360' || ext.config.cameraNumber === 2) files.push(['local_ir.txt', localIrTxtPath]);
  await Promise.all(
    files.map(([name, target]) =>
      downLoadConfigFile(ext, name!, target!, shouldSkipExisting).catch((error) =>
        ext.logError('downLoadConfig', name, error),
      ),
    ),
  );
}

async function downLoadConfigFile(
  ext: SabloMaxDevice,
  filename: string,
  target: string,
  shouldSkipExisting: boolean,
): Promise<void> {
  if (shouldSkipExisting && (await ext.fileHelper.exists(target))) return;
  const answer = await ext.apis!.downLoadConfig!({ params: { filename } });
  if (!answer) throw new Error('config content is empty');
  const geometry = filename === CAMERA_FILE && imageGeometry[ext.id];
  const content = geometry ? Object.assign(answer, geometry) : answer;
  await ext.fileHelper.writeData(target, typeof content === 'string' ? content : JSON.stringify(content));
}
