import type { Font } from 'opentype.js/dist/opentype.mjs';
import { createTaggedLogger } from '@/common/log';
import { type FontData, type FontInfo, type GlyphRecord, signsOf } from './font-data';
import { charactersOf, readFontInfo, readGlyph } from './font-glyphs';
import { type FontHooks, type FontRequest, fontHooks } from './font-hooks';
import type { FontName } from './text-style';

const log = createTaggedLogger('[text]');

export interface FontFile {
  /** TrueType, OpenType or WOFF. */
  url: string;
  /** Written as in style sheets: "U+0-FF,U+131". Without it, the file is searched for every sign. */
  unicodeRange?: string;
}

/** A font, which may consist of several files. The first one defines the height of lines. */
export interface FontSource extends Pick<FontName, 'fontFamily' | 'fontSubfamily'> {
  files: FontFile[];
  isSingleLine?: boolean;
}

type LoadFile = (url: string) => Promise<ArrayBuffer>;

async function fetchFile(url: string): Promise<ArrayBuffer> {
  const answer = await fetch(url);
  if (!answer.ok) throw new Error(`${url}: ${answer.status}`);
  return answer.arrayBuffer();
}

/** Reads fonts from files. Each file is loaded when a text first needs it. */
export class FontProvider {
  private readonly faces: Map<string, Face>;

  constructor(sources: FontSource[], load: LoadFile = fetchFile) {
    const files = new Map<string, LazyFont>();
    // Several fonts may use the same file, such as one with the signs of another script.
    const fontIn = (file: FontFile) => {
      const font = files.get(file.url) ?? new LazyFont(file, load);
      files.set(file.url, font);
      return font;
    };
    this.faces = new Map(
      sources.map((source) => [nameOf(source), new Face(source.files.map(fontIn), !!source.isSingleLine)]),
    );
  }

  /** Makes this provider the source of fonts for all canvases. Returns a function that undoes this. */
  install(): () => void {
    const before = { ...fontHooks };
    const hooks: Partial<FontHooks> = {
      measureText: (request) => this.measureText(request),
      preloadFontAndGlyphs: (texts, style) => this.preload(texts, style),
      isSingleLineFont: (fontFamily, fontSubfamily) =>
        this.faces.get(nameOf({ fontFamily, fontSubfamily }))?.isSingleLine,
    };
    Object.assign(fontHooks, hooks);
    return () => Object.assign(fontHooks, before);
  }

  /** Undefined for an unknown font, and while a needed file isn't loaded. */
  measureText({ text, isUppercase, ...name }: FontRequest): FontData | undefined {
    return this.faces.get(nameOf(name))?.measure(isUppercase ? text.toUpperCase() : text);
  }

  async preload(
    texts: string[],
    { isUppercase, ...name }: FontName & { isUppercase: boolean },
  ): Promise<void> {
    const face = this.faces.get(nameOf(name));
    if (!face) {
      log.warn('There is no such font:', name.fontFamily, name.fontSubfamily);
      return;
    }
    await Promise.all(texts.map((text) => face.load(isUppercase ? text.toUpperCase() : text)));
  }
}

const nameOf = ({ fontFamily, fontSubfamily }: Pick<FontName, 'fontFamily' | 'fontSubfamily'>) =>
  `${fontFamily}\n${fontSubfamily}`;

class Face {
  private info?: FontInfo;
  private readonly glyphs = new Map<string, GlyphRecord | undefined>();

  constructor(
    private readonly fonts: LazyFont[],
    readonly isSingleLine: boolean,
  ) {}

  measure(text: string): FontData | undefined {
    const main = this.fonts[0]?.font;
    if (!main) return undefined;
    this.info ??= readFontInfo(main);
    const glyphData: Record<string, GlyphRecord> = {};
    for (const sign of signsOf(text)) {
      if (!this.glyphs.has(sign)) {
        const needed = this.fontsFor(sign);
        if (needed.some(({ isPending }) => isPending)) return undefined;
        const glyph = this.read(sign, this.info);
        // If a file failed to load, it may work the next time.
        if (glyph || needed.every(({ font }) => font)) this.glyphs.set(sign, glyph);
        else continue;
      }
      const glyph = this.glyphs.get(sign);
      if (glyph) glyphData[sign] = glyph;
    }
    return { fontInfo: this.info, glyphData };
  }

  /** Reads a glyph. In a damaged file some outlines can't be read, and these letters count as missing. */
  private read(sign: string, info: FontInfo): GlyphRecord | undefined {
    try {
      return readGlyph(sign, (character) => this.fontWith(character), info);
    } catch (error) {
      log.warn('A letter could not be read:', sign, error);
      return undefined;
    }
  }

  async load(text: string): Promise<void> {
    const needed = new Set([
      ...this.fonts.slice(0, 1),
      ...[...signsOf(text)].flatMap((sign) => this.fontsFor(sign)),
    ]);
    await Promise.all([...needed].map((font) => font.load()));
  }

  private fontsFor(sign: string): LazyFont[] {
    const characters = charactersOf(sign);
    return this.fonts.filter((font) => characters.some((character) => font.covers(character)));
  }

  private fontWith(character: string): Font | undefined {
    return this.fonts.find((font) => font.covers(character) && font.font?.charToGlyph(character).index)?.font;
  }
}

class LazyFont {
  font?: Font;
  private hasFailed = false;
  private loading?: Promise<void>;
  private readonly ranges: [number, number][] | undefined;

  constructor(
    private readonly file: FontFile,
    private readonly loadFile: LoadFile,
  ) {
    this.ranges = file.unicodeRange?.split(',').map((range) => {
      const [from, to = from] = range.trim().slice(2).split('-');
      return [Number.parseInt(from!, 16), Number.parseInt(to!, 16)];
    });
  }

  get isPending(): boolean {
    return !this.font && !this.hasFailed;
  }

  covers(character: string): boolean {
    const code = character.codePointAt(0)!;
    return this.ranges?.some(([from, to]) => code >= from && code <= to) ?? true;
  }

  load(): Promise<void> {
    this.loading ??= this.read();
    return this.loading;
  }

  private async read(): Promise<void> {
    try {
      const [file, { parse }] = await Promise.all([
        this.loadFile(this.file.url),
        import('opentype.js/dist/opentype.mjs'),
      ]);
      this.font = parse(file);
    } catch (error) {
      log.warn('A font file could not be read:', this.file.url, error);
      this.hasFailed = true;
      this.loading = undefined;
    }
  }
}
