/*
 * Does the page's canvas work in a worker: it makes sample files, reads pictures to pixels and
 * draws outlines. A drawing takes several calls, startDrawing, then addOutline for each outline,
 * then finishDrawing, which share one canvas context; so only one drawing can be under way at a
 * time. The other operations leave that context alone.
 */
import { largeDrawing, samplePlate } from '@/main/hotfix/workers/dxf/dxf-samples';
import { PortReplyWorkerRpc } from '@/main/hotfix/workers/port-reply-rpc';
import { handingOver } from '@/main/hotfix/workers/worker-scope';

// The page's own work on large files. It runs in a worker, as it would block the page.

export interface Outline {
  dPath: string;
  color: string;
  isFilled: boolean;
}

export type Sample = 'Drawing' | 'Drawing, 20 MB' | 'Photo' | 'Photo, 12 MP' | 'Broken drawing';

/**
 * Pixels left free around the drawing, so that strokes on its border aren't cut in half.
 */
const MARGIN = 2;
let context: OffscreenCanvasRenderingContext2D;

const operations = {
  async makeSample(sample: Sample): Promise<File> {
    if (sample.startsWith('Photo')) {
      // A quarter of the scale gives 1000 × 750 pixels, the full scale 4000 × 3000, which are the
      // 12 megapixels.
      const photo = await paintPhoto(sample === 'Photo' ? 0.25 : 1).convertToBlob({ type: 'image/png' });
      return new File([photo], 'sample.png', { type: 'image/png' });
    }
    const text = sample === 'Drawing, 20 MB' ? largeDrawing(20_000_000) : samplePlate();
    // Cutting the text in the middle leaves a file that starts well and breaks off.
    const end = sample === 'Broken drawing' ? text.length / 2 : text.length;
    return new File([text.slice(0, end)], 'sample.dxf');
  },

  async readPhoto(file: File) {
    const picture = await createImageBitmap(file);
    const { width, height } = picture;
    // A context of its own, which hides the shared one, so reading a photo doesn't disturb a
    // drawing.
    const context = new OffscreenCanvas(width, height).getContext('2d')!;
    context.drawImage(picture, 0, 0);
    const { data } = context.getImageData(0, 0, width, height);
    return handingOver({ width, height, data }, [data.buffer]);
  },

  startDrawing({ width, height }: { width: number; height: number }, pixels: number) {
    // The longer side gets the wanted pixels: 300 × 150 at 600 pixels has a scale of 2 and a
    // canvas of 604 × 304 with the margins.
    const scale = pixels / Math.max(width, height);
    // A flat drawing, such as one of height 0, still gets one pixel besides the margins.
    const [across, down] = [width, height].map((side) => Math.max(1, Math.round(side * scale)) + 2 * MARGIN);
    context = new OffscreenCanvas(across!, down!).getContext('2d')!;
    context.setTransform(scale, 0, 0, scale, MARGIN, MARGIN);
    context.lineWidth = 1.5 / scale;
  },

  /** Answers how many contours the outline has. */
  addOutline({ dPath, color, isFilled }: Outline): number {
    const path = new Path2D(dPath);
    context.fillStyle = color;
    context.strokeStyle = color;
    // Even-odd leaves holes open whichever way their contours run.
    if (isFilled) context.fill(path, 'evenodd');
    else context.stroke(path);
    let count = 0;
    // Each contour begins with a capital M, so "M0 0 H30 V30 H0 Z M8 8 H22 Z" counts 2. Searching
    // on from at + 1 keeps the loop from finding the same one again.
    for (let at = dPath.indexOf('M'); at >= 0; at = dPath.indexOf('M', at + 1)) count++;
    return count;
  },

  finishDrawing() {
    // Takes the pixels out of the canvas without a copy and leaves it blank.
    const picture = context.canvas.transferToImageBitmap();
    return handingOver({ picture }, [picture]);
  },
};
/**
 * The page needs only this type for its typed calls, so it can import it without running the
 * worker's code.
 */
export type StudioOperations = typeof operations;

/** Hills in the evening, 4000 × 3000 pixels at full scale. */
function paintPhoto(scale: number): OffscreenCanvas {
  const canvas = new OffscreenCanvas(4000 * scale, 3000 * scale);
  const context = canvas.getContext('2d')!;
  // From here on coordinates are those of the full 4000 × 3000 picture, whatever the real size.
  context.scale(scale, scale);
  const fill = (color: string, draw: () => void) => {
    context.fillStyle = color;
    context.beginPath();
    draw();
    context.fill();
  };
  const sky = context.createLinearGradient(0, 0, 0, 2000);
  sky.addColorStop(0, '#2b3a67');
  sky.addColorStop(1, '#f4a261');
  context.fillStyle = sky;
  context.fillRect(0, 0, 4000, 3000);
  fill('#ffe9a8', () => context.arc(2700, 1100, 320, 0, 2 * Math.PI));
  // Painted from the highest ridge to the lowest, so that nearer hills cover farther ones. The two
  // waves move a ridge by at most 160 + 90, which keeps the first between 1450 and 1950. Adding
  // the level inside the sine shifts the wave, so the ridges don't run parallel.
  for (const [level, color] of [
    [1700, '#8d5a7a'],
    [2100, '#4f3b63'],
    [2500, '#1f4d3a'],
  ] as const) {
    fill(color, () => {
      context.moveTo(0, 3000);
      for (let x = 0; x <= 4000; x += 20) {
        context.lineTo(x, level + 160 * Math.sin(x / 310 + level) + 90 * Math.sin(x / 130));
      }
      context.lineTo(4000, 3000);
    });
  }
  // Painted after the hills, which would cover it otherwise; the smaller rectangle then goes on
  // top of it.
  fill('#b23a2e', () => context.rect(800, 2150, 420, 380));
  fill('#f7f3e3', () => context.rect(900, 2260, 110, 120));
  return canvas;
}

// Comes last, as the operations have to exist before the worker can answer calls with them.
new PortReplyWorkerRpc(operations);
