import type { Container } from 'pixi.js';
import { createTaggedLogger } from '@/common/log';
import { copyData } from '@/common/plain-data';
import { FillRule } from '../../geometry/fill-rule';
import type { CurveInfo } from '../../text/curve';
import { type FontData, signsIn, signsOf, trimFontData } from '../../text/font-data';
import { splitTextToLines } from '../../text/graphemes';
import type { TextMetrics } from '../../text/metrics';
import { calcLineAdvWidth, spacesOf } from '../../text/placement';
import { TextLayout } from '../../text/text-layout';
import type { ShownText, TextPatch } from '../../text/text-records';
import type { TextStyle } from '../../text/text-style';
import { REFERENCE_EM, REFERENCE_FONT_SIZE } from '../../text/units';
import { defaultText, defaultTextStyle } from '../../vocab/defaults';
import type { DisplayJSON, DisplayPatch } from '../../vocab/display-json';
import { DisplayType } from '../../vocab/display-types';
import { DisplayEvent, DrawEvent } from '../../vocab/events';
import { settled } from '../display';
import { registerDisplay } from '../factory';
import type { GraphicRecord } from '../k-graphic';
import { reuseSigns } from './sign-list';
import { signRecords } from './sign-records';
import { SignedGraphic } from './signed-graphic';
import { TextPart } from './text-part';

const log = createTaggedLogger('[text]');

export type TextRecord = GraphicRecord & {
  type: typeof DisplayType.TEXT;
  /** The text as the user has entered it. */
  text: string;
  style: TextStyle;
  fontData: FontData | null;
  shown?: ShownText;
  /** The records of all signs that have an outline. */
  charJSONs: DisplayJSON[];
  fillRule: FillRule;
  resolution: 1;
};

const FONT_KEYS = ['fontFamily', 'fontSubfamily', 'fontSource'] as const;
const GLYPH_KEYS = [...FONT_KEYS, 'isUppercase'] as const;
const LAYOUT_KEYS = ['leading', 'letterSpacing', 'align', 'curveX', 'curveY', 'isWeld'] as const;
const LEAST_FONT_SIZE = 0.000001;

/** Rounded, as a panel should show 48, not 48.0000000024. */
const fontSizeOf = (scale: number) => Math.round(REFERENCE_FONT_SIZE * scale * 1e6) / 1e6;

/** Drops values that aren't numbers, as from an empty field of a panel. They would move the text off the canvas. */
const soundStyle = (style: Partial<TextStyle> = {}): Partial<TextStyle> =>
  Object.fromEntries(
    Object.entries(style).filter(
      ([key, value]) =>
        typeof defaultTextStyle[key as keyof TextStyle] !== 'number' ||
        Number.isFinite(Number.parseFloat(String(value))),
    ),
  );

/**
 * A text, shown by the outlines of its signs. It is always laid out at the same font size, and its scale gives it the right
 * one, so resizing is cheap. Its own outline stays empty.
 */
export class TextDisplay extends SignedGraphic {
  text: string = defaultText;
  style: TextStyle = { ...defaultTextStyle };
  /** The lines as they are shown. */
  lines: string[] = [];
  fontData: FontData | null = null;
  curveInfo?: CurveInfo;
  /** The text's anchor before its last change. It depends on the alignment. */
  anchorLocalX?: number;
  /** True while the user types. An empty text is kept then. */
  isEditing = false;
  /** Whether the text waits for its font. Meanwhile it shows the same as before. */
  isFontMissing = false;
  /** The font to which `fontData` belongs. Empty if the text was loaded without its own font. */
  private shownFont = '';
  private inited = false;
  private measured?: TextMetrics;
  /** The missing signs that were logged last. */
  private namedSigns = '';

  constructor(record?: DisplayPatch) {
    super();
    const { style, ...others } = (record ?? {}) as TextPatch;
    this.init(
      { text: defaultText, ...others, style: { ...defaultTextStyle, ...style } },
      { type: DisplayType.TEXT, isClosePath: true },
    );
    this.inited = true;
  }

  get isUppercase(): boolean {
    return this.style.isUppercase;
  }

  get textMixUppercase(): string {
    return this.isUppercase ? this.text.toUpperCase() : this.text;
  }

  /** The lines as entered, not in upper case. */
  getLines(): string[] {
    return splitTextToLines(this.text);
  }

  /** Signs of the text that the font has no outline for. */
  get missingSigns(): string[] {
    const { fontData } = this;
    if (!fontData) return [];
    return [...signsOf(this.textMixUppercase, fontData)].filter((sign) => !fontData.glyphData?.[sign]);
  }

  /** The measures of the last layout, without the gap after a line's last sign. */
  get metrics(): TextMetrics | undefined {
    if (!this.measured && this.fontData) this.updateMetrics();
    return this.measured;
  }

  updateMetrics(): void {
    this.measured = TextLayout.measureTextDisplay(this, true);
  }

  override parseJSON(record: DisplayPatch): void {
    if (this.inited) this.anchorLocalX = this.anchor;
    this.measured = undefined;
    this.parseSize(record);
    super.parseJSON(record);
  }

  /** Turns a size without a scale into a scale. Until the text has a box, a size can't be applied. */
  private parseSize({ scale, width, height }: DisplayPatch): void {
    const box = this.getLocalBounds();
    if (scale || !(box.width > 0)) return;
    if (width) this.width = width as number;
    if (height) this.height = height as number;
  }

  protected override parseShape(record: TextPatch): boolean {
    const { text } = record;
    const style = soundStyle(record.style);
    const isNew = (key: keyof TextStyle) => key in style && style[key] !== this.style[key];
    const isReused = this.shouldReuseChild(record);
    const isLaidOutAnew = LAYOUT_KEYS.some(isNew);
    if (style.isWeld === false && this.style.isWeld) this.weldCancel();
    this.style = { ...this.style, ...style };
    this.text = text ?? this.text;

    const isSized = !!record.scale?.y || (!!record.height && this.getLocalBounds().height > 0);
    if (style.fontSize !== undefined && !isSized) this.updateTextScaleByFontSize(style.fontSize);
    else this.converHeightToFontSize();

    if ('text' in record || GLYPH_KEYS.some((key) => key in style)) this.buildSigns(isReused, record);
    else if (isLaidOutAnew) this.layOut();
    else return false;
    return true;
  }

  shouldReuseChild({ style = {} }: TextPatch): boolean {
    return FONT_KEYS.every((key) => !(key in style) || style[key] === this.style[key]);
  }

  /** Rebuilds the signs, with the given font data if there are any. */
  updateText(isReused = false, fontData?: FontData | null): void {
    this.buildSigns(isReused, { fontData });
    this.draw();
  }

  /** Lays the signs out anew. */
  updateTextStyle(): void {
    this.layOut();
    this.draw();
  }

  private buildSigns(isReused: boolean, { fontData: given, shown }: TextPatch): void {
    const text = this.textMixUppercase;
    const isGiven = !!given && Object.keys(given).length > 0;
    // `shown` has the signs of the font that the text showed while its own was missing. They are shown first. `waitForFont`
    // then changes to the text's own font and keeps its place.
    const known = isGiven ? given : shown ? undefined : this.askFont();
    const fontData = known && trimFontData(known, text);
    this.isFontMissing = !fontData;
    if (!fontData) {
      const { fontFamily, fontSubfamily } = this.style;
      log.warn('无法获取到对应文字信息', text, fontFamily, fontSubfamily);
      if (shown) this.showSigns(shown, false);
      void this.waitForFont();
      return;
    }
    this.showSigns({ text, fontData }, isReused);
    this.shownFont = this.fontName;
  }

  private showSigns({ text, fontData }: ShownText, isReused: boolean): void {
    this.fontData = fontData;
    this.shownFont = '';
    this.lines = splitTextToLines(text);
    const { glyphData } = fontData;
    if (!glyphData) log.warn('loss glyphData');
    this.nameMissingSigns();
    const signs = this.lines.flatMap((line) => signsIn(line, fontData)).filter((sign) => glyphData?.[sign]);
    // Undo brings font data along, which mostly are the same. Signs that look the same are kept.
    const old = isReused ? this.signs : [];
    const { parts, unused } = reuseSigns(old, signs, (sign) => new TextPart(this, sign));
    for (const part of isReused ? unused : this.signs) part.destroy({ children: true });
    this.signs = parts;
    parts.forEach((part, at) => {
      if (this.children[at] !== part) this.addChildAt(part, at);
      const { dPath } = glyphData![part.sign]!;
      // Set after the part has been added, so that its curves are cut for the size at which it is shown.
      if (part.dPath !== dPath) part.parseJSON({ dPath });
    });
    this.layOut();
  }

  /** Logs missing signs once, not after every key. */
  private nameMissingSigns(): void {
    const missing = this.missingSigns;
    const names = missing.join();
    if (names && names !== this.namedSigns) {
      log.warn('There is no valid glyph to create display object for', missing);
    }
    this.namedSigns = names;
  }

  private get fontName(): string {
    return FONT_KEYS.map((key) => this.style[key]).join();
  }

  private askFont(): FontData | null | undefined {
    const { fontFamily, fontSubfamily, fontSource, isUppercase } = this.style;
    return TextLayout.measureText({
      fontFamily,
      fontSubfamily,
      fontSource,
      text: this.text,
      fontSize: REFERENCE_EM,
      isUppercase,
    });
  }

  /**
   * Completes the text when its font has loaded, unless the text or its font was changed meanwhile. Also resolves if the
   * font can't be loaded; a later call tries again.
   */
  async waitForFont(): Promise<void> {
    const { text, style } = this;
    const { fontFamily, fontSubfamily, fontSource, isUppercase } = style;
    try {
      await TextLayout.preloadFontAndGlyphs([text], { fontFamily, fontSubfamily, fontSource, isUppercase });
    } catch (error) {
      log.warn('A font could not be loaded:', fontFamily, fontSubfamily, error);
    }
    const isSame = this.text === text && GLYPH_KEYS.every((key) => this.style[key] === style[key]);
    if (this.destroyed || !this.isFontMissing || !isSame) return;
    const fontData = this.askFont();
    if (!fontData) return;
    const { parent } = this;
    const isFirst = this.signs.length === 0;
    const corner = isFirst && parent ? this.getPointToRelativeElement(parent) : undefined;
    this.anchorLocalX = this.anchor;
    this.updateText(false, fontData);
    // The record gave the place of the box's corner, but there was no box yet.
    if (corner) this.placeAt(corner, parent!);
    else if (!isFirst) this.applyTextAnchorFixup();
    this.emit(DisplayEvent.ATTRS_CHANGED, 'text');
    this.emit(DrawEvent.CONTENT_UPDATED);
  }

  private layOut(): void {
    const { fontData, lines, signs, style } = this;
    this.measured = undefined;
    if (!fontData) return;
    TextLayout.updateGlyphPositions(signs, lines, fontData, style);
    this.curveInfo = TextLayout.updateTextCurveEffect(signs, style, lines, fontData);
    this.followLayout();
  }

  // The font size and the scale.

  updateTextScaleByFontSize(fontSize: number): void {
    const size = Number(fontSize) || 0;
    const least = Math.abs(size) < LEAST_FONT_SIZE ? LEAST_FONT_SIZE : size;
    const { x, y } = this.scale;
    // Rounded as in a record, so that the text is the same after loading.
    const scale = settled(least / REFERENCE_FONT_SIZE);
    if (scale !== y) this.scale.set((x / y) * scale, scale);
    this.style = { ...this.style, fontSize: least };
  }

  converHeightToFontSize(): void {
    const fontSize = fontSizeOf(this.scale.y);
    if (this.style.fontSize !== fontSize) this.style = { ...this.style, fontSize };
  }

  override transformCommit(): void {
    this.converHeightToFontSize();
    this.measured = undefined;
    this.refineCurves();
    this.reDraw();
    this.emit(DisplayEvent.ATTRS_CHANGED, 'matrix');
  }

  // The anchor is the point that stays in place when the text's width changes: a centred text grows on both sides.

  private get anchor(): number {
    const { fontData, lines, style } = this;
    if (!fontData || style.align === 'left') return 0;
    const { maxWidth } = calcLineAdvWidth(lines, fontData, spacesOf(style).glyphSpace, true);
    return (style.align === 'center' ? maxWidth / 2 : maxWidth) * this.scale.x;
  }

  applyTextAnchorFixup(): void {
    if (this.anchorLocalX === undefined) return;
    const { anchor } = this;
    const distance = (this.anchorLocalX - anchor) / this.scale.x;
    this.updateLocalTransform();
    const { a, b } = this.localTransform;
    this.position.set(this.x + a * distance, this.y + b * distance);
    this.anchorLocalX = anchor;
  }

  protected override get isWeld(): boolean {
    return this.style.isWeld;
  }

  /** Whether the signs are mere lines, without an area to merge. */
  override get isSingleLine(): boolean {
    return TextLayout.isSingleLineFont(this.style.fontFamily, this.style.fontSubfamily) ?? false;
  }

  /** A text that waits for its font shows nothing yet, but is kept. */
  override isVaild(): boolean {
    if (this.destroyed) return false;
    if (this.isEditing) return true;
    return this.text.trim() !== '' && (this.isFontMissing || super.isVaild());
  }

  /** If the font lacks all letters of a text, it shows nothing until the user chooses another font. It is kept, too. */
  override isWorthKeeping(): boolean {
    return this.isVaild() || (!this.destroyed && this.text.trim() !== '');
  }

  override toJSON(relativeContainer: Container): TextRecord {
    const record = super.toJSON(relativeContainer);
    const isOther = this.isFontMissing && (this.missingSigns.length > 0 || this.shownFont !== this.fontName);
    const fontData = copyData(this.fontData);
    return Object.assign(record, {
      type: DisplayType.TEXT,
      text: this.text,
      style: { ...this.style, fontSize: fontSizeOf(record.scale.y) },
      // Data of another text or font would hide that the font is missing.
      fontData: isOther ? null : fontData,
      ...(isOther && fontData && { shown: { text: this.lines.join('\n'), fontData } }),
      charJSONs: signRecords(this, this.signs, relativeContainer),
      // Always the signs' own rule, whether or not they are merged at the moment.
      fillRule: FillRule.NONZERO,
      resolution: 1 as const,
    });
  }
}

registerDisplay(DisplayType.TEXT, (record) => new TextDisplay(record));
