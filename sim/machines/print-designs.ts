/** What the phone's design file holds, as far as prints are made of it. */
export interface PrintDesign {
  canvasId: string;
  canvas: object[];
  device: object;
}

const star = {
  ...{ id: 'star', type: 'PATH', isFill: true, x: 50, y: 40, width: 100, height: 94 },
  path: 'M100 40L112 76L150 76L119 98L131 134L100 112L69 134L81 98L50 76L88 76Z',
};

function designOf(canvasId: string, displays: object[], processing: object): PrintDesign {
  return {
    canvasId,
    canvas: [{ id: canvasId, displays }],
    device: { data: { value: [[canvasId, processing]] } },
  };
}

/** For a garment: a star with a line below it. */
export function garmentDesign(settings: object): PrintDesign {
  const mode = 'LASER_PLANE';
  const line = {
    ...{ id: 'line', type: 'PATH', path: 'M50 150L150 150', x: 50, y: 150, width: 100, height: 0 },
    stroke: { visible: true, color: 0xd02040 },
  };
  return designOf('shirt', [star, line], { mode, data: { [mode]: settings } });
}

/** For a plate: a flat element, and one that is raised. */
export function plateDesign(mode: string, settings: object): PrintDesign {
  const elements = {
    star: { processingType: 'VECTOR_PRINT', customize: { inkMode: 'WC', 'inkLayer-1': 2 } },
    badge: { processingType: 'VECTOR_RELIEF_PRINT', customize: { inkMode: 'WC', printThickness: 0.2 } },
  };
  const badge = {
    ...{ id: 'badge', type: 'PATH', path: 'M50 150L90 150L90 170L50 170Z', isFill: true },
    ...{ x: 50, y: 150, width: 40, height: 20, zOrder: 2 },
    fill: { visible: true, color: 0xd02040 },
  };
  const value = Object.entries(elements).map(([name, { processingType, customize }]) => [
    name,
    { processingType, data: { [processingType]: { parameter: { customize } } } },
  ]);
  const processing = { mode, data: { [mode]: settings }, displays: { value } };
  return designOf('plate', [{ ...star, zOrder: 1 }, badge], processing);
}
