import type { ComponentPatch, TemplateItem } from '../../components/component-record';
import { substituteProps } from '../../components/placeholders';
import { settleTypes } from '../../components/template-values';
import { signsOf } from '../../text/font-data';
import { DisplayType } from '../../vocab/display-types';
import { DisplayEvent, DrawEvent } from '../../vocab/events';
import type { BitmapDisplay } from '../bitmap/bitmap-display';
import type { Display } from '../display';
import { createDisplayFn } from '../factory';
import type { TextDisplay } from '../text/text-display';
import type { KComponent } from './component-display';
import type { ComponentPart } from './component-leaves';
import { trace } from './component-log';

const FONT_SIZE_NOISE = 1e-5;

/** Makes the displays of a component from their records. */
export class ComponentBuilder {
  /** Kept from run to run: another one would have to be loaded anew. */
  private pictures: ComponentPart[] = [];
  private hasSteps = false;
  /** Those that the present run has taken. */
  private readonly used = new Set<Display>();
  /** Displays that a font or a picture is missing for, and what to say of it. */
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
    display.updateChildrenID = createNewID;
    if (component.getDisplayRenderData) display.getCanvasAction(component);
    display.updateRelativeEleTransform(component.getRelativeContainer!);
    this.watch([display]);
    return display;
  }

  /** A record says where the display's origin lies in the component. */
  createDisplayFixPosition(item: TemplateItem, createNewID = false): ComponentPart | undefined {
    const { id, metaId: _meta, selectTempId: _name, ...own } = settleTypes({ ...item });
    const record: TemplateItem = { ...own, x: own.offsetX, y: own.offsetY };
    if (!createNewID) record.id = id;
    if (item.type === DisplayType.TEXT) return this.createText(record);
    return item.type === DisplayType.BITMAP
      ? this.createPicture(record, id)
      : createDisplayFn(String(item.type), record);
  }

  private createPicture(record: TemplateItem, id: string | undefined): Display | undefined {
    const kept = id && this.pictures.find((picture) => [picture.tempId, picture.id].includes(id));
    if (kept && !kept.destroyed && !this.used.has(kept)) {
      this.used.add(kept);
      kept.removeFromParent();
      kept.updateTransform({ x: 0, y: 0, scaleX: 1, scaleY: 1, rotation: 0, skewX: 0, skewY: 0 });
      kept.id = '';
      kept.parseJSON(record);
      return kept;
    }
    const picture = createDisplayFn(DisplayType.BITMAP, record) as
      | (BitmapDisplay & ComponentPart)
      | undefined;
    if (!picture) return undefined;
    this.pictures.push(picture);
    this.used.add(picture);
    // Steps may ask for its outline.
    if (this.hasSteps && !picture.getTextureImageSource()) {
      this.waitFor(picture, 'A picture is not there', DisplayEvent.TEXTURE_UPDATED);
    }
    return picture;
  }

  private createText(record: TemplateItem): ComponentPart | undefined {
    const { text, fontData, style } = record as Partial<TextDisplay>;
    const own = { ...record };
    const signs = signsOf((style?.isUppercase ? text?.toUpperCase() : text) ?? '');
    // The record's font data is that of another text.
    if (fontData && ![...signs].every((sign) => fontData.glyphData?.[sign])) {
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

  /** What lacks its font now will have another size later on, and so will all that is computed from it. */
  watch(displays: readonly Display[]): void {
    for (const display of displays) {
      const { isFontMissing, style, missing = [] } = display as unknown as Partial<TextDisplay & KComponent>;
      const reason = isFontMissing ? `The font ${style?.fontFamily} is not there` : missing[0];
      if (reason && !this.waiting.has(display)) this.waitFor(display, reason, DrawEvent.CONTENT_UPDATED);
    }
  }

  private waitFor(display: Display, reason: string, event: string): void {
    this.waiting.set(display, reason);
    // Changes that come with a record are the component's own.
    display.on(event, (record?: unknown) => {
      if (!record || event === DisplayEvent.TEXTURE_UPDATED) this.onLate();
    });
  }

  get missing(): string[] {
    return [...new Set(this.waiting.values())];
  }

  /** Before the next run. What waits may lie in no container, so that nobody else would end it. */
  startRun(hasSteps = false): void {
    this.hasSteps = hasSteps;
    this.used.clear();
    for (const display of this.waiting.keys()) {
      if (!display.destroyed && !this.pictures.includes(display)) display.destroy({ children: true });
    }
    this.waiting.clear();
  }

  /** Destroys what the last run has made and the component doesn't show. */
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
