/*
 * Assembles the canvas object: an event emitter whose modules live in one shared context and whose
 * further members are joined on from the list of API parts. The constructor creates the surface
 * and the view, fills the context module by module, joins the parts, and then connects input,
 * plugins and listeners. Pointer input runs through the root state and then the hover. What has to
 * be undone later is collected as functions, which destroy runs.
 */
import { EventEmitter } from '@/common/events';
import { arrangeApi } from './commands/arrange-api';
import { attributesApi } from './commands/attributes-api';
import { batchApi } from './commands/batch-api';
import { layersApi } from './commands/layers-api';
import { outlineApi } from './commands/outline-api';
import { pathsApi } from './commands/paths-api';
import type { CanvasContext, CanvasServices } from './core/canvas-context';
import type { CanvasEvents } from './core/canvas-events';
import type { CanvasOptions } from './core/canvas-options';
import { Changes } from './core/changes';
import { CanvasConfigManager } from './core/config';
import { displaysApi } from './core/displays-api';
import { apiParts, type JoinedApi, joinApis } from './core/join-apis';
import { renderApi } from './core/render-api';
import { repaintEmptied } from './core/repaint-emptied';
import { runningApi } from './core/running-api';
import { Scene } from './core/scene';
import { browserServices } from './core/services';
import { stateApi } from './core/state-api';
import { Surface } from './core/surface';
import { History } from './history/history';
import { historyApi } from './history/history-api';
import { followGestures } from './input/follow-gestures';
import { Hover } from './input/hover';
import { inputApi } from './input/input-api';
import { Pointers } from './input/pointers';
import { dataApi } from './io/data/data-api';
import { dynamicApi } from './io/dynamic/dynamic-api';
import { outlineDataApi } from './io/outline/outline-data-api';
import { printApi } from './io/print/print-api';
import { projectApi } from './io/project/project-api';
import { shotsApi } from './io/shots/shots-api';
import { displayPathsApi } from './io/svg/display-paths-api';
import { svgApi } from './io/svg/svg-api';
import { bitmapMaskApi } from './modes/bitmap-mask/bitmap-mask-api';
import { gradientApi } from './modes/gradient/gradient-api';
import { Modes } from './modes/modes';
import { modesApi } from './modes/modes-api';
import { imageProcessApi } from './modes/picture/image-process-api';
import { imageTracingApi } from './modes/picture/image-tracing-api';
import { vectorApi } from './modes/vector/vector-api';
import { centralAxisApi } from './plugins/central-axis/central-axis-api';
import { GridPlugin } from './plugins/grid/grid-plugin';
import { setupMessages } from './plugins/messages';
import { Plugins } from './plugins/plugins';
import { pluginsApi } from './plugins/plugins-api';
import { textCurveApi } from './plugins/text-curve/text-curve-api';
import { TextCurvePlugin } from './plugins/text-curve/text-curve-plugin';
import { Selection } from './selection/selection';
import { selectionApi } from './selection/selection-api';
import { GuideLinesPlugin } from './selection/snapping/guide-lines-plugin';
import { RootState } from './tools/root-state';
import { backgroundApi } from './view/background-api';
import { Pinch } from './view/pinch';
import { viewApi } from './view/view-api';
import { reportView } from './view/view-events';
import { CanvasViewport } from './view/viewport';
import { followWheel } from './view/wheel';
import { ToolMode } from './vocab/tools';

/** The parts of the canvas object, one or more from each folder. */
const PARTS = apiParts([
  runningApi,
  renderApi,
  stateApi,
  viewApi,
  backgroundApi,
  inputApi,
  centralAxisApi,
  displaysApi,
  selectionApi,
  historyApi,
  modesApi,
  gradientApi,
  vectorApi,
  imageProcessApi,
  imageTracingApi,
  bitmapMaskApi,
  pluginsApi,
  textCurveApi,
  attributesApi,
  arrangeApi,
  layersApi,
  outlineApi,
  batchApi,
  pathsApi,
  shotsApi,
  outlineDataApi,
  dataApi,
  projectApi,
  dynamicApi,
  printApi,
  svgApi,
  displayPathsApi,
]);

class Canvas extends EventEmitter<CanvasEvents> {
  readonly id: string;
  readonly version = '2.14.2';
  name = '';
  readonly pointers: Pointers;
  readonly input: RootState;
  /**
   * Run from first to last, so the order of adding counts: the surface goes last, after the
   * listeners and plugins that were set up on top of it.
   */
  private readonly cleanUps: (() => void)[] = [];

  constructor(options: CanvasOptions, services: CanvasServices = browserServices) {
    super();
    this.id = services.newId();
    const surface = new Surface(options, this.id);
    const view = new CanvasViewport(options.viewportConfig, surface);
    // The modules find each other through the context only when they are used, so just the order of their creation matters.
    const context = {
      id: this.id,
      options,
      events: this,
      services,
      surface,
      view,
    } as unknown as Writable<CanvasContext>;
    // From here on the context is filled step by step. The cast above hides the fields still
    // missing, so a module whose constructor reads one created further down gets undefined,
    // without a compiler error.
    context.config = new CanvasConfigManager(options);
    context.plugins = new Plugins(context);
    context.scene = new Scene(context);
    context.history = new History(context);
    context.changes = new Changes(context);
    context.modes = new Modes(context);
    context.selection = new Selection(context);
    const hover = new Hover(context);
    context.hover = hover;
    // Index 0 puts the view behind the stage's other children.
    surface.stage.addChildAt(view, 0);
    // Adds the parts' members to this object, once all the modules above are in the context.
    joinApis(this, PARTS, context);

    reportView(context, view);
    setupMessages(context);
    this.input = new RootState(context);
    // The root state handles the input before the hover follows it, so the hover works with the
    // state that the input has led to.
    this.pointers = new Pointers(context, new Pinch(view), (input) => {
      this.input.handlePointer(input);
      hover.follow(input);
    });
    const { worldWidth: width, worldHeight: height, grid, wheelOnView } = options.viewportConfig;
    // The grid's own options are spread last and win: with a world width of 500 and a grid width
    // of 300, the plugin gets 300. Without grid options, the world's size remains.
    context.plugins.register(new GridPlugin({ width, height, ...grid }));
    context.plugins.register(new GuideLinesPlugin(context));
    if (options.textCurveConfig)
      context.plugins.register(new TextCurvePlugin(context, options.textCurveConfig));
    // The mode is set before the root state is entered, so input starts out in the select mode.
    context.modes.updateEditMode(ToolMode.SELECT);
    this.input.enter();
    if (surface.canvas) this.cleanUps.push(followWheel(surface.canvas, view, wheelOnView));
    // The first two calls run now and return their clean-ups; the other three functions wait for
    // destroy. A missing shareContext counts as false.
    this.cleanUps.push(
      followGestures(context),
      repaintEmptied(context),
      () => this.pointers.destroy(),
      () => (context.plugins as Plugins).destroy(!!options.shareContext),
      () => surface.destroy(),
    );
  }

  destroy(): void {
    // Taking all entries out first leaves the list empty, so a second call of destroy runs no
    // clean-up twice.
    for (const cleanUp of this.cleanUps.splice(0)) cleanUp();
    // Comes after the clean-ups, so events emitted during them still reach their listeners.
    this.removeAllListeners();
  }
}

type Writable<T> = { -readonly [K in keyof T]: T[K] };

/** The canvas object for its host and the extensions. */
export type KCanvas = Canvas & JoinedApi<typeof PARTS>;
/**
 * The same class at run time, under a type that also has the joined members. The compiler can't
 * see what joinApis adds, hence the cast through unknown.
 */
export const KCanvas = Canvas as unknown as new (
  options: CanvasOptions,
  services?: CanvasServices,
) => KCanvas;
