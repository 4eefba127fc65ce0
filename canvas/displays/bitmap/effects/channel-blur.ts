/** One value for each pixel, row by row. */
export type Channel = Float32Array;

/**
 * Blurs in place, first the rows, then the columns, so each value also depends on neighbours that are already blurred.
 * Values are rounded, not truncated: otherwise white near something dark would become a light grey that lasers burn.
 */
export function gaussianBlurChannel(
  channel: Channel,
  width: number,
  height: number,
  radius: number,
  sigma?: number,
): void {
  const reach = Math.floor(radius) || 3;
  const spread = sigma ?? reach / 3;
  const weights = Float64Array.from({ length: 2 * reach + 1 }, (_, index) =>
    Math.exp(-((index - reach) ** 2) / (2 * spread * spread)),
  );
  for (let y = 0; y < height; y++) blurRow(channel, y * width, width, weights);
  blurColumns(channel, width, height, weights);
}

function blurRow(channel: Channel, start: number, length: number, weights: Float64Array): void {
  const reach = (weights.length - 1) / 2;
  for (let at = 0; at < length; at++) {
    const from = Math.max(0, at - reach);
    const to = Math.min(length - 1, at + reach);
    let sum = 0;
    let total = 0;
    for (let other = from; other <= to; other++) {
      const weight = weights[other - at + reach]!;
      sum += channel[start + other]! * weight;
      total += weight;
    }
    channel[start + at] = Math.round(sum / total);
  }
}

/** Goes row by row for all columns at once, as the memory of a column is scattered. */
function blurColumns(channel: Channel, width: number, height: number, weights: Float64Array): void {
  const reach = (weights.length - 1) / 2;
  const sums = new Float64Array(width);
  for (let y = 0; y < height; y++) {
    const to = Math.min(height - 1, y + reach);
    let total = 0;
    sums.fill(0);
    for (let other = Math.max(0, y - reach); other <= to; other++) {
      const weight = weights[other - y + reach]!;
      const row = other * width;
      for (let x = 0; x < width; x++) sums[x] = sums[x]! + channel[row + x]! * weight;
      total += weight;
    }
    for (let x = 0; x < width; x++) channel[y * width + x] = Math.round(sums[x]! / total);
  }
}

/**
 * Replaces each value by the mean of the square around it, in place, column by column. Beyond the edges, the first row and
 * the first column are used.
 */
export function boxBlurChannel(channel: Channel, width: number, height: number, radius: number): void {
  const count = (2 * radius + 1) ** 2;
  for (let x = 0; x < width; x++) {
    for (let y = 0; y < height; y++) {
      let sum = 0;
      for (let column = x - radius; column <= x + radius; column++) {
        const inColumn = column >= 0 && column < width ? column : 0;
        for (let row = y - radius; row <= y + radius; row++) {
          sum += channel[(row >= 0 && row < height ? row : 0) * width + inColumn]!;
        }
      }
      channel[y * width + x] = sum / count;
    }
  }
}

/**
 * Where a value differs from its surroundings by more than the threshold, increases the difference by the amount in percent.
 */
export function unsharpMaskChannel(
  channel: Channel,
  width: number,
  height: number,
  radius: number,
  threshold: number,
  amount: number,
): void {
  const soft = channel.slice();
  gaussianBlurChannel(soft, width, height, radius, Math.sqrt(radius));
  for (let at = 0; at < channel.length; at++) {
    const difference = channel[at]! - soft[at]!;
    if (Math.abs(difference) > threshold) channel[at] = channel[at]! + (amount * difference) / 100;
  }
}
