/*
 * Checks how loadBitmapFile gets a size in millimetres, which paths isImportable accepts, and that
 * a refused camera leads to the settings. It needs a browser, because the pictures are drawn on an
 * OffscreenCanvas and really decoded. Native calls are replaced by spies, which are restored after
 * each test.
 */
import { afterEach, describe, expect, it, vi } from 'vitest';
import { QoApi } from '@/main/services/facade';
import { vyxApp } from '../app/vyx-app';
import { loadBitmapFile } from './bitmap-loader';
import { ImportFileViewModel, ImportKind, isImportable } from './import-file-view-model';

/**
 * Without a type, convertToBlob makes a PNG.
 */
async function picture(width: number, height: number, type?: string): Promise<Blob> {
  const canvas = new OffscreenCanvas(width, height);
  canvas.getContext('2d')!.fillRect(0, 0, width / 2, height / 2);
  return canvas.convertToBlob({ type });
}

afterEach(() => vi.restoreAllMocks());

describe('loadBitmapFile', () => {
  it('measures a picture without a stated density at 72 dots per inch', async () => {
    // 720 / 72 * 25.4 = 254, and half of it for the height.
    expect(await loadBitmapFile(await picture(720, 360))).toMatchObject({ width: 254, height: 127 });
  });

  it('takes size and density of the optimised copy', async () => {
    // The real picture is only 10 by 5, so the sizes expected below show whether meta was used:
    // 720 / 144 * 25.4 = 127.
    const bytes = await (await picture(10, 5)).arrayBuffer();
    globalThis.QoApi = QoApi;
    const meta = { width: 720, height: 360, density: 144 };
    vi.spyOn(QoApi, 'imageOptimize').mockResolvedValue({ tmpPath: 'tmp.png', meta });
    vi.spyOn(QoApi.fileHelper, 'read2Buffer').mockResolvedValue(bytes);
    expect(await loadBitmapFile('photo.png')).toMatchObject({ width: 127, height: 63.5 });
    // These sides contradict the decoded picture: (360 - 720) * (10 - 5) is negative, so they are
    // swapped back.
    const turned = { ...meta, width: 360, height: 720 };
    vi.mocked(QoApi.imageOptimize).mockResolvedValue({ tmpPath: 'tmp.png', meta: turned });
    expect(await loadBitmapFile('photo.png')).toMatchObject({ width: 127, height: 63.5 });
    // Without meta, the natural width of 10 and the default density count.
    vi.mocked(QoApi.imageOptimize).mockResolvedValue({ tmpPath: 'tmp.png', meta: null });
    expect(await loadBitmapFile('photo.png')).toMatchObject({ width: (10 / 72) * 25.4 });
  });

  it('answers nothing for a file that is no picture, or lacks what a browser needs to show one', async () => {
    expect(await loadBitmapFile(new Blob(['text']))).toBeUndefined();
    const half = await picture(900, 900, 'image/webp');
    // Only the end is missing, so the data still starts like a webp picture.
    expect(await loadBitmapFile(half.slice(0, half.size - 100))).toBeUndefined();
  });
});

it.each([
  [ImportKind.PROJECT, 'a.png', false],
  [ImportKind.PROJECT_OR_IMAGE, 'a.PNG', true],
  [ImportKind.PROJECT_OR_IMAGE, 'a.pdf', false],
  [ImportKind.IMAGE_FILE, 'a.vyx', false],
  [ImportKind.ALBUM, 'a.heic', true],
])('kind %i with "%s": %s', (kind, path, expected) => {
  expect(isImportable(kind, path)).toBe(expected);
});

it.each([
  ['fails', () => Promise.reject('denied')],
  ['answers a text', async () => 'undefined'],
  ['answers no', async () => false],
])('a phone that %s for the camera leads the user to its settings', async (_, answer) => {
  const showTipModal = vi.fn();
  // The fake modal has just the one method that this path needs.
  vi.spyOn(vyxApp, 'modal', 'get').mockReturnValue({ showTipModal } as never);
  vi.spyOn(QoApi.permission, 'grantCameraPermission').mockImplementation(answer as never);
  await new ImportFileViewModel().handleImportFile(ImportKind.CAMERA);
  expect(showTipModal).toHaveBeenCalledOnce();
});
