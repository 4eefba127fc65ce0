import type { CanvasContext } from '../core/canvas-context';
import { topOrder } from '../core/display-order';
import { followProject } from '../core/follow-project';
import { type DisplayQuery, resolveDisplays } from '../core/resolve-displays';
import type { Display } from '../displays/display';
import { createDisplayFn } from '../displays/factory';
import { collectDisplayPathStrings } from '../displays/outline-texts';
import { boolService } from '../geometry/bool-service';
import { getOutlinePath, type OutlineOptions, type Outlines } from '../geometry/path-outline';
import { DisplayType } from '../vocab/display-types';
import { getOutlineVectorData } from './outline-vectors';

interface GenerateOptions extends OutlineOptions {
  /** The displays to outline, unless path texts are given. */
  query?: DisplayQuery;
  /** Keeps the result, as users try several distances one after the other. */
  toSaveResult?: boolean;
}

type GeneratedOutlines = Outlines & { hasBitmap?: boolean; hasVector?: boolean };

/** A path that shows nothing. */
const EMPTY_PATH = 'M0,0';

/** Outlines around displays. They are previewed in the temp layer, then confirmed or cleared. */
export function outlineApi(context: CanvasContext) {
  const { changes, config, plugins, scene, selection, view } = context;
  const results = new Map<string, Promise<Outlines>>();
  let shown: Display[] | undefined;
  /** The preview that is still being computed. */
  let awaited: { isConfirmed?: boolean } | undefined;

  const displaysToPathString = (displays: readonly Display[]) => collectDisplayPathStrings(displays, view);
  const compute = (options: OutlineOptions) => getOutlinePath({ ...options, boolService: boolService() });

  function computeOnce(options: OutlineOptions): Promise<Outlines> {
    const { pathOrigin: _origin, ...own } = options;
    const key = JSON.stringify(own);
    const known = results.get(key);
    if (known) return known;
    const result = compute(options);
    results.set(key, result);
    void result.then(({ outlinePath }) => {
      // Some outlines have failed. The next attempt may succeed, so this result isn't kept.
      if (outlinePath.length !== (options.dir?.length ?? 1)) results.delete(key);
    });
    return result;
  }

  function removeShown(): void {
    for (const display of shown ?? []) if (!display.destroyed) display.destroy({ children: true });
    shown = undefined;
  }

  function drawOutline(paths?: string | readonly string[]): void {
    removeShown();
    if (!paths || paths === EMPTY_PATH) return;
    const own = { ...config.displayConfig, graphicX: 0, graphicY: 0, isFill: false };
    shown = [paths].flat().flatMap((dPath) => {
      if (!dPath || dPath === EMPTY_PATH) return [];
      return createDisplayFn(DisplayType.PATH, { ...own, dPath }) ?? [];
    });
    for (const display of shown) {
      // Not selectable during the preview.
      display.interactive = false;
      view.tempLayer.addChild(display);
    }
  }

  async function findOutlines(options: GenerateOptions): Promise<GeneratedOutlines> {
    let found: Omit<GeneratedOutlines, 'outlinePath'> = {};
    let { pathOrigin } = options;
    if (!options.dataSource) {
      const displays = resolveDisplays(context, options.query ?? 'selected');
      await Promise.all(displays.map((display) => display.asyncRenderComputeTask()));
      const { pathStrings, fillRules, hasBitmap, hasVector, ...sources } = displaysToPathString(
        displays.filter(({ destroyed }) => !destroyed),
      );
      // Written into the host's options, which it passes again with the next distance.
      Object.assign(options, { dataSource: pathStrings, fillRules });
      ({ pathOrigin } = sources);
      found = { hasBitmap, hasVector };
    }
    const { query: _query, toSaveResult, ...outline } = options;
    const result = await (toSaveResult ? computeOnce : compute)({ ...outline, pathOrigin });
    return { ...result, ...found };
  }

  async function generateOutline(options: GenerateOptions = {}): Promise<GeneratedOutlines> {
    const own: typeof awaited = {};
    awaited = own;
    const isOpen = followProject(context);
    try {
      const found = await findOutlines(options);
      if (isOpen() && own.isConfirmed) {
        // The next preview may already be shown, and has to stay.
        const next = shown;
        shown = undefined;
        drawOutline(found.outlinePath);
        takeShown();
        shown = next;
      } else if (isOpen() && own === awaited) drawOutline(found.outlinePath);
      return found;
    } finally {
      if (own === awaited) awaited = undefined;
    }
  }

  function confirmOutline(): void {
    if (awaited) {
      // The preview still shows the distance before. The outline is added once it is computed.
      awaited.isConfirmed = true;
      awaited = undefined;
      removeShown();
    } else takeShown();
  }

  function takeShown(): void {
    const outlines = shown ?? [];
    shown = undefined;
    results.clear();
    if (outlines.length === 0) return;
    const ids = outlines.map(({ id }) => id);
    // Undo selects the displays again that several outlines were made around.
    const before = outlines.length > 1 && {
      prevSelectedIDs: selection.ids,
      prevSelectedGroupTags: [...selection.groupTags],
    };
    const change = {
      type: 'generate_outline',
      displays: outlines,
      needEmit: false,
      record: { selectedIDs: ids, ...before },
    } as const;
    changes.run(change, (actionTag) => {
      let top = topOrder(scene.query());
      for (const outline of outlines) outline.zOrder = ++top;
      scene.add(outlines, { ignoreUpdateZOrder: true, autoSelected: false });
      selection.select(outlines);
      plugins.notify({ eventName: 'GENERATE_OUTLINE', data: { addEles: [{ id: ids }], actionTag } });
    });
  }

  return {
    /** The outlines of the present preview. */
    get tempOutline(): readonly Display[] | undefined {
      return shown;
    },
    generateOutline,
    generateOutlinePath: generateOutline,
    getOutlinePath: compute,
    displaysToPathString,
    getOutlineVectorData: (displays: readonly Display[], offset: number) =>
      getOutlineVectorData(displays, offset, view),
    drawOutline,
    confirmOutline,
    clearOutline({ destroy = true, retainSaveMap = false } = {}): void {
      if (!destroy) confirmOutline();
      awaited = undefined;
      removeShown();
      if (!retainSaveMap) results.clear();
    },
  };
}
