/**
 * The same screen of dots as that of the shader, for pictures that are painted without it: ink is black where the picture is
 * dark, in dots as fine as its pixels.
 */
export function applyDotScreen({ data, width, height }: Pick<ImageData, 'data' | 'width' | 'height'>): void {
  const wave = (length: number) => Float64Array.from({ length }, (_, at) => Math.sin(at + 0.5));
  const [columns, rows] = [wave(width), wave(height)];
  for (let y = 0, at = 0; y < height; y++) {
    const row = 4 * rows[y]!;
    for (let x = 0; x < width; x++, at += 4) {
      const brightness = (data[at]! + data[at + 1]! + data[at + 2]!) / 765;
      // The array clamps.
      const ink = 255 * (brightness * 10 - 5 + columns[x]! * row);
      data[at] = ink;
      data[at + 1] = ink;
      data[at + 2] = ink;
    }
  }
}
