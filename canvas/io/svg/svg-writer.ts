/** An element as a record. The order of its attributes is that in which they are written. */
export interface SvgElementRecord {
  tag: string;
  /** What is empty is left out; objects are written as their text, at the latest possible moment. */
  attrs?: Record<string, unknown>;
  children?: SvgContent;
}

/** Texts are markup, and go out as they are. */
export type SvgContent = SvgElementRecord | string | readonly (SvgElementRecord | string)[];

const ESCAPES: Readonly<Record<string, string>> = { '&': '&amp;', '<': '&lt;', '>': '&gt;', '"': '&quot;' };

const escapeAttribute = (text: string) => text.replace(/[&<>"]/g, (sign) => ESCAPES[sign]!);

export function serializeSvgNode(node: SvgContent | undefined): string {
  if (typeof node === 'string') return node;
  if (Array.isArray(node)) return node.map(serializeSvgNode).join('\n');
  const { tag, attrs = {}, children } = (node ?? {}) as Partial<SvgElementRecord>;
  if (!tag) return '';
  let start = `<${tag}`;
  for (const [name, value] of Object.entries(attrs)) {
    const text = value === null || value === undefined ? '' : String(value);
    if (text !== '') start += ` ${name}="${escapeAttribute(text)}"`;
  }
  return `${start}>${serializeSvgNode(children)}</${tag}>`;
}

/** Who the files say that made them. The address also names the canvas's own attributes. */
const svgGenerator = { name: 'vyx', page: 'urn:vyx:canvas' };

export interface SvgDocumentProps {
  content: SvgContent;
  contentWidth?: number;
  contentHeight?: number;
  viewBox?: readonly number[];
  /** More attributes of the root element. */
  svgProps?: Record<string, unknown>;
  /** CSS texts. */
  styleChildren?: readonly string[];
  unit?: string;
}

/** The parts of a document, for templates that put it together in their own way. */
export interface SvgTemplate {
  doc(): SvgContent;
  svg(attributes?: Record<string, unknown>): SvgElementRecord;
  style(styles?: readonly string[]): SvgElementRecord;
}

export type SvgTemplateFunction = (
  props: SvgDocumentProps,
  template: SvgTemplate,
) => SvgContent | null | undefined;

export function svgDocumentTemplate({
  content,
  contentWidth = 0,
  contentHeight = 0,
  viewBox,
  svgProps,
  styleChildren = [],
  unit = 'mm',
}: SvgDocumentProps): SvgTemplate {
  const { name, page } = svgGenerator;
  const template: SvgTemplate = {
    doc: () => ['<?xml version="1.0"?>', `<!-- Created with ${name} (${page}) -->`, template.svg()],
    svg: (attributes) => ({
      tag: 'svg',
      attrs: {
        xmlns: 'http://www.w3.org/2000/svg',
        'xmlns:xlink': 'http://www.w3.org/1999/xlink',
        'xmlns:vyx': page,
        version: '1.1',
        preserveAspectRatio: 'xMinYMin meet',
        width: `${contentWidth}${unit}`,
        height: `${contentHeight}${unit}`,
        viewBox: viewBox?.join(' '),
        ...svgProps,
        ...attributes,
      },
      children: [template.style(), serializeSvgNode(content)],
    }),
    style: (styles = styleChildren) => ({ tag: 'style', children: styles.join('\n') }),
  };
  return template;
}

/** The document's text. A template that answers nothing leaves it as it is. */
export function renderSvgDocument(props: SvgDocumentProps, template?: SvgTemplateFunction): string {
  const standard = svgDocumentTemplate(props);
  return serializeSvgNode(template?.(props, standard) ?? standard.doc());
}
