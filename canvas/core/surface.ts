import {
  autoDetectRenderer,
  Container,
  GlProgram,
  type Renderer,
  Sprite,
  Ticker,
  UPDATE_PRIORITY,
  type WebGLRenderer,
} from 'pixi.js';
// Imported here, before the first container is made. The renderer would import it too late.
import 'pixi.js/events';
import { EventEmitter } from '@/common/events';
import { createTaggedLogger } from '@/common/log';
import { withTimeout } from '@/common/timing';
import { isContextLost, takeContext } from '../displays/graphics-context';
import type { Size } from '../geometry/types';
import { canvasBackgroundColor } from '../vocab/defaults';
import type { CanvasSurface } from './canvas-context';
import type { CanvasOptions } from './canvas-options';

// Phones take "mediump" at its word: of a large photo they would then miss pixels, also in what jobs are made of.
GlProgram.defaultOptions.preferredFragmentPrecision = 'highp';

const MAX_FPS = 30;
const RESTORE_DELAY = 3000;
/** How long somebody who wants to paint waits for a lost graphics context. */
const RESTORE_LIMIT = 30_000;
const SAME_RATIO = 0.01;

const log = createTaggedLogger('[canvas]');

/** For canvases that share a graphics context: which of them draws now. */
const drawing = new WeakMap<HTMLCanvasElement, Surface>();

/** The graphics contexts of all canvases that are open or were. */
const contexts = new WeakMap<HTMLCanvasElement, WebGL2RenderingContext>();

const whenRestored = (canvas: HTMLCanvasElement) =>
  new Promise((resolve) => {
    canvas.addEventListener('webglcontextrestored', resolve, { once: true });
  });

const preventDefault = (event: Event) => event.preventDefault();

/**
 * Has textures uploaded again with the next frame. Those without a source were painted on the graphics card itself, and
 * can't be restored.
 */
function unloadTextures(container: Container): void {
  for (const child of container.children) {
    if (child instanceof Sprite && child.texture.source.resource) child.texture.source.unload();
    unloadTextures(child);
  }
}

const pixelRatio = () => globalThis.devicePixelRatio || 1;

/**
 * The renderer with its clock. It starts a moment after the canvas was made, and never where there is no page: scene and
 * history don't need it.
 */
export class Surface extends EventEmitter<{ resize: [size: Size] }> implements CanvasSurface {
  readonly stage: Container;
  readonly canvas: HTMLCanvasElement | undefined;
  readonly ready: Promise<void>;
  renderer: Renderer | undefined;
  started = false;
  /** -1 until the renderer is there. */
  maxTextureSize = -1;
  private readonly ticker = new Ticker();
  private readonly isShared: boolean;
  private readonly size: Size;
  private loseContext: { restoreContext(): void } | null = null;
  private restoreTimer: ReturnType<typeof setTimeout> | undefined;
  private observer: ResizeObserver | undefined;
  /** Follows the last change of the page that came while another canvas drew. */
  private missed: (() => void) | undefined;
  private isDestroyed = false;
  /** The page's own ratio, which may differ from the resolution that the host wants. */
  private ratio = pixelRatio();

  constructor(
    private readonly options: CanvasOptions,
    readonly id: string,
  ) {
    super();
    const { appConfig = {}, shareContext = false } = options;
    this.isShared = shareContext;
    this.stage = new Container({ label: `(${id.slice(0, 8)})`, sortableChildren: true });
    this.canvas = appConfig.view ?? globalThis.document?.createElement('canvas');
    const { clientWidth, clientHeight } = appConfig.resizeTo ??
      this.canvas ?? { clientWidth: 0, clientHeight: 0 };
    this.size = {
      width: appConfig.width ?? (clientWidth || 800),
      height: appConfig.height ?? (clientHeight || 600),
    };
    this.ticker.maxFPS = MAX_FPS;
    this.ticker.add(() => this.render());
    this.ready = this.canvas ? this.startRenderer(this.canvas, appConfig) : Promise.resolve();
  }

  get width(): number {
    return this.size.width;
  }

  get height(): number {
    return this.size.height;
  }

  get isRendering(): boolean {
    return this.started && (!this.isShared || drawing.get(this.canvas!) === this);
  }

  private async startRenderer(
    canvas: HTMLCanvasElement,
    config: CanvasOptions['appConfig'] & object,
  ): Promise<void> {
    const { resolution = pixelRatio(), antialias = true, backgroundColor = canvasBackgroundColor } = config;
    // With a lost context the renderer would never stop asking what it can do, and the page would hang.
    while (contexts.get(canvas)?.isContextLost()) await whenRestored(canvas);
    const renderer = await autoDetectRenderer({
      canvas,
      ...this.size,
      resolution,
      antialias,
      backgroundColor,
      autoDensity: true,
      preference: 'webgl',
    });
    const { gl } = renderer as WebGLRenderer;
    contexts.set(canvas, gl);
    if (this.isDestroyed) {
      this.destroyRenderer(renderer);
      return;
    }
    this.renderer = renderer;
    this.nameCursors(renderer, this.options.cursorConfig);
    this.maxTextureSize = gl?.getParameter(gl.MAX_TEXTURE_SIZE) ?? -1;
    log.log('[ canvas context Info ] >', { max_texture_size: this.maxTextureSize });
    // Only an extension object from before the loss can restore the context.
    this.loseContext = gl?.getExtension('WEBGL_lose_context') ?? null;
    canvas.addEventListener('webglcontextlost', this.onContextLost);
    // A long press would open the browser's menu and take the finger away.
    canvas.addEventListener('contextmenu', preventDefault);
    Object.assign(canvas.style, { width: '100%', height: '100%' });
    this.followSize(config.resizeTo ?? canvas);
    if (this.started) this.start();
  }

  async whenPaintable(): Promise<void> {
    await this.ready;
    const { canvas, renderer } = this;
    if (!canvas || !renderer || !isContextLost(renderer)) return;
    await withTimeout(whenRestored(canvas), RESTORE_LIMIT, new Error('The graphics context was lost'));
  }

  /** The element whose size the surface follows from now on. */
  followSize(element: HTMLElement): void {
    this.observer?.disconnect();
    const follow = () => this.follow({ width: element.clientWidth, height: element.clientHeight });
    this.observer = new ResizeObserver(() => {
      this.missed = follow;
      if (!this.isShared || this.isRendering) this.catchUp();
    });
    this.observer.observe(element);
  }

  /** A hidden element has no size: then the surface stays as it is. */
  private follow(size: Size): void {
    if (size.width <= 0 || size.height <= 0) return;
    this.followPixelRatio();
    if (size.width !== this.size.width || size.height !== this.size.height) this.resize(size);
  }

  private catchUp(): void {
    const { missed } = this;
    this.missed = undefined;
    missed?.();
  }

  followPixelRatio(): void {
    const ratio = pixelRatio();
    if (!this.renderer || Math.abs(ratio - this.ratio) <= SAME_RATIO) return;
    this.ratio = ratio;
    this.renderer.resize(this.size.width, this.size.height, ratio);
    this.render();
  }

  resize({ width, height }: Size): void {
    Object.assign(this.size, { width, height });
    this.renderer?.resize(width, height);
    this.emit('resize', this.size);
    this.render();
  }

  start(): void {
    this.started = true;
    const { canvas, renderer } = this;
    if (!canvas || !renderer) return;
    if (this.isShared) {
      drawing.set(canvas, this);
      // Follows only a missed change, as the host may have made the canvas smaller than its page.
      this.catchUp();
    }
    this.ticker.start();
    // Drawn at once, as nothing is found under a pointer before the first frame.
    this.render();
  }

  stop(): void {
    if (this.started) unloadTextures(this.stage);
    this.started = false;
    this.ticker.stop();
  }

  /** After each frame, with the milliseconds since the one before. */
  onFrame(listener: (ms: number) => void): void {
    this.ticker.add(({ elapsedMS }) => listener(elapsedMS), undefined, UPDATE_PRIORITY.UTILITY);
  }

  render(): void {
    const { renderer } = this;
    if (!this.isRendering || !renderer || isContextLost(renderer)) return;
    if (this.isShared) takeContext(renderer);
    renderer.render(this.stage);
  }

  /** The host's own cursors, by the names that tools and plugins use. */
  private nameCursors(renderer: Renderer, cursors: CanvasOptions['cursorConfig'] = []): void {
    for (const { name, url, style } of cursors) renderer.events.cursorStyles[name] = `url(${url}) ${style}`;
  }

  setCursor(cursor: string): void {
    this.stage.cursor = cursor;
    this.renderer?.events.setCursor(cursor);
  }

  private readonly onContextLost = () => {
    log.warn('warn---webglcontextlost, 3s 后尝试恢复');
    this.restoreTimer = setTimeout(() => {
      // The browser may have restored the context itself.
      if (this.renderer && isContextLost(this.renderer)) this.loseContext?.restoreContext();
    }, RESTORE_DELAY);
  };

  destroy(): void {
    if (this.isDestroyed) return;
    this.isDestroyed = true;
    this.stop();
    this.ticker.destroy();
    this.observer?.disconnect();
    // Destroying loses the context on purpose: nothing may bring it back.
    this.canvas?.removeEventListener('webglcontextlost', this.onContextLost);
    this.canvas?.removeEventListener('contextmenu', preventDefault);
    clearTimeout(this.restoreTimer);
    this.stage.destroy({ children: true });
    if (this.renderer) this.destroyRenderer(this.renderer);
    this.renderer = undefined;
    this.removeAllListeners();
  }

  private destroyRenderer(renderer: Renderer): void {
    if (this.isShared) {
      const { extensions } = (renderer as WebGLRenderer).context;
      extensions.loseContext = undefined as never;
    }
    renderer.destroy({ removeView: !this.isShared });
  }
}
