import type { Container } from 'pixi.js';
import { createTaggedLogger } from '@/common/log';
import { type FetchText, prepareSvg } from './outside-uses';
import { placeFillingPictures } from './pattern-pictures';
import { preloadSvgFonts } from './svg-fonts';
import { createSvgHost } from './svg-host';
import { SVGScene, type SvgSceneOptions } from './svg-scene';

const log = createTaggedLogger('[svg]');

export interface SvgLoaderOptions extends SvgSceneOptions {
  /** The root element of the parsed document, which loses it: large drawings aren't copied. */
  source: Element;
  /** Reads what `use` elements name elsewhere; https addresses only. */
  fetchDocument?: FetchText;
}

export interface LoadedSvg {
  /** The drawing with its corner at the origin; null when it couldn't be read. */
  result: Container | null;
  /** The font families that its texts ask for. */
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
