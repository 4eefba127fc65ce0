import type { ProcessingAreaTable } from '../../../../device-config';

/** The areas that a laser reaches in its modes. `bed` is the side of its square bed in mm. */
export const lrArea = (bed: number): ProcessingAreaTable => {
  const square = { width: bed, height: bed, angle: 0 };
  const gridOption = { cellSize2: bed };
  return {
    base: square,
    data: [
      { key: 'LASER_PLANE', ...square, gridOption },
      {
        key: 'LASER_CYLINDER',
        ...square,
        height: 375,
        baseHeight: bed,
        startY: 0,
        scaleMode: 'width',
        gridOption,
      },
      {
        key: 'CONVEYOR_EXTENSION',
        ...square,
        width: 610,
        baseWidth: bed,
        startX: bed / 2,
        gridOption: { cellSize2: 610 },
      },
      { key: 'RELIEF_PROCESS', ...square, gridOption },
    ],
  };
};
