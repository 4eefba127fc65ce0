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
  const { mode, data, displays } = dataSource.currentDeviceData;
  const canvasData = await draw();
  const now = dataSource.currentDeviceData;
  // Values that were measured meanwhile count, but not those of another design that the user may have opened.
  const measured = dataSource.canvasId === canvasId ? now.data : {};
  const deviceData = {
    mode,
    data: { ...data, ...measured },
    // Elements that the user was still drawing have settings only now.
    displays: new Map([...now.displays, ...displays]),
    centralAxisPosition: centralAxis?.centralAxisPosition,
  };
  return { canvasData, deviceData };
}
