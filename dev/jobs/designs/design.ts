import { measureSvgPathBBox } from '@/canvas/geometry/path-data';
import type { DesignItem } from '@/gcode/job/fake-platform';
import type { Box, ModeSettings, ParameterRecord } from '@/gcode/job/types';

/** A design as the canvas hands it over for processing, in mm. */
export interface SampleDesign {
  title: string;
  mode: string;
  settings: ModeSettings;
  items: DesignItem[];
}

const BLUE = { repeat: 1, processingLightSource: 'blue' };

/** The lines of the path are burnt. */
export function outline(
  id: string,
  path: string,
  processingType: 'VECTOR_CUTTING' | 'VECTOR_ENGRAVING',
  params: ParameterRecord,
): DesignItem {
  return {
    element: { id, path, ...measureSvgPathBBox(path) },
    processingType,
    params: { ...BLUE, ...params },
  };
}

/** The area of the path is burnt; where it overlaps itself, there is a hole. */
export function filled(id: string, path: string, params: ParameterRecord): DesignItem {
  return {
    element: { id, path, isFill: true, fillRule: 'evenodd', ...measureSvgPathBBox(path) },
    processingType: 'FILL_VECTOR_ENGRAVING',
    params: { ...BLUE, density: 80, ...params },
  };
}

/** How light the picture is at a point, from 0 to 1. The point's coordinates run from 0 to 1, too. */
type Lightness = (x: number, y: number) => number;

export function picture(
  id: string,
  box: Box,
  { pixelsPerMm, lightness }: { pixelsPerMm: number; lightness: Lightness },
): DesignItem['element'] {
  const oWidth = box.width * pixelsPerMm;
  const oHeight = box.height * pixelsPerMm;
  const imgData = new Uint8ClampedArray(oWidth * oHeight * 4).fill(255);
  for (let y = 0; y < oHeight; y++) {
    for (let x = 0; x < oWidth; x++) {
      const at = (y * oWidth + x) * 4;
      imgData.fill(lightness((x + 0.5) / oWidth, (y + 0.5) / oHeight) * 255, at, at + 3);
    }
  }
  return { id, type: 'BITMAP', ...box, imgData, oWidth, oHeight };
}
