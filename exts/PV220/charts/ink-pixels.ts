const decode = (base64: string) => Uint8Array.from(atob(base64), (char) => char.charCodeAt(0));
const PNG = 'iVBORw0KGgoAAAANSUhEUgAAAAEAAAABCAIAAACQd1PeAAAADElEQVR4A';

const pixels = {
  K: decode(`${PNG}WMQEREBAAB8AD2AA5uIAAAAAElFTkSuQmCC`),
  C: decode(`${PNG}WNgWHAHAAIgAX0dgkpZAAAAAElFTkSuQmCC`),
  M: decode(`${PNG}WO4w9AEAAMaAV9FqObYAAAAAElFTkSuQmCC`),
  Y: decode(`${PNG}WP4dYcBAASqAdeG9rHOAAAAAElFTkSuQmCC`),
  W: decode(`${PNG}WN4/foDAAWLAscXozcbAAAAAElFTkSuQmCC`),
  V: decode(`${PNG}WM4e/0hAAT6AoY/8jb2AAAAAElFTkSuQmCC`),
};

/** One pixel of each ink, as a picture file. Only a second UV head has fluorescent ink, and soft and hard white. */
export const inkPixels = { ...pixels, VY: pixels.Y, VR: pixels.M, SW: pixels.W, HW: pixels.W };
export type Ink = keyof typeof inkPixels;
