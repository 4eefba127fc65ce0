/*
 * Runs the preparation and the start of prints in a browser, against a fake printer and a fake
 * phone, and checks what would be printed or why nothing is. A test opens a design with
 * openOnPrinter, replaces one answer of the phone or the printer, lets parseData prepare the job
 * and, where sending matters, calls createPrintingTask. The outcome is read from the prepared
 * elements, the parameters, the stored files and the calls of createTask. Further tests cover 3D
 * previews, which share the drawing with prints, and the last group calls the picture functions
 * themselves.
 */
import { afterEach, describe, expect, onTestFinished, test, vi } from 'vitest';
import { limitCanvases, watchCanvases } from '@/canvas/testing/canvas-memory';
import { CalibrationFailure, OTHER_SCANNED_KEY } from '../calibration/failures';
import { UvSku } from '../model/hardware';
import { Preview3dService } from '../preview3d/preview3d-service';
import { ProcessManager } from '../process/process-manager';
import { type FakeElement, openOnPrinter } from './fake-printer';
import {
  alphaToWhite,
  applyRgbaTo255Filter,
  binarizeAlphaToWhite,
  drawImageWithAffine,
  mapPixels,
  mapPixelsInStrips,
  newCanvas,
  pixelsOf,
  toGrey,
} from './print-images';

// Runs after failed tests as well, so a global that one test has replaced does not reach the next.
afterEach(() => vi.unstubAllGlobals());

const customize = { inkMode: 'WC' };
/**
 * Each call makes a new object, which some tests change later to imitate an edit of the open
 * project. The customize object is shared by all boxes, so a test replaces it and does not write
 * into it.
 */
const box = (id: string, fields: Partial<FakeElement> = {}): FakeElement => ({
  ...{ id, x: 20, y: 20, width: 10, height: 5, customize },
  ...fields,
});
const parse = { isWalkBorder: false };

test('an element whose settings the phone is still working out is printed, too', async () => {
  const { ext, processing } = await openOnPrinter({
    mode: 'UV_PRINT',
    elements: [box('plate'), box('name', { y: 90 })],
  });
  const { canvasHelper } = ext;
  const whole = await canvasHelper.getProcessingData();
  const displays = new Map([...whole.displays].filter(([id]) => id !== 'name'));
  // Only the first answer lacks the second element; later calls get the full one. Printing what
  // the first answer holds would silently drop an element of the design.
  vi.spyOn(canvasHelper, 'getProcessingData').mockResolvedValueOnce({ ...whole, displays });
  await processing.parseData(parse);
  expect(processing.uvElements.map(({ id }) => id).join('+')).toBe('plate+name');
});

test('a project that is saved while it is being drawn is printed as it was saved', async () => {
  const elements = [box('plate'), box('name', { y: 90 })];
  const { kit, processing } = await openOnPrinter({ mode: 'UV_PRINT', elements });
  const draw = kit.renderVyxCanvases!;
  const places = () => processing.uvElements.map(({ printPos }) => Math.round(printPos.x));
  let drawn = 0;
  kit.renderVyxCanvases = async (design) => {
    const isDrawn = await draw(design);
    // Once for its place, and once more for its picture: the second element is still to come.
    if (++drawn === 3) for (const element of elements) element.x = 60;
    return isDrawn;
  };
  await processing.parseData(parse);
  expect(places()).toEqual([60, 60]);

  // Now the design moves with each drawing and never comes to rest. A billionth of a mm has to
  // pass as unchanged, or such tiny differences would keep a print from ever being prepared.
  let step = 1e-9;
  kit.renderVyxCanvases = (design) => {
    for (const element of elements) element.x += step;
    return draw(design);
  };
  await processing.parseData(parse);
  expect(places()).toEqual([60, 60]);
  // With a whole mm for each drawing no two looks at the design agree. The preparation has to give
  // up with an error that invites another try, and must not leave the elements of the earlier,
  // successful run behind.
  step = 1;
  await expect(processing.parseData(parse)).rejects.toMatchObject({ retryable: true });
  expect(places()).toEqual([]);
});

test('a project whose colours change while it is being drawn has the new ones on all elements', async () => {
  const elements = [box('plate'), box('name', { y: 90 })];
  const { ext, files, kit, processing } = await openOnPrinter({ mode: 'UV_PRINT', elements });
  // Here the checksum follows each field of the elements. A new colour leaves all positions as
  // they are, so comparing places alone would not reveal the change.
  Object.assign(files, { calculateMd5: async () => JSON.stringify(elements) });
  const draw = kit.renderVyxCanvases!;
  let drawn = 0;
  kit.renderVyxCanvases = async (design) => {
    const isDrawn = await draw(design);
    if (++drawn === 3) for (const element of elements) element.fill = 'blue';
    return isDrawn;
  };
  await processing.parseData(parse);
  // Reads the stored pictures back instead of trusting the records, and takes one pixel from the
  // inside of each. Alpha is left out of the comparison; pure blue shows that the element was
  // drawn after the change.
  const colours = processing.uvElements.map(async ({ reliefPara: { imgName } }) => {
    const picture = await createImageBitmap(await files.read2Blob(`${ext.previewPath}/${imgName}`));
    const { context } = newCanvas(picture.width, picture.height);
    context.drawImage(picture, 0, 0);
    return [...context.getImageData(5, 5, 1, 1).data.slice(0, 3)].join();
  });
  expect(await Promise.all(colours)).toEqual(['0,0,255', '0,0,255']);
});

describe('a design that can not be printed', () => {
  // The codes differ on purpose: an empty design has nothing to process, while on the plate an
  // ignored or unsuitable element counts as parameters that are not ready. On film an ignored
  // element is treated like an empty design. The garment begins at 14.999 mm, a thousandth before
  // the 15 mm that a later test accepts.
  test.each([
    ['UV_PRINT', [], 'NO_PROCESSABLE_ELEMENT'],
    ['UV_PRINT', [box('a', { processIgnore: true })], 'PROCESS_PARAMS_NOT_READY'],
    ['UV_PRINT', [box('a', { processingType: 'VECTOR_CUTTING' })], 'PROCESS_PARAMS_NOT_READY'],
    ['DTF_PRINT', [box('a', { processIgnore: true })], 'NO_PROCESSABLE_ELEMENT'],
    ['DTG_PRINT', [box('a', { x: 14.999 })], 'OBJECT_OUT_OF_PRINT_AREA'],
  ])('%s: %o', async (mode, elements, code) => {
    const { processing } = await openOnPrinter({ mode, elements }, { sku: UvSku.DOUBLE_UV_DTG });
    await expect(processing.parseData(parse)).rejects.toMatchObject({ code });
  });

  test.each([-3, 7])('leaves nothing to print when the slicer answers %i', async (code) => {
    const { kit, processing, createTask } = await openOnPrinter({ mode: 'UV_PRINT', elements: [box('a')] });
    // The first run succeeds, so there is a complete job that could be sent. The failing second
    // run has to take it away, or the start would print the older state of the design.
    await processing.parseData(parse);
    // The slicer reports its failure in an answer that resolves, not by rejecting, so the code
    // itself has to be looked at. A negative and a positive value both count as failure.
    kit.slicePV220ProSync = async () => ({ code });
    await expect(processing.parseData(parse)).rejects.toMatchObject({ code: 'CALCULATE_GCODE_FAILED' });
    await expect(processing.createPrintingTask()).rejects.toMatchObject({
      message: 'device.pv220.image_handle_error',
    });
    expect(createTask).not.toHaveBeenCalled();
  });

  test.each(['write', 'writeJSON'] as const)(
    'because a full phone does not %s it, leaves nothing that a start could print',
    async (name) => {
      const { files, processing, createTask } = await openOnPrinter({
        mode: 'UV_PRINT',
        elements: [box('a')],
      });
      // A write that finds no room resolves with false and throws nothing. Code that only awaits
      // it would go on with a file that does not exist.
      vi.spyOn(files, name).mockResolvedValue(false as never);
      await expect(processing.parseData(parse)).rejects.toThrow();
      await expect(processing.createPrintingTask()).rejects.toMatchObject({ key: 'prepared' });
      expect(createTask).not.toHaveBeenCalled();
    },
  );

  test('whose parameters a full phone does not write, is not sent with those of an earlier print', async () => {
    const { ext, files, processing, createTask } = await openOnPrinter({
      mode: 'UV_PRINT',
      elements: [box('a')],
    });
    await processing.parseData(parse);
    // Replaced only after the preparation, so that the write on the way to the printer is the one
    // that fails.
    vi.spyOn(files, 'writeJSON').mockResolvedValue(false as never);
    await expect(processing.createPrintingTask()).rejects.toThrow();
    expect(createTask).not.toHaveBeenCalled();
    // The parameters of the preparation must be gone as well: if that file stayed, a later step
    // could take it for the present one.
    expect(await files.exists(`${ext.previewPath}/prn_param.json`)).toBe(false);
  });

  test('because the printer does not tell how far the head is from the plate, is not sent', async () => {
    const { ext, processing, createTask } = await openOnPrinter({ mode: 'UV_PRINT', elements: [box('a')] });
    await processing.parseData(parse);
    // The distance is asked for at the start of the print, after the preparation, and a busy
    // printer must not lead to a guessed value. The failed start keeps the prepared job, so the
    // next call works without a new parseData.
    const ask = vi.spyOn(ext.apis!, 'baseConfig').mockRejectedValue(new Error('busy'));
    await expect(processing.createPrintingTask()).rejects.toMatchObject({ key: 'settings' });
    expect(createTask).not.toHaveBeenCalled();
    ask.mockResolvedValue({ zValueOffset: 4.5 });
    await processing.createPrintingTask();
    expect(processing.prnParamJson?.public.zValueOffset).toBe(4.5);
    // A changed answer has to show up at the next start, which proves that the value of the first
    // start is not kept and reused.
    ask.mockResolvedValue({ zValueOffset: 5 });
    await processing.createPrintingTask();
    expect(processing.prnParamJson?.public.zValueOffset).toBe(5);
  });

  test('because another printer is calibrated all the time, is not sent', async () => {
    const { ext, processing, createTask } = await openOnPrinter({ mode: 'UV_PRINT', elements: [box('a')] });
    await processing.parseData(parse);
    const busy = new CalibrationFailure(OTHER_SCANNED_KEY, 'another printer is being scanned');
    // The rejection holds for each call and not just for one, so waiting and trying again has to
    // come to an end at some point and pass on the reason.
    vi.spyOn(ext.cisScanManager, 'runXyAxisAdjustHeight').mockRejectedValue(busy);
    await expect(processing.createPrintingTask()).rejects.toMatchObject({ message: OTHER_SCANNED_KEY });
    expect(createTask).not.toHaveBeenCalled();
  });

  test('because the lid was opened while the printer was still asked, is not sent', async () => {
    const { ext, processing, createTask } = await openOnPrinter({ mode: 'UV_PRINT', elements: [box('a')] });
    await processing.parseData(parse);
    // The height is still known when the start begins and vanishes while the printer answers. A
    // check made only before this question would let the print through, so the height has to be
    // looked at again afterwards.
    vi.spyOn(ext.apis!, 'baseConfig').mockImplementation((async () => {
      vi.spyOn(ext.deviceControl, 'getLiftHeightData').mockReturnValue(undefined);
      return { zValueOffset: 4.5 };
    }) as never);
    await expect(processing.createPrintingTask()).rejects.toMatchObject({ key: 'height' });
    expect(createTask).not.toHaveBeenCalled();
  });

  test('because something taller lies there since a power loss, does not go on', async () => {
    const { ext, processing, createTask } = await openOnPrinter({ mode: 'UV_PRINT', elements: [box('a')] });
    await processing.parseData(parse);
    await processing.createPrintingTask();
    const { z_coord = 0, ...known } = ext.deviceControl.getLiftHeightData()!;
    const measure = vi.spyOn(ext.deviceControl, 'getLiftHeightData');
    const goOn = (growth: number) => {
      // A smaller z_coord stands for a taller object: a growth of 20 lowers it by 20, a growth of
      // -3 raises it by 3. The rest of the reading stays as it was measured.
      measure.mockReturnValue({ ...known, z_coord: z_coord - growth });
      // Set again before each attempt, so that every one of them is treated as the continuation of
      // an interrupted print and not as a new one.
      processing.resumePrnParamReady = true;
      return processing.createPrintingTask();
    };
    // Differences in both directions are refused, though only the taller object could touch the
    // head. The count of one task is the start from before the interruption; half a mm more is
    // accepted and gives the second.
    for (const growth of [20, -3]) await expect(goOn(growth)).rejects.toMatchObject({ key: 'height' });
    expect(createTask).toHaveBeenCalledTimes(1);
    await goOn(0.5);
    expect(createTask).toHaveBeenCalledTimes(2);
    // A stored job that does not say how thick it is.
    processing.uvElements = [{} as never];
    await expect(goOn(20)).rejects.toMatchObject({ key: 'height' });
  });

  test.each([
    ['VECTOR_RELIEF_PRINT', ''],
    ['VECTOR_RELIEF_PRINT', '/uv/0_a/depth.png'],
    ['VECTOR_PRINT', '/uv/0_a/layers/1.png'],
  ])('because its files are gone, is not sent: %s%s', async (processingType, path) => {
    const { ext, files, processing, createTask } = await openOnPrinter({
      mode: 'UV_PRINT',
      elements: [box('a', { processingType })],
    });
    await processing.parseData(parse);
    // Makes sure that the path was there before it is removed. A wrong path in the table would
    // otherwise go unnoticed, as removing it would change nothing.
    expect(await files.exists(ext.previewPath + path)).toBe(true);
    await files.removeSync(ext.previewPath + path);
    await expect(processing.createPrintingTask()).rejects.toMatchObject({ key: 'prepared' });
    expect(createTask).not.toHaveBeenCalled();
  });

  test('because a full phone has copied only a part of its picture, is not sent', async () => {
    const { files, processing, createTask } = await openOnPrinter({
      mode: 'DTF_PRINT',
      elements: [box('a')],
    });
    await processing.parseData(parse);
    // The target exists and the copy reports success, yet it holds only the first 100 bytes.
    // Asking whether the file is there would not be enough to notice this.
    vi.spyOn(files, 'copy').mockImplementation(async (source, target) =>
      files.write(target, (await files.read2Blob(source)).slice(0, 100)),
    );
    await expect(processing.createPrintingTask()).rejects.toThrow('cut off');
    expect(createTask).not.toHaveBeenCalled();
  });

  test('leaves nothing to print when the user has cancelled it meanwhile', async () => {
    const { ext, kit, processing } = await openOnPrinter({ mode: 'UV_PRINT', elements: [box('a')] });
    const job = new ProcessManager(ext);
    const slice = kit.slicePV220ProSync!;
    // The cancel arrives while the slicer is at work, and the slicer still finishes properly. Its
    // good result must be thrown away and the estimate that follows must not begin. The empty
    // catch keeps a rejection of cancel itself from failing the test from outside.
    kit.slicePV220ProSync = (work) => {
      job.cancel().catch(() => undefined);
      return slice(work);
    };
    const estimate = vi.spyOn(kit, 'generateUVPrnSync');
    const prepared = job.generateGcodeFromVyx('/app/design.vyx', ext.canvasId);
    await expect(prepared).rejects.toMatchObject({ name: 'OrderWithdrawn' });
    expect(estimate).not.toHaveBeenCalled();
    await expect(processing.createPrintingTask()).rejects.toMatchObject({ key: 'prepared' });
  });

  test('is not drawn any further once the user has cancelled it', async () => {
    const elements = [box('a'), box('b', { y: 90 })];
    const { ext, processing } = await openOnPrinter({ mode: 'UV_PRINT', elements });
    const order = new AbortController();
    const { canvasHelper } = ext;
    // Bound before the spy takes its place; looked up later, the name would lead to the mock,
    // which would then call itself without end.
    const draw = canvasHelper.exportColorAndDepthImgs.bind(canvasHelper);
    const drawn = vi.spyOn(canvasHelper, 'exportColorAndDepthImgs').mockImplementation((request) => {
      // Aborting within the first drawing lets that one finish. Element b would be the second
      // call, so a single call shows that the signal is looked at between elements.
      order.abort(new Error('cancelled'));
      return draw(request);
    });
    const prepared = processing.parseData({ ...parse, signal: order.signal });
    await expect(prepared).rejects.toThrow('cancelled');
    expect(drawn).toHaveBeenCalledOnce();
  });

  test.each(['slicePV220ProSync', 'generateUVPrnSync'] as const)(
    'makes way for the next one after a cancel, though the phone has lost the answer of %s',
    async (name) => {
      const { ext, kit, processing } = await openOnPrinter({ mode: 'UV_PRINT', elements: [box('a')] });
      const show = vi.spyOn(ext, 'showMessage');
      const order = new AbortController();
      const ended = vi.fn();
      await new Promise<void>((resolve) => {
        // Only the first call loses its answer; the next print reaches the real function again.
        // The timers become fake here, once the preparation has got this far, and
        // shouldAdvanceTime lets them run on with real time so that other waiting code does not
        // stall.
        vi.spyOn(kit, name as 'slicePV220ProSync').mockImplementationOnce(() => {
          vi.useFakeTimers({ shouldAdvanceTime: true });
          resolve();
          // Stays open during the whole test, as an answer that never comes would, and is settled
          // only when the test is over.
          return new Promise((_, fail) => onTestFinished(() => fail()));
        });
        processing.parseData({ ...parse, signal: order.signal }).catch(ended);
      });
      onTestFinished(() => void vi.useRealTimers());
      // This one is requested while the first still holds its place, so it has to wait for it.
      const next = processing.parseData(parse);
      // A large design takes as long.
      await vi.advanceTimersByTimeAsync(3 * 3_600_000);
      expect(ended).not.toHaveBeenCalled();
      // Three hours without an answer are no reason to give up, but after the cancel the wait has
      // to end within ten minutes. The first job then fails with the reason of the cancel, the
      // next one runs through, and the user sees no message about it.
      order.abort(new Error('cancelled'));
      await vi.advanceTimersByTimeAsync(600_000);
      await vi.waitFor(() => expect(ended).toHaveBeenCalledWith(order.signal.reason));
      await next;
      expect(show).not.toHaveBeenCalled();
    },
  );
});

test('a design is printed with its own settings, though the phone did not know them at first', async () => {
  const settings = { frameHeight: 111 };
  const { ext, processing } = await openOnPrinter({ mode: 'UV_PRINT', elements: [box('a')], settings });
  ext.currentModeData = { mode: 'UV_PRINT', frameHeight: 222 };
  // The refresh of the mode data does nothing, so the wrong 222 stays in place. The 111 can only
  // come from the design itself. It is checked through objEffectiveHeight, which takes its value
  // from frameHeight.
  ext.updateCurrentModeData = async () => undefined;
  await new ProcessManager(ext).generateGcodeFromVyx('/app/design.vyx', ext.canvasId);
  expect(processing.prnParamJson?.printDataPara.objEffectiveHeight).toBe(111);
});

test('the pictures of a print give their memory back, which is scarce on phones', async () => {
  const { ext, processing } = await openOnPrinter({ mode: 'UV_PRINT', elements: [box('a')] });
  const drawn = vi.spyOn(ext.canvasHelper, 'exportColorAndDepthImgs');
  await processing.parseData(parse);
  // The spy has kept the promise with the very canvases that the print used. Setting the size of a
  // canvas to 0 frees its pixels at once, while waiting for garbage collection can exhaust a
  // phone.
  const { colorImg, depthImg } = await drawn.mock.results[0]!.value;
  expect([colorImg.width, depthImg.width]).toEqual([0, 0]);
});

describe('on the plate', () => {
  const thick = { inkMode: 'WC', 'inkLayer-1': 2 };

  // Prepares the elements on a flat plate and returns for each its id, its place and the path of
  // its picture, in the order in which they are printed, together with a function that decodes
  // such a picture.
  async function print(elements: FakeElement[], settings = {}) {
    const { ext, files, processing } = await openOnPrinter({ mode: 'UV_PRINT', elements, settings });
    await processing.parseData(parse);
    const printed = processing.uvElements.map(({ id, printPos, reliefPara }) => ({
      id,
      ...printPos,
      picture: `${ext.previewPath}/${reliefPara.imgName}`,
    }));
    const read = async (path: string) => createImageBitmap(await files.read2Blob(path));
    return { printed, read };
  }

  test('a mirrored design is turned over as a whole, and stays where it lies', async () => {
    // Together they span 20 to 90 mm, so a point x moves to 110 - x. Element a from 20 to 30 comes
    // to lie at 80 to 90, and b from 50 to 90 at 20 to 60.
    const elements = [box('a'), box('b', { x: 50, width: 40, zOrder: 1, customize: thick })];
    const { printed } = await print(elements, { imagePrinting: true });
    expect(printed).toMatchObject([
      { id: 'a', x: 80, width: 10 },
      { id: 'b', x: 20, width: 40 },
    ]);
  });

  test('what lies beside the plate does not move a mirrored design', async () => {
    // Element b lies wholly beyond the plate, so only a counts and is turned over in its own
    // place. If b counted, the span would reach from 20 to 440 and a would land at 430, off the
    // plate.
    const elements = [box('a'), box('b', { x: 400, width: 40, zOrder: 1, customize: thick })];
    const settings = { imagePrinting: true };
    const { printed } = await print(elements, settings);
    expect(printed).toMatchObject([{ id: 'a', x: 20, width: 10 }]);
    const { ext } = await openOnPrinter({ mode: 'UV_PRINT', elements, settings });
    // The preview has to come to the same place as the print, or the user would be shown something
    // else than what is made.
    const shown = await new Preview3dService(ext).prepare({ vyxPath: '/a.vyx', canvasId: ext.canvasId });
    expect(shown).toMatchObject({ data: { elements: { 0: { id: 'a', printPos: { x: 20, width: 10 } } } } });
  });

  test('the 3D preview of a mirrored design shows nothing that is not printed', async () => {
    const elements = [box('a', { x: -5, width: 60 }), box('beside', { x: -60, width: 40, zOrder: 1 })];
    const { ext } = await openOnPrinter({ mode: 'UV_PRINT', elements, settings: { imagePrinting: true } });
    const shown = await new Preview3dService(ext).prepare({ vyxPath: '/a.vyx', canvasId: ext.canvasId });
    // Element a reaches from -5 to 55 mm. Cut at the edge it covers 0 to 55, and mirroring within
    // that span leaves it there. It appears twice because its white and its colour are separate
    // layers; a third entry, from the element beside the plate, would fail the comparison.
    const layer = { id: 'a', printPos: { x: 0, width: expect.closeTo(55, 0) } };
    expect(shown).toMatchObject({ data: { elements: [layer, layer] } });
  });

  test('what is hidden or left out is not printed', async () => {
    const others = [box('b', { x: 50, visible: false }), box('c', { x: 90, processIgnore: true })];
    const { printed } = await print([box('a'), ...others]);
    expect(printed).toMatchObject([{ id: 'a', x: 20, width: 10 }]);
  });

  test.each(['below,part', 'part,below'])(
    'the parts of a component are printed above what it lies on, if the phone lists %s',
    async (listed) => {
      // By zOrder alone the part, with 0, would come before the element below, with 1. The order
      // in the phone's list must not decide either, which is why both lists have to give the same
      // result.
      const whole = { rootComponentId: 'whole', zOrder: 0, customize: thick };
      const part = box('part', { x: 50, processId: 'process', ...whole });
      const elements = { part, below: box('below', { zOrder: 1 }) };
      const { printed } = await print(listed.split(',').map((id) => elements[id as 'part']));
      expect(printed.map(({ id }) => id)).toEqual(['below', 'part']);
    },
  );

  test('what lies beyond it is cut off', async () => {
    const far = { x: 430, zOrder: 2, customize: thick };
    // Element a covers 325 to 335 mm across and -1 to 4 mm down, so 5 by 4 mm of it remain on a
    // plate that is 330 mm wide. Element b begins at 430 and drops out.
    const elements = [box('a', { x: 325, y: -1 }), box('b', far)];
    const { printed, read } = await print(elements);
    expect(printed).toMatchObject([{ id: 'a', x: 325 }]);
    const [{ x, y, width, height, picture }] = printed as [(typeof printed)[0]];
    expect([y, x + width, height].map(Math.round)).toEqual([0, 330, 4]);
    // Checked without rounding: the cut must not pass the edge even by a fraction of a mm, which
    // the rounded comparison before it would hide.
    expect([y >= 0, x + width <= 330]).toEqual([true, true]);
    const pixels = await read(picture);
    // The picture must be cut like the place. If only the place shrank, the whole picture would be
    // squeezed into the smaller area.
    expect(pixels.width / pixels.height).toBeCloseTo(width / height, 1);
    await expect(print([box('b', far)])).rejects.toMatchObject({ code: 'NO_PROCESSABLE_ELEMENT' });
  });
});

test('a garment may reach to the edge of the printable area', async () => {
  const settings = { frameWidth: 50, frameHeight: 40 };
  // Leaves exactly 15 mm on each side: 50 - 15 - 20 across and 40 - 15 - 10 down. The limit itself
  // is therefore allowed, and rounding must not push the element over it.
  const elements = [box('a', { x: 15, y: 15, width: 20, height: 10 })];
  const design = { mode: 'DTG_PRINT', settings, elements };
  const { processing } = await openOnPrinter(design, { sku: UvSku.DOUBLE_UV_DTG });
  await expect(processing.parseData(parse)).resolves.toBeUndefined();
});

test('the preview of one element does not change the prepared print', async () => {
  const elements = [box('a'), box('b', { y: 90, zOrder: 1 })];
  const { ext, files, processing } = await openOnPrinter({ mode: 'UV_PRINT', elements });
  const preview = new Preview3dService(ext);
  // Left running on purpose, so that the preview is requested while the print is still being
  // prepared.
  const estimate = processing.parseData(parse);
  const request = { vyxPath: '/app/look.vyx', canvasId: ext.canvasId, elementIds: ['b'] };
  const shown = await preview.prepare(request);
  await estimate;
  // The preview numbers its own selection, so b is 0_b here although it is the second element of
  // the print. Its colour lies just above its white, at 1.01, and thus still below an element with
  // zOrder 2.
  expect(shown).toMatchObject({
    ok: true,
    data: {
      baseDir: '/app/PV220/preview3d/0',
      elements: [
        { id: 'b', inkMode: 'W', zOrder: 1, files: { color: 'uv/0_b/source.png' } },
        { id: 'b', inkMode: 'C', zOrder: 1.01 },
      ],
    },
  });
  expect(await files.exists('/app/PV220/preview3d/0/uv/0_b/source.png')).toBe(true);
  await processing.createPrintingTask();
  // The job still holds both elements, though the preview drew only b, and the project path is
  // again that of the design and not that of the preview.
  expect(processing.prnParamJson).toMatchObject({ uv: { elements: [{ id: 'a' }, { id: 'b' }] } });
  expect(ext.vyxFilePath).toBe('/app/design.vyx');
});

test('a print does not wait for previews of its design, and a repeated preview shows the present design', async () => {
  const elements = [box('a'), box('b', { y: 90, zOrder: 1 }), box('c', { y: 160, zOrder: 2 })];
  const { ext, files, processing } = await openOnPrinter({ mode: 'UV_PRINT', elements });
  const preview = new Preview3dService(ext);
  const drawn: string[] = [];
  const draw = ext.canvasHelper.exportColorAndDepthImgs.bind(ext.canvasHelper);
  const begun = new Promise<void>((resolve) => {
    vi.spyOn(ext.canvasHelper, 'exportColorAndDepthImgs').mockImplementation(async (request) => {
      // Notes the project together with the element, since the ids alone would not tell for which
      // request a drawing was made.
      drawn.push(`${ext.vyxFilePath} ${request.id}`);
      resolve();
      return draw(request);
    });
  });
  const look = (name: string) => preview.prepare({ vyxPath: name, canvasId: ext.canvasId });
  const left = look('old');
  // Waits until the first preview is really drawing; only then is there something that the print
  // has to interrupt.
  await begun;
  const again = look('new');
  await processing.parseData(parse);
  // The old preview stops after the element it had begun, and the print goes before the newer
  // preview although it was requested later.
  expect(drawn).toEqual(['old a', ...['a', 'b', 'c'].map((id) => `/app/design.vyx ${id}`)]);
  const printed = files.readdirSync(`${ext.previewPath}/uv`);
  expect(await printed).toEqual(['0_a', '1_b', '2_c']);

  const shown = await again;
  expect(shown).toMatchObject({ ok: true, data: { baseDir: '/app/PV220/preview3d/0' } });
  // The replaced request is not left hanging: it receives the very same answer as the newer one,
  // which shows the present design.
  expect(await left).toBe(shown);
  expect(drawn.slice(4)).toEqual(['new a', 'new b', 'new c']);

  const late = look('late');
  // A print that comes in before a preview has begun makes it give up. Of the seven drawings one
  // belongs to the old preview, three to the print and three to the new preview, so the late one
  // has drawn nothing.
  await processing.runExclusive('print', async () => undefined);
  expect(await late).toMatchObject({ ok: false });
  expect(drawn).toHaveLength(7);
});

test('for a preview the phone draws a large design no larger than it is shown', async () => {
  const size = { width: 300, height: 190 };
  const { ext, kit } = await openOnPrinter({
    mode: 'UV_PRINT',
    elements: [box('a', size), box('b', { ...size, y: 215 })],
  });
  const draw = vi.spyOn(kit, 'renderVyxCanvases');
  await new Preview3dService(ext).prepare({ vyxPath: '/a.vyx', canvasId: ext.canvasId });
  // Both elements are drawn in one call, and the scale is in dots per mm. Together they span 300
  // mm by 385 mm, from 20 to 215 + 190 = 405, and this whole area has to stay below 2049 squared
  // dots.
  const { elementIds, scale } = draw.mock.lastCall![0];
  expect(elementIds).toEqual(['a', 'b']);
  expect(300 * 385 * scale ** 2).toBeLessThan(2049 ** 2);
});

test('of a picture that reaches far beyond the plate, the phone draws no more dots than it can print', async () => {
  const elements = [box('a', { width: 1000, height: 1000 })];
  const { kit, processing } = await openOnPrinter({ mode: 'UV_PRINT', elements });
  // Answering false ends the preparation right after the request has been recorded, so no huge
  // canvas is really made.
  const draw = vi.spyOn(kit, 'renderVyxCanvases').mockResolvedValue(false);
  await expect(processing.parseData(parse)).rejects.toThrow('renderVyxCanvases');
  expect(1000 * draw.mock.lastCall![0].scale).toBeLessThan(8193);
});

test('only flat prints have a preview', async () => {
  const { ext } = await openOnPrinter({ mode: 'ROTATE_ATTACHMENT', elements: [box('a')] });
  // The refusal is a normal answer with a code, not a rejection, so the caller can show it without
  // catching anything.
  const shown = await new Preview3dService(ext).prepare({ vyxPath: '/a.vyx', canvasId: ext.canvasId });
  expect(shown).toMatchObject({ ok: false, code: 'PV220_PREVIEW_MODE_UNSUPPORTED' });
});

test('a missing film picture is drawn again, and a picture that comes too late is not printed', async () => {
  const { ext, files, kit, processing } = await openOnPrinter({ mode: 'DTF_PRINT', elements: [box('a')] });
  const draw = kit.exportPrintImg!;
  const drawn = vi.fn(async (request: Parameters<typeof draw>[0]) => {
    const answer = await draw(request);
    // Only the first drawing loses its white layer, after the phone has already reported success.
    // The missing file has to be noticed by looking for it.
    if (drawn.mock.calls.length === 1) await files.removeSync(`${request.outputDir}/whiteLayer.png`);
    return answer;
  });
  kit.exportPrintImg = drawn;
  await processing.parseData(parse);
  expect(drawn).toHaveBeenCalledTimes(2);
  // Imitates a phone that still writes for the first, abandoned drawing. The print has to come
  // from the folder of the second one, so both requests need folders of their own.
  await files.write(`${drawn.mock.calls[0]![0].outputDir}/preLook.png`, 'late');
  await processing.createPrintingTask();
  const printed = await files.read2Blob(`${ext.previewPath}/dtf/0/source.png`);
  expect(await printed.text()).not.toBe('late');
});

test('a slicer that still works for an ended page does not disturb the next print', async () => {
  const { ext, files, kit, processing } = await openOnPrinter({ mode: 'UV_PRINT', elements: [box('a')] });
  const slice = vi.spyOn(kit, 'slicePV220ProSync');
  await processing.parseData(parse);
  // The folder in which the first slicing worked. The late file is written there after the second
  // print is ready, so it would show up in that print if both shared a folder.
  const [{ dst }] = slice.mock.calls[0]!;
  await processing.parseData(parse);
  await files.write(`${dst}uv/0_a/layers/late.png`, '');
  const slices = await files.readdirSync(`${ext.previewPath}/uv/0_a/layers`);
  // Without this check an empty folder would pass the next one, too.
  expect(slices).not.toEqual([]);
  expect(slices).not.toContain('late.png');
});

test('slices are printed though the phone has not confirmed that it has moved them', async () => {
  const { files, processing, createTask } = await openOnPrinter({ mode: 'UV_PRINT', elements: [box('a')] });
  const { rename } = files;
  // The move is carried out and only its confirmation fails. What counts has to be whether the
  // files have arrived, as trying again would find the source gone and refuse a good print.
  files.rename = async (...paths) => {
    await rename(...paths);
    throw new Error('timeout');
  };
  await processing.parseData(parse);
  await processing.createPrintingTask();
  expect(createTask).toHaveBeenCalledOnce();
});

test('film pictures without a description are refused, as their white ink would be missing', async () => {
  const { kit, processing } = await openOnPrinter({ mode: 'DTF_PRINT', elements: [box('a')] });
  const draw = kit.exportPrintImg!;
  // The pictures are really drawn and the code reports success; only the description is taken out
  // of the answer. The code alone must therefore not be enough to accept them.
  kit.exportPrintImg = (request) => draw(request).then(() => ({ code: 0 }));
  await expect(processing.parseData(parse)).rejects.toBeDefined();
});

test('fluorescent ink that was chosen in place of own layers is printed with its colours', async () => {
  const mask = document.createElement('canvas').toDataURL();
  const customLayered = { inkLayers: [{ inkType: 'W', mask }] };
  const fluorescent = { inkModeGroup: 'fluorescent', fluorInkMode: 'CVr' };
  // The element still carries its own white layer from an earlier choice. The fluorescent group
  // has to win over it: CVr becomes the layers C and VR, and no W from the old list may appear.
  const element = box('a', { customize: { inkMode: 'SPOT_COLOR_MODE', customLayered, ...fluorescent } });
  const info = { sku: UvSku.DOUBLE_UV };
  const { ext, files, processing } = await openOnPrinter({ mode: 'UV_PRINT', elements: [element] }, info);
  await processing.parseData(parse);
  const { layerDes } = processing.uvElements[0]!.reliefPara;
  const layers: { inkMode: string }[] = await files.read2JSON(`${ext.previewPath}/${layerDes}`);
  expect(layers.map(({ inkMode }) => inkMode)).toEqual(['C', 'VR']);
});

test('a large element with layers of its own fits into the memory that a phone has for canvases', async () => {
  const mask = document.createElement('canvas').toDataURL();
  const customLayered = { inkLayers: [{ inkType: 'W', mask }] };
  const element = box('a', { customize: { inkMode: 'SPOT_COLOR_MODE', customLayered } });
  const settings = { imagePrinting: true };
  const { processing } = await openOnPrinter({ mode: 'UV_PRINT', settings, elements: [element] });
  // Counting starts after the design has been opened, so that the peak belongs to the preparation.
  const memory = watchCanvases();
  await processing.parseData(parse);
  // At 600 dots an inch.
  expect(memory.most() / (236 * 118)).toBeLessThan(5);
});

test('a print that is cancelled while it is drawn leaves none of its pictures in memory', async () => {
  const { files, processing } = await openOnPrinter({ mode: 'UV_PRINT', elements: [box('a')] });
  const order = new AbortController();
  const { write } = files;
  // The picture is still written properly, so only the signal can end the print, at a moment when
  // its canvases are in use.
  files.write = (path, content) => {
    if (path.endsWith('/source.png')) order.abort();
    return write(path, content);
  };
  const memory = watchCanvases();
  const { signal } = order;
  await expect(processing.parseData({ ...parse, signal })).rejects.toMatchObject({ name: 'AbortError' });
  // Except for the phone's own picture.
  expect(memory.held() / (236 * 118)).toBeLessThan(2);
});

describe('pictures', () => {
  const draw = async (element: Partial<FakeElement>) => {
    const { ext } = await openOnPrinter({ mode: 'UV_PRINT', elements: [box('a', element)] });
    return ext.canvasHelper;
  };
  const firstPixel = (canvas: HTMLCanvasElement) => [...pixelsOf(canvas)!.data.slice(0, 4)];

  test('that are too large shrink, and say so in their scale', async () => {
    const helper = await draw({ width: 20, height: 10 });
    // At 10 dots per mm the picture would have 200 by 100 = 20000 dots, four times the limit.
    // Halving both sides gives 100 by 50 and a scale of 5. Place and width stay in mm and do not
    // shrink.
    const shot = await helper.getSpecifiedDisplaysShotById({ query: ['a'], scale: 10, maxArea: 5000 });
    expect(shot).toMatchObject({ oWidth: 100, oHeight: 50, scaleNum: 5, x: 20, width: 20 });
  });

  test('that a page has left which the phone has ended go with the next one', async () => {
    const { ext, files } = await openOnPrinter({ mode: 'UV_PRINT', elements: [box('a')] });
    await files.write('/app/PV220/render/1000_1/canvas.png', '');
    await ext.canvasHelper.getObjPlace('a');
    // Polled, since the answer about the place need not wait until the old folder is cleared away.
    await expect.poll(() => files.readdirSync('/app/PV220/render')).toEqual([]);
  });

  test('of heights follow the kind of print', async () => {
    const helper = await draw({ fill: '#ff0000' });
    const depthOf = async (type: string) =>
      firstPixel((await helper.exportColorAndDepthImgs({ id: 'a', type })).depthImg);
    // Flat prints get full height everywhere, whatever their colour. The other two kinds take the
    // brightness: pure red counts with a weight of 0.2126, and 255 times this gives 54.
    expect(await depthOf('flat')).toEqual([255, 255, 255, 255]);
    expect(await depthOf('texture')).toEqual([54, 54, 54, 255]);
    expect(await depthOf('emboss')).toEqual([54, 54, 54, 255]);
  });

  // One of them is the phone's own.
  test.each([
    [3, 'refused'],
    [4, [54, 54, 54, 255]],
  ])(
    'of heights are turned over by a phone with memory for %i pictures, or refused',
    async (count, heights) => {
      const helper = await draw({ fill: '#ff0000' });
      // The element is drawn with 80 by 40 dots here, so the limit is given in pictures of that
      // size.
      limitCanvases(count * 80 * 40);
      const turned = helper.exportColorAndDepthImgs({ id: 'a', type: 'texture', options: { flipEach: 'x' } });
      const made = await turned.then(
        ({ depthImg }) => firstPixel(depthImg),
        () => 'refused',
      );
      // Where memory runs out, the request has to fail. Heights from a canvas that could not be
      // made would be empty and would print as a wrong relief.
      expect(made).toEqual(heights);
    },
  );

  test('of a whole plate are changed in strips, and come out as in one piece', async () => {
    const { canvas, context } = newCanvas(3, 700);
    for (let row = 0; row < canvas.height; row++) {
      // Neighbouring rows differ, and the pair of red and alpha repeats only after 256 × 7 = 1792
      // rows, so a strip that is shifted, doubled or left out shows. Alpha runs from 0 to about 15
      // of 255 and thus lies on both sides of the threshold of 8.
      context.fillStyle = `rgb(${row % 256} 40 200 / ${row % 7}%)`;
      context.fillRect(0, row, 3, 1);
    }
    for (const change of [alphaToWhite({ alphaThreshold: 8, bgStyle: 'black' }), toGrey]) {
      const [whole, made] = [mapPixels(canvas, change), await mapPixelsInStrips(canvas, change)];
      expect(pixelsOf(made)!.data).toEqual(pixelsOf(whole)!.data);
    }
  });

  test('are masked and turned', () => {
    const canvas = Object.assign(document.createElement('canvas'), { width: 100, height: 50 });
    const context = canvas.getContext('2d')!;
    context.fillStyle = 'rgb(0 40 200)';
    context.fillRect(0, 0, 100, 50);
    // Each channel is judged by itself: 0 stays 0, while 40 and 200 both become 255.
    expect(firstPixel(applyRgbaTo255Filter(canvas))).toEqual([0, 255, 255, 255]);
    context.clearRect(0, 0, 100, 50);
    expect(firstPixel(binarizeAlphaToWhite(canvas))).toEqual([0, 0, 0, 0]);
    // The same cleared canvas gives transparent pixels without a background style; with one, here
    // red, they become opaque black.
    expect(firstPixel(binarizeAlphaToWhite(canvas, { bgStyle: 'red' }))).toEqual([0, 0, 0, 255]);
    // This matrix sends a point (x, y) to (-y, x), a quarter turn. The picture of 100 by 50 would
    // then lie between -50 and 0 across, so the new canvas has to be fitted to the turned outline,
    // or it would stay empty.
    const turned = drawImageWithAffine({ img: canvas, transform: [0, 1, -1, 0, 0, 0] }).canvas;
    expect([turned.width, turned.height]).toEqual([50, 100]);
  });
});
