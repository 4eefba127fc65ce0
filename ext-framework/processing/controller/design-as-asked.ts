import type { CanvasDeviceData } from '@/gcode/job/types';
import type { ProjectDataSource } from '../../contract/project-data';
import type { ProcessingExt } from './processing-ext';

interface AskedDesign {
  canvasData: Record<string, unknown>[];
  deviceData: ProjectDataSource['currentDeviceData'] & Pick<CanvasDeviceData, 'centralAxisPosition'>;
}

/**
 * Draws the design for a job, which takes long for photos. The elements are processed by the settings from before that, even
 * if the user has changed them meanwhile.
 */
export async function drawAsAsked(
  ext: Pick<ProcessingExt, 'centralAxis' | 'dataSource'>,
  draw: () => Promise<AskedDesign['canvasData']>,
): Promise<AskedDesign> {
  const { centralAxis } = ext;
  const dataSource = ext.dataSource!;
  const { canvasId } = dataSource;
  // Copied at once, as the displays are only read when they are first needed.
  const asked = { ...dataSource.currentDeviceData };
  const canvasData = await draw();
  // What was measured or drawn meanwhile has its values only now. The user may have opened another canvas by then, and its
  // displays may have the same ids.
  const now = dataSource.canvasId === canvasId ? dataSource.currentDeviceData : asked;
  const deviceData = {
    mode: asked.mode,
    data: { ...asked.data, ...now.data },
    displays: new Map([...now.displays, ...asked.displays]),
    centralAxisPosition: centralAxis?.centralAxisPosition,
  };
  return { canvasData, deviceData };
}
