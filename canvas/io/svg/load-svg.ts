import type { Container } from 'pixi.js';
import { createTaggedLogger } from '@/common/log';
import { type FetchText, prepareSvg } from './outside-uses';
import { placeFillingPictures } from './pattern-pictures';
import { preloadSvgFonts } from './svg-fonts';
import { createSvgHost } from './svg-host';
import { SVGScene, type SvgSceneOptions } from './svg-scene';

const log = createTaggedLogger('[svg]');

export interface SvgLoaderOptions extends SvgSceneOptions {
  /** The root element of the parsed document. It is taken out of there, as copying a large drawing would take long. */
  source: Element;
  /** Fetches documents to which `use` elements refer. Only called for https addresses. */
  fetchDocument?: FetchText;
}

export interface LoadedSvg {
  /** The drawing, with its corner at the origin. Null if it couldn't be read. */
  result: Container | null;
  /** The font families that the drawing's texts ask for. */
  lossFonts?: Set<string>;
}

export async function loadSvg({ source, fetchDocument, ...options }: SvgLoaderOptions): Promise<LoadedSvg> {
  let host: HTMLElement | undefined;
  try {
    const svg = document.adoptNode(await prepareSvg(source, fetchDocument));
    host = createSvgHost(svg);
    document.body.append(host);
    placeFillingPictures(svg);
    const { lossFonts } = await preloadSvgFonts(svg);
    const scene = new SVGScene(svg, options);
    await scene.build();
    scene.fitToParent();
    return { result: scene.root, lossFonts };
  } catch (error) {
    log.error('A drawing could not be read:', error);
    return { result: null };
  } finally {
    host?.remove();
  }
}
