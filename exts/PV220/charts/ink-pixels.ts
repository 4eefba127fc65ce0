const decode = (base64: string) => Uint8Array.from(atob(base64), (char) => char.charCodeAt(0));
const PNG = 'iVBORw0KGgoAAAANSUhEUgAAAAEAAAABCAIAAACQd1PeAAAADElEQVR4A';

/** One pixel of each ink, as a picture file. */
export const inkPixels = {
  K: decode(`${PNG}WMQEREBAAB8AD2AA5uIAAAAAElFTkSuQmCC`),
  C: decode(`${PNG}WNgWHAHAAIgAX0dgkpZAAAAAElFTkSuQmCC`),
  M: decode(`${PNG}WO4w9AEAAMaAV9FqObYAAAAAElFTkSuQmCC`),
  Y: decode(`${PNG}WP4dYcBAASqAdeG9rHOAAAAAElFTkSuQmCC`),
  W: decode(`${PNG}WN4/foDAAWLAscXozcbAAAAAElFTkSuQmCC`),
  V: decode(`${PNG}WM4e/0hAAT6AoY/8jb2AAAAAElFTkSuQmCC`),
};
export type Ink = keyof typeof inkPixels;
