/*
 * Gathers the frame times of a surface and shows their rate and the longest one in an overlay,
 * which is removed with the stage.
 */
import type { CanvasSurface } from '../core/canvas-context';

const SHOWN_EVERY = 500;
/**
 * Keeps a second call from adding another panel, without keeping the surface in memory.
 */
const measured = new WeakSet<CanvasSurface>();

/** Shows on the page how many frames are drawn per second, and how long the slowest one took. */
export function addStatsPanel(surface: CanvasSurface): void {
  if (measured.has(surface)) return;
  measured.add(surface);
  const panel = document.createElement('output');
  Object.assign(panel.style, {
    position: 'absolute',
    top: '0',
    zIndex: '1000',
    padding: '2px 6px',
    font: '12px monospace',
    color: '#0f0',
    background: '#000c',
    pointerEvents: 'none',
  });
  document.body.append(panel);
  let times: number[] = [];
  let passed = 0;
  surface.onFrame((ms) => {
    times.push(ms);
    passed += ms;
    if (passed < SHOWN_EVERY) return;
    // 30 frames in 500 ms give 1000 * 30 / 500 = 60 fps.
    panel.value = `${Math.round((1000 * times.length) / passed)} fps, longest ${Math.round(Math.max(...times))} ms`;
    times = [];
    passed = 0;
  });
  surface.stage.once('destroyed', () => panel.remove());
}
