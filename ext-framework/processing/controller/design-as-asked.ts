import type { CanvasDeviceData } from '@/gcode/job/types';
import type { ProjectDataSource } from '../../contract/project-data';
import type { ProcessingExt } from './processing-ext';

interface AskedDesign {
  canvasData: Record<string, unknown>[];
  deviceData: ProjectDataSource['currentDeviceData'] & Pick<CanvasDeviceData, 'centralAxisPosition'>;
}

/** Draws the design for a job. Photos take their time: its parts are processed as it was set when that began. */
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
  // What was measured meanwhile holds, but not that of another design, which the user may have opened.
  const measured = dataSource.canvasId === canvasId ? now.data : {};
  const deviceData = {
    mode,
    data: { ...data, ...measured },
    // What the user was still drawing has settings only now.
    displays: new Map([...now.displays, ...displays]),
    centralAxisPosition: centralAxis?.centralAxisPosition,
  };
  return { canvasData, deviceData };
}
