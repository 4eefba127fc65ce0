/*
 * Runs framing against a fake laser whose machine calls are mocks, and counts or inspects the
 * calls that get through. The table at the top drives the live frame that follows the canvas
 * selection; the tests after it start a frame while another frame, a job or a newly read design
 * gets in its way. The order of start and status updates matters, as it sets up whose frame is
 * running.
 */
import { afterEach, expect, test, vi } from 'vitest';
import { createFakeLaser, useFakePage } from '../fake-laser';

useFakePage();
afterEach(() => void vi.restoreAllMocks());

test.each([
  ['of this phone', 1],
  ['of another phone', 0],
  ['of hidden shapes', 0],
  ['of a component that is left out', 0],
  ['that the user is just ending', 0],
  ['over which the phone has slept', 0],
])('a frame %s follows the selection %i times', async (whose, times) => {
  const replaceWalkBorder = vi.fn();
  const canvasSelectedData = { num: 1, data: [{ id: 'a' }] };
  const ext = createFakeLaser(undefined, { appContext: { canvasSelectedData }, apis: { replaceWalkBorder } });
  const shape = { id: 'part', processId: 'process', x: 10, y: 10, width: 20, height: 20 };
  const isLeftOut = whose === 'of a component that is left out';
  const displays = new Map([['process', { processIgnore: isLeftOut }]]);
  ext.dataSource = { currentDeviceData: { displays } } as never;
  const canvas = {
    // Hands out the shape unless hidden ones are excluded, so that row only passes if the
    // selection code asks for it.
    getCanvasData: async ({ excludeHidden = false }) =>
      excludeHidden && whose === 'of hidden shapes' ? [] : [shape],
  };
  vi.spyOn(ext, 'canvas', 'get').mockReturnValue(canvas as never);
  // The clock jumps ahead by a minute while the program is being built, between the order of the
  // change and its sending.
  vi.spyOn(ext.gcodeBuilder, 'reGeneralWalkBorderGcode').mockImplementation(async () => {
    const wakesAt = Date.now() + 60_000;
    if (whose === 'over which the phone has slept') vi.spyOn(Date, 'now').mockReturnValue(wakesAt);
    return 'G0X10Y10' as never;
  });
  ext.updateDeviceInfo({ currentStatus: 'IDLE' });
  if (whose !== 'of another phone') await ext.frame.start('G0X50Y50');
  ext.updateDeviceInfo({ currentStatus: 'FRAME_WORKING' });
  // Not awaited, so that the update below runs while the end is still under way.
  if (whose === 'that the user is just ending') ext.frame.end().catch(() => undefined);
  await ext.processor.walkBorderInRealTime().catch(() => undefined);
  expect(replaceWalkBorder).toHaveBeenCalledTimes(times);
});

test('a frame that is still being sent gives way to the next one', async () => {
  let answer = () => {};
  const uploadWalkBorder = vi.fn(async () => {});
  const slowly = (resolve: () => void) => {
    answer = resolve;
  };
  // Only the first upload hangs until it is answered; later ones resolve at once.
  uploadWalkBorder.mockImplementationOnce(() => new Promise(slowly));
  const ext = createFakeLaser(undefined, { apis: { uploadWalkBorder } });
  const begin = vi.spyOn(ext.delivery, 'beginFrame');
  const first = expect(ext.frame.start('G0X50Y50')).rejects.toThrow('replaced');
  await vi.waitFor(() => expect(uploadWalkBorder).toHaveBeenCalled());
  const second = ext.frame.start('G0X10Y10');
  // Both frames must have begun before the first upload is answered, or the first could finish
  // before anything takes its place.
  await vi.waitFor(() => expect(begin).toHaveBeenCalledTimes(2));
  answer();
  await Promise.all([first, second]);
  expect(uploadWalkBorder).toHaveBeenCalledTimes(2);
});

test('a frame that is tapped while a job is being sent does not take the place of that job', async () => {
  const uploadWalkBorderConfig = vi.fn();
  // The job turns up between the two requests of the new protocol, so the second one must not
  // follow.
  const uploadWalkBorder = async () => ext.updateDeviceInfo({ currentStatus: 'BEFORE_START' });
  const ext = createFakeLaser(undefined, { apis: { uploadWalkBorder, uploadWalkBorderConfig } });
  ext.useNewProtocol = true;
  await expect(ext.frame.start('G0X50Y50')).rejects.toMatchObject({ code: 'COMMON_BUSY' });
  expect(uploadWalkBorderConfig).not.toHaveBeenCalled();
});

test('a piece in the attachment is framed once, though the next design is read while the checks run', async () => {
  const uploadWalkBorder = vi.fn();
  const ext = createFakeLaser(undefined, { apis: { uploadWalkBorder } });
  const read = (processMode: string) => {
    ext.dataParser = { processMode, elementsTotal: 1 } as never;
  };
  Object.assign(ext, { isIgnoreBoundary: true });
  read('LASER_CYLINDER');
  const framed = ext.frame.start('G0X50Y50');
  // Changes the design while the start is pending. Read too late, the mode would give loopPrint
  // '1' instead of '0'.
  read('LASER_PLANE');
  await framed;
  expect(uploadWalkBorder.mock.lastCall).toMatchObject([{ params: { loopPrint: '0' } }]);
});

test.each([
  ['LASER_PLANE', 1],
  ['LASER_CYLINDER', 0],
])(
  'behind a job whose attachment has broken down, a design in %s is framed %i times',
  async (mode, times) => {
    const uploadWalkBorder = vi.fn();
    const ext = createFakeLaser(undefined, { apis: { uploadWalkBorder } });
    vi.spyOn(ext, 'onReceiveError').mockReturnValue();
    Object.assign(ext, { isIgnoreBoundary: true, errorStatus: { uAxisAbnormality: true } });
    ext.programs.prepared = { folder: 'job/', design: { processMode: 'LASER_CYLINDER', elementsData: [] } };
    // The mode of the design now read decides, not that of the prepared job: on the bed the
    // attachment's error is ignored, on the cylinder it stops the frame.
    ext.dataParser = { processMode: mode, elementsTotal: 1 } as never;
    await ext.frame.start('G0X50Y50').catch(() => undefined);
    expect(uploadWalkBorder).toHaveBeenCalledTimes(times);
  },
);
