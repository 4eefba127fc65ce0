/** Gives a picture's memory back. The garbage collector may come too late for a phone. */
export function releaseCanvas(canvas: HTMLCanvasElement): void {
  canvas.width = 0;
}
