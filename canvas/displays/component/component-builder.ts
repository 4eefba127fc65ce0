import type { ComponentPatch, TemplateItem } from '../../components/component-record';
import { substituteProps } from '../../components/placeholders';
import { settleTypes } from '../../components/template-values';
import type { Size } from '../../geometry/types';
import { signsOf } from '../../text/font-data';
import { DisplayType } from '../../vocab/display-types';
import { DisplayEvent, DrawEvent } from '../../vocab/events';
import { BitmapDisplay } from '../bitmap/bitmap-display';
import { type BitmapPatch, statedSize } from '../bitmap/bitmap-record';
import type { Picture } from '../bitmap/image-conversion';
import type { Display } from '../display';
import { createDisplayFn } from '../factory';
import type { TextDisplay } from '../text/text-display';
import type { KComponent } from './component-display';
import type { ComponentPart } from './component-leaves';
import { trace } from './component-log';

const FONT_SIZE_NOISE = 1e-5;

/** A text, a component inside of this one, or a picture. */
type Late = Display & Partial<Pick<TextDisplay, 'waitForFont'> & Pick<KComponent, 'complete'>>;

interface LoadedPicture {
  picture: Picture;
  /** The original's size. `picture` may have fewer pixels. */
  size: Size;
}

/** Makes the displays of a component from their records. */
export class ComponentBuilder {
  /** Reused in every run, as new ones would have to be loaded again. */
  private pictures: (BitmapDisplay & ComponentPart)[] = [];
  /** Loaded pictures by their address. Components inside of this one share them, as they are rebuilt in every run. */
  sources = new Map<string, LoadedPicture>();
  hasSteps = false;
  /** Whether the records are the saved result of an earlier run, not the template. */
  private isSaved = false;
  /** The pictures that the present run uses. */
  private readonly used = new Set<Display>();
  /** Displays that lack a font or a picture, each with a message about it. */
  private readonly waiting = new Map<Display, string>();

  constructor(
    private readonly component: KComponent,
    private readonly onLate: () => void,
  ) {}

  build(records: readonly TemplateItem[], createNewID: boolean): Display[] {
    trace('[createDisplayFromJSON] jsons', records);
    return records.flatMap((record) => this.buildOne(record, createNewID) ?? []);
  }

  private buildOne(item: TemplateItem, createNewID: boolean): ComponentPart | undefined {
    const { component } = this;
    if (item.metaId) {
      const shared = component.originData.meta?.[item.metaId];
      return shared && this.buildOne({ ...shared, selectTempId: item.selectTempId }, createNewID);
    }
    const display =
      item.type === DisplayType.COMPONENT
        ? this.buildComponent(item, createNewID)
        : this.createDisplayFixPosition(item, createNewID);
    if (!display) return undefined;
    display.tempId = item.id;
    if (item.selectTempId) display.selectTempId = item.selectTempId;
    return display;
  }

  private buildComponent(item: ComponentPatch, createNewID: boolean): ComponentPart | undefined {
    const { component } = this;
    const props = substituteProps(item.props ?? {}, component.props);
    const record = { propsFolders: [], ...item, props };
    const display = this.createDisplayFixPosition(record, createNewID) as KComponent | undefined;
    if (!display) return undefined;
    display.rootNode = false;
    display.sharePictures(this.sources);
    display.updateChildrenID = createNewID;
    if (component.getDisplayRenderData) display.getCanvasAction(component);
    display.updateRelativeEleTransform(component.getRelativeContainer!);
    this.watch([display]);
    return display;
  }

  /** `x` and `y` of a template's record are the place of the display's origin, not the corner of its box. */
  createDisplayFixPosition(item: TemplateItem, createNewID = false): ComponentPart | undefined {
    const { id, metaId: _meta, selectTempId: _name, ...own } = settleTypes({ ...item });
    const record: TemplateItem = { ...own, x: own.offsetX, y: own.offsetY };
    if (!createNewID) record.id = id;
    if (item.type === DisplayType.TEXT) return this.createText(record);
    return item.type === DisplayType.BITMAP
      ? this.createPicture(record as BitmapPatch, id)
      : createDisplayFn(String(item.type), record);
  }

  private createPicture(record: BitmapPatch, id: string | undefined): Display | undefined {
    const kept = id && this.pictures.find((picture) => [picture.tempId, picture.id].includes(id));
    if (kept && !kept.destroyed && !this.used.has(kept)) {
      kept.removeFromParent();
      kept.updateTransform({ x: 0, y: 0, scaleX: 1, scaleY: 1, rotation: 0, skewX: 0, skewY: 0 });
      kept.id = '';
      kept.parseJSON(record);
      return this.usePicture(kept, record);
    }
    const picture =
      this.copyPicture(record) ?? (createDisplayFn(DisplayType.BITMAP, record) as BitmapDisplay | undefined);
    if (!picture) return undefined;
    this.pictures.push(picture);
    picture.on(DisplayEvent.TEXTURE_UPDATED, () => {
      if (!this.hasSteps) return;
      const { width, height } = picture.getLocalBounds();
      this.sources.set(picture.originBase64, { picture: picture.storedPicture!, size: { width, height } });
      this.onLate();
    });
    return this.usePicture(picture, record);
  }

  private usePicture(picture: BitmapDisplay, { scale, width, height }: BitmapPatch): Display {
    this.used.add(picture);
    const own = picture.getLocalBounds();
    // A picture that is still loading gets its scale later.
    if (!scale && width && height && own.width) picture.scale.set(width / own.width, height / own.height);
    // Steps may need the picture's outline.
    if (this.hasSteps && !picture.getTextureImageSource())
      this.waiting.set(picture, 'A picture is not there');
    return picture;
  }

  /**
   * Copies a loaded picture. Each run replaces some pictures, and if they had to load again, their arrival would start the
   * next run, and so on without end.
   */
  private copyPicture(record: BitmapPatch): BitmapDisplay | undefined {
    const { base64 = '' } = record;
    const loaded = this.sources.get(base64);
    if (!loaded) return undefined;
    const { width: originWidth, height: originHeight } = loaded.size;
    const sized = statedSize(record) ? record : { ...record, originWidth, originHeight };
    return new BitmapDisplay(loaded.picture as HTMLImageElement, sized, base64);
  }

  private createText(record: TemplateItem): ComponentPart | undefined {
    const { text, fontData, style } = record as Partial<TextDisplay>;
    const own = { ...record };
    const signs = signsOf((style?.isUppercase ? text?.toUpperCase() : text) ?? '', fontData);
    // The font data of the template belongs to another text. In a saved result, the font itself lacks these signs.
    if (fontData && !this.isSaved && ![...signs].every((sign) => fontData.glyphData?.[sign])) {
      delete own.fontData;
    }
    const display = createDisplayFn(DisplayType.TEXT, own) as TextDisplay | undefined;
    const fontSize = style?.fontSize;
    if (display && fontSize && Math.abs(display.style.fontSize - fontSize) > FONT_SIZE_NOISE) {
      display.updateTextScaleByFontSize(fontSize);
    }
    if (display) this.watch([display]);
    return display;
  }

  /**
   * Waits for the fonts that displays lack. When a font arrives, the text's size changes, and with it all that was computed
   * from it.
   */
  watch(displays: readonly Display[]): void {
    for (const display of displays) {
      const part = display as unknown as Partial<TextDisplay & KComponent>;
      const { isFontMissing, style, text, missing = [] } = part;
      // An empty text needs no font.
      const reason =
        isFontMissing && text?.trim() ? `The font ${style?.fontFamily} is not there` : missing[0];
      if (!reason || this.waiting.has(display)) continue;
      this.waiting.set(display, reason);
      // Changes that come with a record were made by the component itself.
      display.on(DrawEvent.CONTENT_UPDATED, (record?: unknown) => {
        if (!record) this.onLate();
      });
    }
  }

  get missing(): string[] {
    return [...new Set(this.waiting.values())];
  }

  askForMissing(): Promise<unknown> {
    const ask = (display: Late) =>
      display.waitForFont?.() ?? display.complete?.() ?? display.asyncRenderComputeTask();
    return Promise.all([...this.waiting.keys()].map(ask));
  }

  /** Called before the next run. Displays that still wait may lie in no container, so nobody else would destroy them. */
  startRun({ hasSteps = false, isSaved = false } = {}): void {
    this.hasSteps = hasSteps;
    this.isSaved = isSaved;
    this.used.clear();
    const kept = new Set<Display>(this.pictures);
    for (const display of this.waiting.keys()) {
      if (!display.destroyed && !kept.has(display)) display.destroy({ children: true });
    }
    this.waiting.clear();
  }

  /** Destroys displays that the last run has made, but that the component doesn't show. */
  dropUnused(made: Iterable<Display>, shown: ReadonlySet<Display>): void {
    for (const display of made) {
      if (shown.has(display) || this.used.has(display) || this.waiting.has(display)) continue;
      if (!display.destroyed) display.destroy({ children: true });
    }
    this.pictures = this.pictures.filter((picture) => !picture.destroyed);
  }

  destroy(): void {
    this.startRun();
    for (const picture of this.pictures) if (!picture.destroyed) picture.destroy();
  }
}
